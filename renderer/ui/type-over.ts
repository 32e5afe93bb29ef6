/** Puts a text in place of what a field holds, as if it were typed: Ctrl+Z brings the former one back. */
export function typeOver(field: HTMLInputElement | HTMLTextAreaElement | null, text: string): void {
  if (!field || field.value === text) return;
  field.focus();
  field.select();
  // There is no newer way that the field's own history knows of.
  document.execCommand(text ? "insertText" : "delete", false, text);
}
