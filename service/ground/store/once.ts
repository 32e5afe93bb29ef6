/** A request whose reply was lost is asked again under the same id: it is done once and answered twice. */
import type { Tx } from "./account.ts";
import type { Db } from "./sqlite.ts";
import { timeAfter } from "./times.ts";

const REMEMBERED = 24 * 3_600_000;

export function once<Reply extends object>(
  tx: Tx,
  id: string | undefined,
  run: () => Reply,
): Reply {
  if (!id) return run();
  const done = replyTo(tx, id);
  if (done) return JSON.parse(done);
  const reply = run();
  const old = timeAfter(tx.now, -REMEMBERED);
  tx.run("DELETE FROM done_requests WHERE created_at < ?", old);
  tx.run("INSERT INTO done_requests VALUES (?, ?, ?)", id, JSON.stringify(reply), tx.now);
  return reply;
}

/** The reply that was given already, as JSON. */
export function replyTo(db: Db, id: string | undefined): string | undefined {
  return db.get<{ reply: string }>("SELECT reply FROM done_requests WHERE id = ?", id)?.reply;
}
