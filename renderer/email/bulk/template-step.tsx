/** The words of an e-mail to many: a saved template, or something written for this send. */
import { PencilLine } from "lucide-react";
import { useRef } from "react";
import type { EmailTemplate } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { MergeFieldPicker } from "../../records/messages/merge-field-picker.tsx";
import { TemplateOption } from "../../records/messages/template-option.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";

export interface LetterText {
  subject: string;
  body: string;
}

interface TemplateStepProps {
  /** Null is the text typed here. */
  template: EmailTemplate | null;
  onTemplate: (template: EmailTemplate | null) => void;
  fresh: LetterText;
  onFresh: (text: LetterText) => void;
}

export function TemplateStep({ template, onTemplate, fresh, onFresh }: TemplateStepProps) {
  const load = useLoad(() => apiClient.emailTemplates.list(), []);
  const templates = load.state === "there" ? load.value : [];
  return (
    <>
      <h3 className="mb-2 text-lead">Pick a template or write fresh</h3>
      <TemplateOption
        icon={PencilLine}
        name="Write fresh"
        about="Compose a one-off subject + body. Variables still work."
        isChosen={template === null}
        onChoose={() => onTemplate(null)}
      />
      <h4 className="mt-4 mb-1 font-medium text-second text-small">Saved templates</h4>
      {templates.map((one) => (
        <TemplateOption
          key={one.id}
          name={one.name}
          about={one.subject}
          isChosen={one.id === template?.id}
          onChoose={() => onTemplate(one)}
        />
      ))}
      {load.state !== "loading" && templates.length === 0 && (
        <p className="text-muted">
          No saved templates yet. Add some in Settings → Email Templates.
        </p>
      )}
      {template === null && <FreshLetter value={fresh} onChange={onFresh} />}
    </>
  );
}

interface FreshLetterProps {
  value: LetterText;
  onChange: (text: LetterText) => void;
}

function FreshLetter({ value, onChange }: FreshLetterProps) {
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
