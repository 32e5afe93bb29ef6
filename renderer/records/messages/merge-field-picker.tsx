/** A strip of buttons that puts what belongs to the recipient into a letter's subject or text. */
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
  /** In place of all that there are. */
  offered?: readonly TemplateVariable[];
}

type Place = "subject" | "body";

const HINTS: Record<Place | "none", string> = {
  subject: "inserts at subject cursor",
  body: "inserts at body cursor",
  none: "click to append to body",
};

export function MergeFieldPicker(props: MergeFieldPickerProps) {
  const { body, onBody, subject, onSubject, label = "Variables", offered } = props;
  const own = useContactFields();
  const place = useLastFocused({ subject, body });

  function insert(token: string) {
    if (place === "subject" && subject?.current && onSubject) {
      insertText(subject.current, token, (text) => onSubject(() => text));
    } else if (place && body.current) {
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

  const ownTokens = own.map((field) => ({
    token: fieldToken(field),
    description: `Custom field: ${field.label} (${field.field_type})`,
  }));
  return (
    <div className="flex flex-wrap items-center gap-1">
      {/* A line of its own, so that another hint moves no button. */}
      <p className="w-full text-small">
        <span className="mr-2 font-medium text-second">{label}</span>
        <span className="text-muted">{HINTS[place ?? "none"]}</span>
      </p>
      {(offered ?? [...templateVariables, ...ownTokens]).map(({ token, description }) => (
        <button
          key={token}
          type="button"
          title={description}
          // The field that is written in keeps its caret.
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

/** Which of the two fields had the focus last. */
function useLastFocused(
  fields: {
    [place in Place]?: RefObject<HTMLElement | null>;
  },
): Place | null {
  const [place, setPlace] = useState<Place | null>(null);
  const { subject, body } = fields;
  useEffect(() => {
    const look = ({ target }: FocusEvent) => {
      if (subject?.current && target === subject.current) setPlace("subject");
      else if (body?.current && target === body.current) setPlace("body");
    };
    document.addEventListener("focusin", look);
    return () => document.removeEventListener("focusin", look);
  }, [subject, body]);
  return place;
}
