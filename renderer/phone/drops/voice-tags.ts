/** Tags that tell the AI voice how to speak. */
export const EXPRESSIVE_TAGS = [
  ["[warm]", "Friendly, inviting tone"],
  ["[friendly]", "Light, approachable"],
  ["[excited]", "Higher energy, upbeat"],
  ["[empathetic]", "Caring, understanding"],
  ["[serious]", "Measured, professional"],
  ["[whispers]", "Use with [/whispers] to close"],
  ["[chuckles]", "Short laugh — use sparingly"],
  ["[sighs]", "Audible breath out"],
  ["[clears throat]", "Brief pause + throat"],
  ["[pause]", "A natural break in speech"],
] as const;

type Selection = Pick<HTMLTextAreaElement, "value" | "selectionStart" | "selectionEnd">;

/** Returns the text that replaces the selection: the tag, or the selected words between two tags. */
export function taggedText(
  { value, selectionStart, selectionEnd }: Selection,
  tag: string,
): string {
  const selected = value.slice(selectionStart, selectionEnd);
  const piece = selected ? `${tag} ${selected} ${tag.replace("[", "[/")}` : tag;
  const before = /\S$/.test(value.slice(0, selectionStart)) ? " " : "";
  const after = /^\S/.test(value.slice(selectionEnd)) ? " " : "";
  return before + piece + after;
}
