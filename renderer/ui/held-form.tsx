/** Blocks submitting a form whose field holds text that would be lost, such as a name not chosen from the list yet. */
import { useEffect, useRef, useState } from "react";

/** `input` is the field's `ref`. Show `HeldNote` while `isHeld`. */
export function useHeldForm(unchosen: string, onHeld: () => void) {
  const input = useRef<HTMLInputElement>(null);
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    const form = input.current?.form;
    if (!unchosen || !form) return;
    function hold(event: Event) {
      event.preventDefault();
      event.stopPropagation();
      setHeld(true);
      input.current?.focus();
      onHeld();
    }
    form.addEventListener("submit", hold);
    return () => {
      form.removeEventListener("submit", hold);
      setHeld(false);
    };
  }, [unchosen]);
  return { input, isHeld };
}

/** `found`: the list has entries to choose from. */
export const HeldNote = ({ found }: { found: boolean }) => (
  <p role="alert" className="px-2 py-1.5 text-danger">
    {found ? "Choose one of these" : "Nothing is called that. Choose another"}, or clear the field.
  </p>
);
