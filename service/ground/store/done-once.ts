/**
 * `runOnce` for what asks others, and so takes more than a transaction. Repeated, as when its reply was lost, it is answered as
 * the first time; where the service ended in between, nobody knows whether it was done, and it isn't done again.
 */
import { Refusal, refuse } from "../refusal.ts";
import { type Account, type Tx, withWrite } from "./account.ts";
import { replyTo, runOnce } from "./once.ts";
import { hashToken } from "./secrets.ts";
import { waitUntilFree } from "./wait-until-free.ts";

interface Work<Reply> {
  /** What is asked for: the same id can't ask for anything else. */
  fields?: object;
  /** The first thing that it writes in the account given here stands there together with the id. */
  run(account: Account): Promise<Reply>;
  /** Returns the reply as it is stored for a day, or null if the request may be done anew after some seconds. */
  toStored?(reply: Reply): object | null;
  /** Returns the stored reply, or null if the request has to be done anew. */
  fromStored?(stored: object): Reply | null;
}

const underWay = new Map<string, Promise<object>>();
const SECONDS = 10_000;

export async function runOnceAsync<Reply extends object>(
  account: Account,
  id: string,
  work: Work<Reply>,
): Promise<Reply> {
  const { fields = {}, run, toStored = (reply) => reply } = work;
  const { fromStored = (stored) => stored as Reply } = work;
  const begun = { call: hashToken(JSON.stringify(fields)) };
  const first = replyTo(account, id);
  if (first && JSON.parse(first).call !== begun.call) throw refuse("CONFLICT", OTHER);
  const key = `${account.id} ${id}`;
  const waiting = underWay.get(key);
  if (waiting) return waiting as Promise<Reply>;
  const done = replyTo(account, `${id} done`);
  if (done) return fromStored(JSON.parse(done)) ?? runOnceAsync(account, `${id} anew`, work);
  if (first) throw refuse("CONFLICT", UNKNOWN);

  let hasWritten = false;
  const noting = withWrite(account, (body) => {
    const result = account.write((tx) => {
      if (!hasWritten) runOnce(tx, id, () => begun);
      return body(tx);
    });
    hasWritten = true;
    return result;
  });
  const note = async (body: (tx: Tx) => unknown) => {
    await waitUntilFree(account);
    // To wait for the disk once more would take each save twice as long.
    return account.connection.unhurried(() => account.write(body));
  };
  // Whoever only asks leaves no trace.
  const forget = async () => {
    if (hasWritten) await note((tx) => tx.run("DELETE FROM done_requests WHERE id = ?", id));
  };
  const end = () => underWay.delete(key);

  async function runAndStore(): Promise<Reply> {
    let reply: Reply;
    try {
      reply = await run(noting);
    } catch (error) {
      // A refusal says that nothing was done, so it can be asked for again once what was wrong is put right.
      if (error instanceof Refusal && error.code !== "MAYBE_SENT") await forget();
      end();
      throw error;
    }
    const stored = toStored(reply);
    try {
      if (stored) await note((tx) => runOnce(tx, `${id} done`, () => stored));
      else await forget();
    } catch (error) {
      // It was done, though a full disk keeps it from being noted.
      console.error("[service]", error);
    }
    if (stored) end();
    else setTimeout(end, SECONDS).unref();
    return reply;
  }
  const running = runAndStore();
  underWay.set(key, running);
  return running;
}

const OTHER =
  "This request_id was already used for another call. Look whether that did what you want, and take a new one only for something new.";
const UNKNOWN =
  "This was asked for already, and nobody knows whether it was done. Look before you ask for it anew.";
