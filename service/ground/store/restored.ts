/**
 * A backup doesn't know the mails, texts and calls that came after it, so they come in once more when it was put back.
 * They have been answered by then: they are taken in, but start nothing a second time.
 */
import type { Tx } from "./account.ts";
import type { Db } from "./sqlite.ts";

const KEY = "restored_at";

export function noteRestored(tx: Tx): void {
  tx.run("INSERT OR REPLACE INTO meta VALUES (?, ?)", KEY, tx.now);
}

export const restoredAt = (db: Db): string | undefined =>
  db.get<{ value: string }>("SELECT value FROM meta WHERE key = ?", KEY)?.value;

/** To tell of what came in at that time. */
export function tellingOf(tx: Tx, time: string): Tx {
  const restored = restoredAt(tx);
  return restored && time < restored ? { ...tx, quiet: true } : tx;
}
