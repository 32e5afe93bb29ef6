/** The dialog that creates or changes a contact. */
import { UserPen, UserPlus } from "lucide-react";
import { useNavigate } from "react-router";
import type { Contact } from "../../../domain/api/contacts.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Modal } from "../../ui/modal.tsx";
import { DuplicateWarning } from "./duplicate-warning.tsx";
import { ContactFormFields } from "./fields.tsx";
import { useContactForm } from "./use-contact-form.ts";
import { isNamed } from "./values.ts";

interface ContactFormDialogProps {
  open: boolean;
  onClose: () => void;
  onSaved: () => void;
  /** The contact to change. Without it, creates a new one. */
  editingContact?: Contact;
  initialCompanyId?: string;
  /** The number that a new contact wrote or called from. */
  initialPhone?: string;
}

type OpenProps = Omit<ContactFormDialogProps, "open">;

export const ContactFormDialog = ({ open, ...props }: ContactFormDialogProps) =>
  open && <OpenDialog {...props} />;

function OpenDialog({ editingContact, ...options }: OpenProps) {
  const navigate = useNavigate();
  const contactForm = useContactForm({ contact: editingContact, ...options });
  const { form, isNew, saving, submit, close, duplicates } = contactForm;
  return (
    <Modal
      open
      onClose={close}
      dismissable={!saving}
      icon={isNew ? UserPlus : UserPen}
      title={isNew ? "New contact" : "Edit contact"}
      footer={
        <>
          <SecondaryButton disabled={saving} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton form="contact-form" disabled={!isNamed(form.values)} loading={saving}>
            {isNew ? "Create contact" : "Save changes"}
          </PrimaryButton>
        </>
      }
    >
      <form
        id="contact-form"
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <ContactFormFields contactForm={contactForm} />
      </form>
      {duplicates && (
        <DuplicateWarning
          duplicates={duplicates}
          onCancel={contactForm.keepEditing}
          onCreateAnyway={contactForm.createAnyway}
          onOpenExisting={(id) => {
            contactForm.discard();
            navigate(`/contacts/${id}`);
          }}
        />
      )}
    </Modal>
  );
}
