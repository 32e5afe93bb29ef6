/** A request whose reply was lost is asked again under the same id: it is done once and answered twice. */
import type { Tx } from "../store/account.ts";

const REMEMBERED = 24 * 3_600_000;

export function once<Reply extends object>(
  tx: Tx,
  id: string | undefined,
  run: () => Reply,
): Reply {
  if (!id) return run();
  const done = tx.get<{ reply: string }>("SELECT reply FROM done_requests WHERE id = ?", id);
  if (done) return JSON.parse(done.reply);
  const reply = run();
  const old = new Date(Date.parse(tx.now) - REMEMBERED).toISOString();
  tx.run("DELETE FROM done_requests WHERE created_at < ?", old);
  tx.run("INSERT INTO done_requests VALUES (?, ?, ?)", id, JSON.stringify(reply), tx.now);
  return reply;
}
