/** Whether something in a form isn't as whoever fills it in found it. */
import { type FocusEvent, type FormEvent, useRef, useState } from "react";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

export function useTypedIn() {
  const [isTyped, setTyped] = useState(false);
  const found = useRef(new Map<Field, string>());
  return {
    isTyped,
    /** For the form itself. */
    watching: {
      onFocus({ target }: FocusEvent) {
        if (isField(target) && !found.current.has(target))
          found.current.set(target, textOf(target));
      },
      onInput({ target }: FormEvent) {
        // A box that is pressed has no focus yet in some browsers.
        if (isField(target) && !found.current.has(target)) found.current.set(target, "");
        setTyped([...found.current].some(([field, text]) => textOf(field) !== text));
      },
    },
  };
}

const isField = (target: EventTarget): target is Field =>
  ["INPUT", "TEXTAREA", "SELECT"].includes((target as Element).tagName);

const textOf = (field: Field): string =>
  field.type === "checkbox" || field.type === "radio"
    ? `${(field as HTMLInputElement).checked}`
    : field.value;
