/**
 * A client whose reply was lost sends the request again with the same id. `runOnce` does the work once, and returns the same
 * reply both times. New routes don't need this, because `http/repeated-requests.ts` does it for them. Older desktops, imports and
 * refunds send the id in the body.
 */
import { DAY_MS } from "../../../domain/durations.ts";
import { type Account, type Tx, timeIn } from "./account.ts";
import { timeAfter } from "./times.ts";

/** No client waits longer for a reply. After this time, the same id counts as a new request. */
const KEEP_MS = DAY_MS;

export function runOnce<Reply extends object>(
  tx: Tx,
  id: string | undefined,
  run: () => Reply,
): Reply {
  if (!id) return run();
  const done = replyTo(tx, id);
  if (done) return JSON.parse(done);
  const reply = run();
  tx.run("DELETE FROM done_requests WHERE created_at < ?", oldest(tx));
  tx.run("INSERT INTO done_requests VALUES (?, ?, ?)", id, JSON.stringify(reply), tx.now);
  return reply;
}

/** Returns the stored reply as JSON. */
export function replyTo(db: Account | Tx, id: string | undefined): string | undefined {
  const sql = "SELECT reply FROM done_requests WHERE id = ? AND created_at >= ?";
  return db.get<{ reply: string }>(sql, id, oldest(db))?.reply;
}

const oldest = (db: Account | Tx): string => timeAfter(timeIn(db), -KEEP_MS);
