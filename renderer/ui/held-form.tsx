/**
 * Blocks saving while a field holds text that would be lost, such as a name not chosen from the list yet. Forms are
 * blocked by themselves. Other pages call `holdUnclearText` before they save.
 */
import { useEffect, useRef, useState } from "react";

const holds = new Set<() => void>();

/** Focuses the first field with such text. Returns false if there is none. */
export function holdUnclearText(): boolean {
  const [hold] = holds;
  hold?.();
  return hold !== undefined;
}

/** `input` is the field's `ref`. Show `HeldNote` while `isHeld`. */
export function useHeldForm(unchosen: string, onHeld: () => void) {
  const input = useRef<HTMLInputElement>(null);
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    if (!unchosen) return;
    const form = input.current?.form;
    function hold() {
      setHeld(true);
      input.current?.focus();
      onHeld();
    }
    function holdForm(event: Event) {
      event.preventDefault();
      event.stopPropagation();
      hold();
    }
    holds.add(hold);
    form?.addEventListener("submit", holdForm);
    return () => {
      holds.delete(hold);
      form?.removeEventListener("submit", holdForm);
      setHeld(false);
    };
  }, [unchosen]);
  return { input, isHeld };
}

/** Shown in place of the entries. */
export const SearchFailure = ({ error }: { error: string }) => (
  <p role="alert" className="px-2 py-1.5 text-danger">
    {error} Press Enter to search again.
  </p>
);

/** `found`: the list has entries to choose from. */
export const HeldNote = ({ found }: { found: boolean }) => (
  <p role="alert" className="px-2 py-1.5 text-danger">
    {found ? "Choose one of these" : "Nothing is called that. Choose another"}, or clear the field.
  </p>
);
