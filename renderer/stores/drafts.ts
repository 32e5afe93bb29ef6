/**
 * What was typed and neither saved nor sent. It outlives the window, a crash and a session that the service has ended,
 * and goes when its user signs out.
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

/** Null forgets it. */
export function writeDraft(name: string, draft: unknown): void {
  const key = PREFIX + name;
  try {
    if (draft === null) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(draft));
  } catch (error) {
    // More than the browser keeps. Whoever types goes on; the older text would be worse than none.
    console.warn("[drafts]", error);
    localStorage.removeItem(key);
  }
}

/** Gives it another name, unless something was typed under that one. */
export function renameDraft(from: string, to: string): void {
  if (from === to) return;
  writeDraft(to, readDraft(to) ?? readDraft(from));
  writeDraft(from, null);
}

export interface Draft<Value> {
  value: Value;
  /** What it began from, by which a save finds what others have changed since. */
  from: Value;
  set: (value: Value) => void;
  isChanged: boolean;
  /** Back to what is stored. */
  forget: () => void;
}

/** What is being changed, also after quitting. What somebody else stores meanwhile takes nothing of it away. */
export function useDraft<Value>(name: string, stored: Value): Draft<Value> {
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
      // The editor may be gone before it is drawn once more.
      writeDraft(name, null);
      setDraft({ from: stored, value: stored });
    },
  };
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

/** When somebody has signed in: nobody sees what another user typed. */
export function claimDrafts(userId: string): void {
  const owner = localStorage.getItem(OWNER);
  if (owner !== null && owner !== userId) forgetDrafts();
  localStorage.setItem(OWNER, userId);
}

export function forgetDrafts(): void {
  for (const key of keptDrafts()) localStorage.removeItem(key);
}

/** Asks where something would be lost: in open forms, and what waits on other pages, such as a half-written note. */
export async function maySignOut(): Promise<boolean> {
  if (!(await mayLeave())) return false;
  if (keptDrafts().length === 0) return true;
  return confirm({
    title: "Sign out and delete what you were writing?",
    body: "You have begun notes, messages or forms that are neither saved nor sent. They wait on this computer until you sign out.",
    confirmLabel: "Sign out",
    cancelLabel: "Stay signed in",
  });
}

const keptDrafts = () => Object.keys(localStorage).filter((key) => key.startsWith(PREFIX));
