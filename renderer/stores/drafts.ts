/**
 * What was typed and neither saved nor sent. It outlives the window, a crash and a session that the service has ended,
 * and goes when its user signs out.
 */
const PREFIX = "hv.draft ";
const OWNER = "hv.drafts-of";

export function readDraft<Draft>(name: string): Draft | null {
  const text = localStorage.getItem(PREFIX + name);
  return text && JSON.parse(text);
}

/** Null forgets it. */
export function writeDraft(name: string, draft: unknown): void {
  if (draft === null) localStorage.removeItem(PREFIX + name);
  else localStorage.setItem(PREFIX + name, JSON.stringify(draft));
}

/** When somebody has signed in: nobody sees what another user typed. */
export function claimDrafts(userId: string): void {
  const owner = localStorage.getItem(OWNER);
  if (owner !== null && owner !== userId) forgetDrafts();
  localStorage.setItem(OWNER, userId);
}

export function forgetDrafts(): void {
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith(PREFIX)) localStorage.removeItem(key);
  }
}
