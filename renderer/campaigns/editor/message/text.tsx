import { type ReactNode, useRef } from "react";
import { TextLength } from "../../../records/messages/text-length.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextArea } from "../../../ui/input.tsx";
import { MergeTagToggle } from "../../builder/index.ts";
import { getMessage, type MessagePath, withMessage } from "../draft.ts";
import { useEditor } from "../use-editor.ts";

/** The length of ten messages. */
const MAX_LENGTH = 1_530;

interface TextMessageProps {
  path: MessagePath;
  label: string;
  placeholder?: string;
  hint: ReactNode;
  editable: boolean;
}

export function TextMessage({ path, label, placeholder, hint, editable }: TextMessageProps) {
  const { draft, edit } = useEditor();
  const field = useRef<HTMLTextAreaElement>(null);
  const { body = "" } = getMessage(draft, path, "sms");
  const write = (change: (text: string) => string) =>
    edit((old) =>
      withMessage(old, path, "sms", (message) => ({
        ...message,
        body: change(message.body ?? "").slice(0, MAX_LENGTH),
      })),
    );
  return (
    <div className="flex flex-col gap-1.5">
      <FormField label={label}>
        <TextArea
          ref={field}
          rows={6}
          value={body}
          disabled={!editable}
          maxLength={MAX_LENGTH}
          placeholder={placeholder ?? "Hi {{contact.first_name}}, …"}
          onChange={({ target }) => write(() => target.value)}
        />
      </FormField>
      <div className="flex items-start gap-4 text-muted text-small">
        <p className="flex-1">{hint}</p>
        <TextLength text={body} />
      </div>
      {editable && <MergeTagToggle field={field} onChange={write} />}
    </div>
  );
}
