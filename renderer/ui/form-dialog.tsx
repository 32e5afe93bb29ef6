/** A dialog with one form. It can't be closed while saving, and asks first if something was typed. */
import { type ComponentProps, type FormEvent, useId } from "react";
import { PrimaryButton, SecondaryButton } from "./button.tsx";
import { FormNotice } from "./form.tsx";
import { Modal } from "./modal.tsx";
import { useCloseGuard } from "./use-close-guard.ts";

interface FormDialogProps
  extends Pick<ComponentProps<typeof Modal>, "icon" | "title" | "size" | "onClose" | "children"> {
  /** The subtitle, to be joined by dots. */
  about?: readonly (string | null | false)[];
  /** The button's label, and the one while saving. */
  submit: string;
  submitting?: string;
  canSubmit?: boolean;
  isSaving: boolean;
  /** Why saving failed, unless the form shows it elsewhere. */
  problem?: string | null;
  onSubmit: (event: FormEvent) => void;
}

/** In a long form, the user wouldn't see the problem below the fields. */
const scrollToProblem = (notice: HTMLElement | null) =>
  notice?.scrollIntoView({ block: "nearest" });

export function FormDialog(props: FormDialogProps) {
  const { about = [], submit, submitting, canSubmit = true, isSaving, problem, onSubmit } = props;
  const { onClose, children, ...modal } = props;
  const form = useId();
  const { formProps, close } = useCloseGuard(onClose);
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
      <form id={form} noValidate onSubmit={onSubmit} className="flex flex-col gap-3" {...formProps}>
        {children}
        {problem && (
          <div key={problem} ref={scrollToProblem}>
            <FormNotice tone="danger">{problem}</FormNotice>
          </div>
        )}
      </form>
    </Modal>
  );
}
