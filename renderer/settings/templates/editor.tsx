import { FileText } from "lucide-react";
import { useRef } from "react";
import { toast } from "sonner";
import { templateVariables, unknownPlaceholders } from "../../../domain/placeholders.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { MergeFieldPicker } from "../../records/messages/merge-field-picker.tsx";
import { TextLength } from "../../records/messages/text-length.tsx";
import { DangerLinkButton, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { KINDS, type Kind, type Template, type TemplateFields } from "./kinds.ts";

interface TemplateEditorProps {
  kind: Kind;
  /** The template to edit, or null to create one. */
  template: Template | null;
  onClose: () => void;
  onSaved: () => void;
  onDelete: (template: Template) => void;
}

export function TemplateEditor(props: TemplateEditorProps) {
  const { kind, template, onClose, onSaved, onDelete } = props;
  const { titles, list, create, update } = KINDS[kind];
  const isEmail = kind === "email";
  const form = useSharedForm({
    name: `${kind} template ${template?.id ?? "new"}`,
    start: valuesOf(template),
    read: template
      ? async () => valuesOf((await list()).find(({ id }) => id === template.id) ?? template)
      : undefined,
  });
  const subject = useRef<HTMLInputElement>(null);
  const body = useRef<HTMLTextAreaElement>(null);
  const { values, set, isSaving } = form;
  const isComplete =
    values.name.trim() !== "" &&
    values.body.trim() !== "" &&
    (!isEmail || values.subject.trim() !== "");
  const unknown = isEmail
    ? unknownVariables(`${values.subject} ${values.body}`)
    : unknownPlaceholders(values.body);

  async function save() {
    try {
      const saved = await form.save(trimmed, ({ before, ...fields }) =>
        template ? update(template.id, { ...fields, before }) : create(fields),
      );
      if (!saved) return;
      form.finish();
      toast.success(template ? "Template updated." : "Template created.");
      onSaved();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Failed to save template."));
    }
  }
  const close = async () => {
    if (await form.mayClose()) onClose();
  };

  return (
    <Modal
      open
      onClose={close}
      size="wide"
      dismissable={!isSaving}
      icon={FileText}
      title={template ? titles.edit : titles.create}
      footerStart={
        template && (
          <DangerLinkButton disabled={isSaving} onClick={() => onDelete(template)}>
            Delete
          </DangerLinkButton>
        )
      }
      footer={
        <>
          <SecondaryButton disabled={isSaving} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton type="button" loading={isSaving} disabled={!isComplete} onClick={save}>
            {template ? "Save changes" : "Create template"}
          </PrimaryButton>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <FormField label="Name" hint={isEmail ? "Internal only — not sent." : undefined}>
          <TextInput
            placeholder="e.g. Initial outreach"
            value={values.name}
            onChange={(event) => set({ name: event.target.value })}
          />
        </FormField>
        {isEmail && (
          <FormField label="Subject">
            <TextInput
              ref={subject}
              placeholder="Quick intro from {{first_name}}'s referral"
              value={values.subject}
              onChange={(event) => set({ subject: event.target.value })}
            />
          </FormField>
        )}
        <FormField label="Body">
          <TextArea
            ref={body}
            rows={isEmail ? 12 : 6}
            placeholder={
              isEmail ? "Hi {{first_name}},\n\nWanted to reach out about…" : "Hi {{first_name}}, …"
            }
            value={values.body}
            onChange={(event) => set({ body: event.target.value })}
          />
        </FormField>
        {!isEmail && (
          <span className="-mt-2 flex justify-end">
            <TextLength text={values.body} />
          </span>
        )}
        {unknown.length > 0 && (
          <FormNotice tone="warn">
            Unrecognized variables: {unknown.map((name) => `{{${name}}}`).join(", ")} — these will{" "}
            {isEmail ? "render as literal text" : "stay blank"}. Use one of the recognized variables
            below.
          </FormNotice>
        )}
        <TheirChanges form={form} />
        <MergeFieldPicker
          offered={isEmail ? undefined : SMS_VARIABLES}
          body={body}
          onBody={(edit) => set({ body: edit(values.body) })}
          subject={isEmail ? subject : undefined}
          onSubject={(edit) => set({ subject: edit(values.subject) })}
        />
        <p className="text-muted text-small">
          Missing values render blank — write so it reads naturally if a field is empty.
        </p>
      </div>
    </Modal>
  );
}

const valuesOf = (template: Template | null): TemplateFields => ({
  name: template?.name ?? "",
  subject: template?.subject ?? "",
  body: template?.body ?? "",
});

const trimmed = ({ name, subject, body }: TemplateFields): TemplateFields => ({
  name: name.trim(),
  subject: subject.trim(),
  body,
});

/** Templates for texts offer only these. They don't offer custom fields either. */
const SMS_VARIABLES = templateVariables.filter(({ token }) =>
  ["{{first_name}}", "{{last_name}}", "{{company}}", "{{phone}}"].includes(token),
);
const KNOWN_NAMES = new Set(templateVariables.map(({ token }) => token.slice(2, -2)));

/** Returns the names of unknown variables, which are probably misspelt. */
function unknownVariables(text: string): string[] {
  const names = [...text.matchAll(/\{\{([\w.]+)\}\}/g)].map(([, name = ""]) => name);
  return [...new Set(names)].filter((name) => !KNOWN_NAMES.has(name) && !name.startsWith("cf."));
}
