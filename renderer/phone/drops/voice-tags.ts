/** Words in brackets by which the AI voice knows how to say something. */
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

type Selected = Pick<HTMLTextAreaElement, "value" | "selectionStart" | "selectionEnd">;

/** What takes the place of the selection: the tag, or the selected words within it, apart from what stands around. */
export function taggedText({ value, selectionStart, selectionEnd }: Selected, tag: string): string {
  const selected = value.slice(selectionStart, selectionEnd);
  const piece = selected ? `${tag} ${selected} ${tag.replace("[", "[/")}` : tag;
  const before = /\S$/.test(value.slice(0, selectionStart)) ? " " : "";
  const after = /^\S/.test(value.slice(selectionEnd)) ? " " : "";
  return before + piece + after;
}
