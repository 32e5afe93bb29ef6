/**
 * Which messages are one conversation. Replies name what they follow; as mail is read from the newest back to the oldest,
 * a reply is often there before what it replies to.
 */
import { randomUUIDv7 } from "node:crypto";
import type { Tx } from "../ground/store/account.ts";

export interface Place {
  account_id: string;
  header_id: string | null;
  /** The messages that it follows, the first one first. */
  references: string[];
}

/** The conversation that a message belongs to. One that connects two makes them one. */
export function threadOf(tx: Tx, { account_id, header_id, references }: Place): string {
  const root = references[0] ?? header_id;
  const known = tx.all<{ thread_id: string }>(
    `SELECT thread_id FROM email_messages WHERE account_id = ?1 AND header_id IN (SELECT value FROM json_each(?2))
     UNION
     SELECT thread_id FROM email_messages WHERE account_id = ?1 AND thread_root IN (?3, ?4)`,
    account_id,
    JSON.stringify([header_id, ...references]),
    root,
    header_id,
  );
  const [first, ...others] = known.map((row) => row.thread_id).sort();
  if (!first) return randomUUIDv7();
  for (const other of others) {
    tx.run("UPDATE email_messages SET thread_id = ? WHERE thread_id = ?", first, other);
  }
  return first;
}
