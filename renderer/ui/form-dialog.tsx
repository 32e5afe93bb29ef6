/** A dialog with one form and its two buttons. Leaving it asks when something was typed, and waits while it is saved. */
import { type ComponentProps, type FormEvent, useId } from "react";
import { PrimaryButton, SecondaryButton } from "./button.tsx";
import { FormNotice } from "./form.tsx";
import { Modal } from "./modal.tsx";
import { useTypedIn } from "./typed-in.ts";

interface FormDialogProps
  extends Pick<ComponentProps<typeof Modal>, "icon" | "title" | "size" | "onClose" | "children"> {
  /** Joined by dots. */
  about?: readonly (string | null | false)[];
  /** What the button says, and what while it is at work. */
  submit: string;
  submitting?: string;
  canSubmit?: boolean;
  isSaving: boolean;
  /** Why it was refused, where that isn't told elsewhere. */
  problem?: string | null;
  onSubmit: (event: FormEvent) => void;
}

export function FormDialog(props: FormDialogProps) {
  const { about = [], submit, submitting, canSubmit = true, isSaving, problem, onSubmit } = props;
  const { onClose, children, ...modal } = props;
  const form = useId();
  const { watching, close } = useTypedIn(onClose);
  return (
    <Modal
      open
      icon={modal.icon}
      size={modal.size}
      title={modal.title}
      subtitle={about.filter(Boolean).join(" · ")}
      dismissable={!isSaving}
      onClose={close}
      footer={
        <>
          <SecondaryButton disabled={isSaving} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            form={form}
            disabled={!canSubmit}
            loading={isSaving}
            loadingLabel={submitting}
          >
            {submit}
          </PrimaryButton>
        </>
      }
    >
      <form id={form} noValidate onSubmit={onSubmit} className="flex flex-col gap-3" {...watching}>
        {children}
        {problem && <FormNotice tone="danger">{problem}</FormNotice>}
      </form>
    </Modal>
  );
}
