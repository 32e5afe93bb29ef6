/** What a file can be called on any system. */
const MOST_LETTERS = 80;
const UNUSABLE = /[\\/:*?"<>|\s\p{Cc}\p{Cf}]+/gu;

/** A long title is cut, never the ending: it tells the files of one title apart. */
export function fileName(title: string, ending: string, untitled = "Document"): string {
  const clean = (text: string) => [...text.replace(UNUSABLE, " ")];
  const end = clean(ending);
  const name = clean(title.trim()).slice(0, MOST_LETTERS - end.length);
  return (name.join("").trim() || untitled) + end.join("");
}
