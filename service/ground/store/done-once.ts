/**
 * `once` for what asks others, and so takes more than a transaction. Repeated, as when its reply was lost, it is answered as
 * the first time; where the service ended in between, nobody knows whether it was done, and it isn't done again.
 */
import { Refusal, refuse } from "../refusal.ts";
import type { Account, Tx } from "./account.ts";
import { once, replyTo } from "./once.ts";
import { hashToken } from "./secrets.ts";
import { writeUnlocked } from "./unlocked.ts";

interface Work<Reply> {
  /** What is asked for: the same id can't ask for anything else. */
  fields?: object;
  /** The first thing that it writes in the account given here stands there together with the id. */
  run(account: Account): Promise<Reply>;
  /** How long a repeated request is answered by this reply; a day, if nothing else is said. */
  lasts?(reply: Reply): "a day" | "seconds" | "no longer";
}

const underWay = new Map<string, Promise<object>>();
const SECONDS = 10_000;

export async function doneOnce<Reply extends object>(
  account: Account,
  id: string,
  { fields = {}, run, lasts = () => "a day" }: Work<Reply>,
): Promise<Reply> {
  const begun = { call: hashToken(JSON.stringify(fields)) };
  const first = replyTo(account, id);
  if (first && JSON.parse(first).call !== begun.call) throw refuse("CONFLICT", OTHER);
  const key = `${account.id} ${id}`;
  const waiting = underWay.get(key);
  if (waiting) return waiting as Promise<Reply>;
  const done = replyTo(account, `${id} done`);
  if (done) return JSON.parse(done);
  if (first) throw refuse("CONFLICT", UNKNOWN);

  let hasWritten = false;
  const noting: Account = Object.create(account, {
    write: {
      value<T>(body: (tx: Tx) => T): T {
        const result = account.write((tx) => {
          if (!hasWritten) once(tx, id, () => begun);
          return body(tx);
        });
        hasWritten = true;
        return result;
      },
    },
  });
  // Whoever only asks leaves no trace.
  const forget = async () => {
    if (!hasWritten) return;
    await writeUnlocked(account, (tx) => tx.run("DELETE FROM done_requests WHERE id = ?", id));
  };
  const end = () => underWay.delete(key);

  async function runOnce(): Promise<Reply> {
    let reply: Reply;
    try {
      reply = await run(noting);
    } catch (error) {
      // A refusal says that nothing was done, so it can be asked for again once what was wrong is put right.
      if (error instanceof Refusal && error.code !== "MAYBE_SENT") await forget();
      end();
      throw error;
    }
    const life = lasts(reply);
    try {
      if (life !== "a day") await forget();
      else await writeUnlocked(account, (tx) => once(tx, `${id} done`, () => reply));
    } catch (error) {
      // It was done, though a full disk keeps it from being noted.
      console.error("[service]", error);
    }
    if (life === "seconds") setTimeout(end, SECONDS).unref();
    else end();
    return reply;
  }
  const running = runOnce();
  underWay.set(key, running);
  return running;
}

const OTHER =
  "This request_id was already used for another call. Look whether that did what you want, and take a new one only for something new.";
const UNKNOWN =
  "This was asked for already, and nobody knows whether it was done. Look before you ask for it anew.";
