/** A form that asks before something typed in it is lost. For those that outlive a crash there is `useForm`. */
import { type FocusEvent, type FormEvent, useRef, useState } from "react";
import { confirmDiscardChanges } from "./confirm.ts";
import { useUnsavedChanges } from "./unsaved.ts";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** `watching` is for the form itself, and `close` for whatever leaves it but saving. */
export function useTypedIn(onClose: () => void) {
  const [isTyped, setTyped] = useState(false);
  const found = useRef(new Map<Field, string>());
  const settle = useUnsavedChanges(isTyped, onClose);
  return {
    watching: {
      onFocus({ target }: FocusEvent) {
        if (isField(target) && !found.current.has(target)) {
          found.current.set(target, textOf(target));
        }
      },
      onInput({ target }: FormEvent) {
        // A box can be pressed without getting the focus.
        if (isField(target) && !found.current.has(target)) found.current.set(target, "");
        setTyped([...found.current].some(([field, text]) => textOf(field) !== text));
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
