/**
 * A request whose reply was lost is asked again under the same id: it is done once and answered twice. New requests need none
 * of this, since `http/repeated.ts` does it for them. Older desktops send an id in the body, and so do imports and refunds.
 */
import { DAY_MS } from "../../../domain/durations.ts";
import { type Account, type Tx, timeIn } from "./account.ts";
import { timeAfter } from "./times.ts";

/** Nobody waits longer for an answer. Whoever uses the same id after that means something new. */
const REMEMBERED = DAY_MS;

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

/** The reply that was given already, as JSON. */
export function replyTo(db: Account | Tx, id: string | undefined): string | undefined {
  const sql = "SELECT reply FROM done_requests WHERE id = ? AND created_at >= ?";
  return db.get<{ reply: string }>(sql, id, oldest(db))?.reply;
}

const oldest = (db: Account | Tx): string => timeAfter(timeIn(db), -REMEMBERED);
