/** Inserts text at the cursor of a field. */
import { flushSync } from "react-dom";

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Replaces the selection, and puts the cursor after the new text. */
export function insertText(field: Field, words: string, onChange: (text: string) => void): void {
  const { value } = field;
  const from = field.selectionStart ?? value.length;
  const to = field.selectionEnd ?? value.length;
  // The field must have the new text before the cursor can be set in it.
  flushSync(() => onChange(value.slice(0, from) + words + value.slice(to)));
  field.focus();
  field.setSelectionRange(from + words.length, from + words.length);
}
