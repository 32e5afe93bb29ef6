/**
 * Stores typed text that isn't saved or sent yet. It survives closing the window, a crash, and a session that the
 * service ended. Signing out deletes it.
 */
import { useEffect, useState } from "react";
import { confirm } from "../ui/confirm.ts";
import { mayLeave } from "../ui/unsaved.ts";

const PREFIX = "hv.draft ";
const OWNER = "hv.drafts-of";

export function readDraft<Draft>(name: string): Draft | null {
  const text = localStorage.getItem(PREFIX + name);
  return text && JSON.parse(text);
}

/** Null deletes the draft. */
export function writeDraft(name: string, draft: unknown): void {
  const key = PREFIX + name;
  try {
    if (draft === null) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(draft));
  } catch (error) {
    // The text is too long for the browser's storage. Delete the stored one, because old text would be worse than none.
    console.warn("[drafts]", error);
    localStorage.removeItem(key);
  }
}

/** Renames a draft, unless there is text under the new name. */
export function renameDraft(from: string, to: string): void {
  if (from === to) return;
  writeDraft(to, readDraft(to) ?? readDraft(from));
  writeDraft(from, null);
}

export interface SavedDraft<Value> {
  value: Value;
  /** The value that the user began from, so that a save finds what others have changed since. */
  from: Value;
  set: (value: Value) => void;
  isChanged: boolean;
  /** Discards the changes. */
  forget: () => void;
}

/** Keeps what the user is editing, also after quitting. Changes that others save meanwhile don't overwrite it. */
export function useDraft<Value>(name: string, stored: Value): SavedDraft<Value> {
  const [draft, setDraft] = useState(
    () => readDraft<{ from: Value; value: Value }>(name) ?? { from: stored, value: stored },
  );
  const isChanged = !isSame(draft.value, draft.from);
  const isOver = !isChanged || isSame(draft.value, stored);
  if (isOver && !isSame(draft.from, stored)) setDraft({ from: stored, value: stored });
  useEffect(() => writeDraft(name, isChanged ? draft : null), [name, draft, isChanged]);
  return {
    ...draft,
    set: (value) => setDraft({ from: draft.from, value }),
    isChanged,
    forget() {
      // Delete it now, because the editor may close before the effect runs.
      writeDraft(name, null);
      setDraft({ from: stored, value: stored });
    },
  };
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

/** Call after signing in. Deletes the drafts of another user. */
export function claimDrafts(userId: string): void {
  const owner = localStorage.getItem(OWNER);
  if (owner !== null && owner !== userId) deleteDrafts();
  localStorage.setItem(OWNER, userId);
}

export function deleteDrafts(): void {
  for (const key of draftKeys()) localStorage.removeItem(key);
}

/** Asks before text is lost, in open forms and in drafts on other pages. */
export async function maySignOut(): Promise<boolean> {
  if (!(await mayLeave())) return false;
  if (draftKeys().length === 0) return true;
  return confirm({
    title: "Sign out and delete what you were writing?",
    body: "You have begun notes, messages or forms that are neither saved nor sent. They wait on this computer until you sign out.",
    confirmLabel: "Sign out",
    cancelLabel: "Stay signed in",
  });
}

const draftKeys = () => Object.keys(localStorage).filter((key) => key.startsWith(PREFIX));
