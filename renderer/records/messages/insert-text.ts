/** Puts words where the caret of a field stands. */
import { flushSync } from "react-dom";

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Replaces the selection, and leaves the caret after the new words. */
export function insertText(field: Field, words: string, onChange: (text: string) => void): void {
  const { value } = field;
  const from = field.selectionStart ?? value.length;
  const to = field.selectionEnd ?? value.length;
  // The field must hold the new text before a caret can stand in it.
  flushSync(() => onChange(value.slice(0, from) + words + value.slice(to)));
  field.focus();
  field.setSelectionRange(from + words.length, from + words.length);
}
