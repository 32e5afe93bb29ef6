import { useRef } from "react";
import type { EmailTemplate } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { MergeFieldPicker } from "../../records/messages/merge-field-picker.tsx";
import { TemplateChoices } from "../../records/messages/template-option.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";

export interface EmailText {
  subject: string;
  body: string;
}

interface TemplateStepProps {
  /** Null if the user writes a custom email. */
  template: EmailTemplate | null;
  onTemplate: (template: EmailTemplate | null) => void;
  customEmail: EmailText;
  onCustomEmail: (text: EmailText) => void;
}

export function TemplateStep({
  template,
  onTemplate,
  customEmail,
  onCustomEmail,
}: TemplateStepProps) {
  const load = useLoad(() => apiClient.emailTemplates.list(), []);
  const templates = load.state === "loaded" ? load.value : [];
  return (
    <>
      <TemplateChoices
        templates={templates}
        chosen={template}
        onChoose={onTemplate}
        aboutFresh="Compose a one-off subject + body. Variables still work."
        aboutOf={({ subject }) => subject}
      />
      {load.state !== "loading" && templates.length === 0 && (
        <p className="text-muted">
          No saved templates yet. Add some in Settings → Email Templates.
        </p>
      )}
      {template === null && <CustomEmailForm value={customEmail} onChange={onCustomEmail} />}
    </>
  );
}

interface CustomEmailFormProps {
  value: EmailText;
  onChange: (text: EmailText) => void;
}

function CustomEmailForm({ value, onChange }: CustomEmailFormProps) {
  const subject = useRef<HTMLInputElement>(null);
  const body = useRef<HTMLTextAreaElement>(null);
  return (
    <div className="mt-4 flex flex-col gap-2">
      <TextInput
        ref={subject}
        aria-label="Subject"
        placeholder="Subject"
        value={value.subject}
        onChange={({ target }) => onChange({ ...value, subject: target.value })}
      />
      <TextArea
        ref={body}
        rows={10}
        aria-label="Message"
        placeholder={"Hi {{first_name}},\n\n…"}
        value={value.body}
        onChange={({ target }) => onChange({ ...value, body: target.value })}
      />
      <MergeFieldPicker
        subject={subject}
        onSubject={(edit) => onChange({ ...value, subject: edit(value.subject) })}
        body={body}
        onBody={(edit) => onChange({ ...value, body: edit(value.body) })}
      />
    </div>
  );
}
