/** Asks before typed text is lost by closing a form. `useForm` also keeps the text after a crash. */
import { type FocusEvent, type FormEvent, useRef, useState } from "react";
import { confirmDiscardChanges } from "./confirm.ts";
import { useUnsavedChanges } from "./unsaved.ts";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** Spread `formProps` on the form, and call `close` to leave without saving. */
export function useCloseGuard(onClose: () => void) {
  const [isTyped, setTyped] = useState(false);
  const initialTexts = useRef(new Map<Field, string>());
  const settle = useUnsavedChanges(isTyped, onClose);
  return {
    formProps: {
      onFocus({ target }: FocusEvent) {
        if (isField(target) && !initialTexts.current.has(target)) {
          initialTexts.current.set(target, textOf(target));
        }
      },
      onInput({ target }: FormEvent) {
        // A click on a checkbox doesn't always focus it.
        if (isField(target) && !initialTexts.current.has(target))
          initialTexts.current.set(target, "");
        setTyped([...initialTexts.current].some(([field, text]) => textOf(field) !== text));
      },
    },
    async close() {
      if (isTyped && !(await confirmDiscardChanges())) return;
      settle();
      onClose();
    },
  };
}

const isField = (target: EventTarget): target is Field =>
  ["INPUT", "TEXTAREA", "SELECT"].includes((target as Element).tagName);

const textOf = (field: Field): string =>
  "checked" in field && ["checkbox", "radio"].includes(field.type)
    ? `${field.checked}`
    : field.value;
