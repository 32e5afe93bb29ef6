/** Builds file names that every system accepts. */
const MAX_LENGTH = 80;
const INVALID_CHARACTERS = /[\\/:*?"<>|\s\p{Cc}\p{Cf}]+/gu;

/** Cuts a long title, but never the ending, because the ending can be what tells two files apart. */
export function fileName(title: string, ending: string, untitled = "Document"): string {
  const clean = (text: string) => [...text.replace(INVALID_CHARACTERS, " ")];
  const end = clean(ending);
  const name = clean(title.trim()).slice(0, MAX_LENGTH - end.length);
  return (name.join("").trim() || untitled) + end.join("");
}
