/** Buttons that insert placeholders, such as the recipient's name, into a subject or text. */
import { type RefObject, useEffect, useState } from "react";
import { type TemplateVariable, templateVariables } from "../../../domain/placeholders.ts";
import { insertText } from "./insert-text.ts";
import { appendToken, fieldToken, useContactFields } from "./merge-fields.ts";

type Change = (edit: (text: string) => string) => void;

interface MergeFieldPickerProps {
  body: RefObject<HTMLTextAreaElement | HTMLInputElement | null>;
  onBody: Change;
  subject?: RefObject<HTMLTextAreaElement | HTMLInputElement | null>;
  onSubject?: Change;
  label?: string;
  /** Offers only these placeholders. */
  offered?: readonly TemplateVariable[];
}

type FieldName = "subject" | "body";

const HINTS: Record<FieldName | "none", string> = {
  subject: "inserts at subject cursor",
  body: "inserts at body cursor",
  none: "click to append to body",
};

export function MergeFieldPicker(props: MergeFieldPickerProps) {
  const { body, onBody, subject, onSubject, label = "Variables", offered } = props;
  const customFields = useContactFields();
  const lastFocused = useLastFocused({ subject, body });

  function insert(token: string) {
    if (lastFocused === "subject" && subject?.current && onSubject) {
      insertText(subject.current, token, (text) => onSubject(() => text));
    } else if (lastFocused && body.current) {
      insertText(body.current, token, (text) => onBody(() => text));
    } else {
      onBody((text) => appendToken(text, token));
      setTimeout(() => {
        const field = body.current;
        field?.focus();
        field?.setSelectionRange(field.value.length, field.value.length);
      });
    }
  }

  const customTokens = customFields.map((field) => ({
    token: fieldToken(field),
    description: `Custom field: ${field.label} (${field.field_type})`,
  }));
  return (
    <div className="flex flex-wrap items-center gap-1">
      {/* On its own line, so that a longer hint doesn't move the buttons. */}
      <p className="w-full text-small">
        <span className="mr-2 font-medium text-second">{label}</span>
        <span className="text-muted">{HINTS[lastFocused ?? "none"]}</span>
      </p>
      {(offered ?? [...templateVariables, ...customTokens]).map(({ token, description }) => (
        <button
          key={token}
          type="button"
          title={description}
          // Keeps the cursor in the field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => insert(token)}
          className="h-5.5 rounded-sm bg-fill px-1.5 text-[11.5px] transition-colors hover:bg-pressed"
        >
          {token}
        </button>
      ))}
    </div>
  );
}

/**
 * Numbers the fields in the order in which they had the focus. The list of placeholders may only open after that, and
 * must still know where the cursor was.
 */
const focusOrder = new WeakMap<EventTarget, number>();
let focusCount = 0;
globalThis.document?.addEventListener("focusin", ({ target }) => {
  if (target) focusOrder.set(target, ++focusCount);
});

/** Returns which of the two fields had the focus last. */
function useLastFocused(
  fields: {
    [name in FieldName]?: RefObject<HTMLElement | null>;
  },
): FieldName | null {
  const [lastFocused, setLastFocused] = useState<FieldName | null>(null);
  const { subject, body } = fields;
  useEffect(() => {
    const orderOf = (field?: RefObject<HTMLElement | null>) =>
      (field?.current && focusOrder.get(field.current)) ?? 0;
    const look = () => {
      const [ofSubject, ofBody] = [orderOf(subject), orderOf(body)];
      if (ofSubject || ofBody) setLastFocused(ofSubject > ofBody ? "subject" : "body");
    };
    look();
    document.addEventListener("focusin", look);
    return () => document.removeEventListener("focusin", look);
  }, [subject, body]);
  return lastFocused;
}
