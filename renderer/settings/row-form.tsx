/** The form that takes the place of its row in a list of the settings. */
import { Check, X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from "react";
import { IconButton } from "../ui/button.tsx";
import { focusFirst } from "../ui/focus.ts";

interface RowFormProps {
  onSubmit: () => void;
  onEscape: () => void;
  children: ReactNode;
}

export function RowForm({ onSubmit, onEscape, children }: RowFormProps) {
  const form = useRef<HTMLFormElement>(null);
  // Who works by keyboard goes on in the row when its form has closed.
  useEffect(() => {
    const row = form.current?.closest("li");
    return () => {
      if (row && document.activeElement === document.body) focusFirst(row);
    };
  }, []);
  return (
    <form
      ref={form}
      noValidate
      className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-2 py-1.5"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
      onKeyDown={(event: KeyboardEvent) => event.key === "Escape" && onEscape()}
    >
      {children}
    </form>
  );
}

interface RowFormButtonsProps {
  disabled: boolean;
  onCancel: () => void;
}

export const RowFormButtons = ({ disabled, onCancel }: RowFormButtonsProps) => (
  <span className="flex">
    <IconButton type="submit" icon={Check} label="Save" size={28} disabled={disabled} />
    <IconButton icon={X} label="Cancel" size={28} onClick={onCancel} />
  </span>
);
