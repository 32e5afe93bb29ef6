/** Replaces a field's text as if typed, so that Ctrl+Z brings the old one back. */
export function typeOver(field: HTMLInputElement | HTMLTextAreaElement | null, text: string): void {
  if (!field || field.value === text) return;
  field.focus();
  field.select();
  // Deprecated, but nothing else adds to the field's undo history.
  document.execCommand(text ? "insertText" : "delete", false, text);
}
