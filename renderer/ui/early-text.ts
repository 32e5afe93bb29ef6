import { useEffect } from "react";

/**
 * Keeps what the user types while a page is loading, and types it into the field that has the focus afterwards. After
 * Ctrl+N on the list of invoices, the customer's name would lose its first letters otherwise.
 */
export function useEarlyText(): void {
  useEffect(() => {
    let text = "";
    function collect({ target, key, ctrlKey, metaKey, altKey }: KeyboardEvent) {
      // With AltGr, which also reports Ctrl and Alt, some keyboards write letters.
      if (isTextField(target) || ((ctrlKey || metaKey) && !altKey)) return;
      if (key === "Backspace") text = text.slice(0, -1);
      else if (key.length === 1) text += key;
    }
    const forget = () => {
      text = "";
    };
    window.addEventListener("keydown", collect);
    window.addEventListener("pointerdown", forget);
    return () => {
      window.removeEventListener("keydown", collect);
      window.removeEventListener("pointerdown", forget);
      // Deprecated, but nothing else types like the user does.
      if (text && isTextField(document.activeElement)) {
        document.execCommand("insertText", false, text);
      }
    };
  }, []);
}

const isTextField = (target: EventTarget | null): boolean =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
