/** Keeps what the user types before the field for it is there, and types it into that field afterwards. */
import { type KeyboardEvent as ReactKeyboardEvent, useEffect } from "react";
import { focusNextField } from "./focus.ts";

type Keys = KeyboardEvent | ReactKeyboardEvent;

export function createEarlyText() {
  let text = "";
  return {
    /** Returns false if the key writes nothing, or if there is nothing left for Backspace. */
    add(event: Keys): boolean {
      const written = writtenBy(event);
      if (written === null || (written === "" && text === "")) return false;
      text = written ? text + written : text.slice(0, -1);
      return true;
    },
    forget() {
      text = "";
    },
    /** Types the text into the field that has the focus. Each Tab moves on to the next field. */
    type() {
      for (const [index, part] of text.split("\t").entries()) {
        const focused = document.activeElement;
        if (index > 0 && focused instanceof HTMLElement) focusNextField(focused);
        // Deprecated, but nothing else types like the user does.
        if (part && isTextField(document.activeElement)) {
          document.execCommand("insertText", false, part);
        }
      }
      text = "";
    },
  };
}

/** Returns an empty text for Backspace, and null for keys such as F1 and Ctrl+S. */
function writtenBy({ key, ctrlKey, metaKey, altKey, shiftKey }: Keys): string | null {
  // With AltGr, which also reports Ctrl and Alt, some keyboards write letters.
  if ((ctrlKey || metaKey) && !altKey) return null;
  if (key === "Backspace") return "";
  if (key === "Tab" && !shiftKey) return "\t";
  return key.length === 1 ? key : null;
}

const isTextField = (target: EventTarget | null): boolean =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;

/**
 * For a page that is loading. After Ctrl+N on the list of invoices, the customer's name would lose its first letters
 * otherwise.
 */
export function useEarlyText(): void {
  useEffect(() => {
    const early = createEarlyText();
    function collect(event: KeyboardEvent) {
      const isForPage = (event.target as Element).matches("body, main");
      // The user has gone on elsewhere, for example to a field or a button.
      if (!isForPage) early.forget();
      // Tab moves the focus already.
      else if (event.key !== "Tab") early.add(event);
    }
    window.addEventListener("keydown", collect);
    window.addEventListener("pointerdown", early.forget);
    return () => {
      window.removeEventListener("keydown", collect);
      window.removeEventListener("pointerdown", early.forget);
      // Otherwise a dialog was opened meanwhile, such as the search.
      if (document.activeElement?.closest("main")) early.type();
    };
  }, []);
}
