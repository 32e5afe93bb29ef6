/** Creates or changes a company and its people. */
import { Building2 } from "lucide-react";
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import { changedNote } from "../../records/form/changed-meanwhile.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { ContactMultiPicker } from "./contact-multi-picker.tsx";
import { type CompanyTexts, useCompanyForm } from "./use-company-form.ts";

interface CompanyEditorDialogProps {
  open: boolean;
  onClose: () => void;
  onSaved: () => void;
  /** The company to change. Without it, the dialog creates a new one. */
  company?: CompanyDetail;
}

export const CompanyEditorDialog = ({ open, ...props }: CompanyEditorDialogProps) =>
  open && <OpenDialog {...props} />;

const FIELDS: [name: keyof CompanyTexts, label: string, placeholder: string][] = [
  ["industry", "Industry", "Real estate, Mortgage, etc."],
  ["website", "Website", "www.example.com"],
  ["city", "City", "Burlington, ON"],
];

function OpenDialog({ company, ...props }: Omit<CompanyEditorDialogProps, "open">) {
  const { form, saving, theirs, submit, close } = useCompanyForm({ company, ...props });
  const { values, set } = form;
  const text = (name: keyof CompanyTexts) => ({
    value: values[name],
    onChange: ({ target }: { target: { value: string } }) => set({ [name]: target.value }),
  });
  const errorOf = (name: keyof CompanyTexts) => name in theirs && changedNote(theirs[name]);
  return (
    <Modal
      open
      onClose={close}
      dismissable={!saving}
      icon={Building2}
      title={company ? "Edit company" : "New company"}
      footer={
        <>
          <SecondaryButton disabled={saving} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton form="company-form" disabled={!values.name.trim()} loading={saving}>
            {company ? "Save changes" : "Create company"}
          </PrimaryButton>
        </>
      }
    >
      <form
        id="company-form"
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <FieldGrid>
          <FormField label="Name" required span error={errorOf("name")}>
            <TextInput {...text("name")} placeholder="Company name" />
          </FormField>
          {FIELDS.map(([name, label, placeholder]) => (
            <FormField key={name} label={label} span={name === "industry"} error={errorOf(name)}>
              <TextInput {...text(name)} placeholder={placeholder} />
            </FormField>
          ))}
          <FormField label="Contacts" span>
            <ContactMultiPicker
              value={values.people}
              onChange={(people) => set({ people })}
              companyId={company?.id}
            />
          </FormField>
          <FormField label="Notes" span error={errorOf("notes")}>
            <TextArea {...text("notes")} rows={3} />
          </FormField>
        </FieldGrid>
      </form>
    </Modal>
  );
}
