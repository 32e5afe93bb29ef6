/**
 * `once` for what asks others, and so takes more than a transaction. Repeated, as when its reply was lost, it is answered as
 * the first time; where the service ended in between, nobody knows whether it was done, and it isn't done again.
 */
import { Refusal, refuse } from "../refusal.ts";
import type { Account } from "./account.ts";
import { once, replyTo } from "./once.ts";
import { hashToken } from "./secrets.ts";
import { unlocked } from "./unlocked.ts";

const underWay = new Map<string, Promise<object>>();

export async function doneOnce(
  account: Account,
  id: string,
  fields: object,
  run: () => Promise<object>,
): Promise<object> {
  const begun = { call: hashToken(JSON.stringify(fields)) };
  const first = replyTo(account, id);
  if (first && JSON.parse(first).call !== begun.call) throw refuse("CONFLICT", OTHER);
  const key = `${account.id} ${id}`;
  const waiting = underWay.get(key);
  if (waiting) return waiting;
  const done = replyTo(account, `${id} done`);
  if (done) return JSON.parse(done);
  if (first) throw refuse("CONFLICT", UNKNOWN);

  account.write((tx) => once(tx, id, () => begun));
  const running = run()
    // What was done must not seem to have failed because an import is under way.
    .finally(() => unlocked(account))
    .then(
      (reply) => {
        try {
          return account.write((tx) => once(tx, `${id} done`, () => reply));
        } catch (error) {
          // It was done, though a full disk keeps it from being noted.
          console.error("[service]", error);
          return reply;
        }
      },
      (error) => {
        // A refusal says that nothing was done, so it can be asked for again once what was wrong is put right.
        if (error instanceof Refusal && error.code !== "MAYBE_SENT") {
          account.write((tx) => tx.run("DELETE FROM done_requests WHERE id = ?", id));
        }
        throw error;
      },
    );
  underWay.set(key, running);
  return running.finally(() => underWay.delete(key));
}

const OTHER =
  "This request_id was already used for another call. Look whether that did what you want, and take a new one only for something new.";
const UNKNOWN =
  "This was asked for already, and nobody knows whether it was done. Look before you ask for it anew.";
