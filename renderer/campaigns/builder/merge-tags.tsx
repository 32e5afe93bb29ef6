import { type RefObject, useState } from "react";
import { MergeFieldPicker } from "../../records/messages/merge-field-picker.tsx";

interface MergeTagToggleProps {
  field: RefObject<HTMLTextAreaElement | HTMLInputElement | null>;
  onChange: (edit: (text: string) => string) => void;
}

export function MergeTagToggle({ field, onChange }: MergeTagToggleProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="flex flex-col items-start gap-2">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="rounded-sm font-medium text-second text-small hover:text-ink hover:underline"
      >
        {isOpen ? "Hide merge tags" : "Insert merge tag"}
      </button>
      {isOpen && (
        <>
          <MergeFieldPicker label="Merge tags" body={field} onBody={onChange} />
          <p className="text-muted text-small">
            Add a fallback with a pipe: <code>{"{{first_name|there}}"}</code>
          </p>
        </>
      )}
    </div>
  );
}
