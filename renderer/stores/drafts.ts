/** What was typed and neither saved nor sent. It outlives the window and a crash, and goes with the session. */
import { whenSessionEnds } from "../api/this-session.ts";

const PREFIX = "hv.draft ";

export function readDraft<Draft>(name: string): Draft | null {
  const text = localStorage.getItem(PREFIX + name);
  return text && JSON.parse(text);
}

/** Null forgets it. */
export function writeDraft(name: string, draft: unknown): void {
  if (draft === null) localStorage.removeItem(PREFIX + name);
  else localStorage.setItem(PREFIX + name, JSON.stringify(draft));
}

whenSessionEnds(() => {
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith(PREFIX)) localStorage.removeItem(key);
  }
});
