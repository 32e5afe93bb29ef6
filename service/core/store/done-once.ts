/**
 * Like `runOnce`, for work that waits for a provider and so takes more than one transaction. A repeated request gets the reply of
 * the first one. If the service ended in between, nobody knows whether the work was done, so the repeated request is refused.
 */
import { Refusal, refuse } from "../refusal.ts";
import { type Account, type Tx, withWrite } from "./account.ts";
import { replyTo, runOnce } from "./once.ts";
import { hashToken } from "./secrets.ts";
import { waitUntilFree } from "./wait-until-free.ts";

interface RequestWork<Reply> {
  /** The content of the request. Another request with the same id but other content is refused. */
  fields?: object;
  /** Does the work. The request's id is stored together with the first change that this makes through the given account. */
  run(account: Account): Promise<Reply>;
  /** Returns the reply to store for a day, or null if a request after two minutes may do the work again. */
  toStored?(reply: Reply): object | null;
  /** Turns the stored reply back, or returns null if the work has to be done again. */
  fromStored?(stored: object): Reply | null;
}

const running = new Map<string, Promise<object>>();
/** Desktops repeat a request if no reply has arrived after half a minute, or later if they have lost their network. */
export const KEEP_UNSTORED_MS = 120_000;

export async function runOnceAsync<Reply extends object>(
  account: Account,
  id: string,
  work: RequestWork<Reply>,
): Promise<Reply> {
  const { fields = {}, run, toStored = (reply) => reply } = work;
  const { fromStored = (stored) => stored as Reply } = work;
  const started = { call: hashToken(JSON.stringify(fields)) };
  const first = replyTo(account, id);
  if (first && JSON.parse(first).call !== started.call) throw refuse("CONFLICT", DIFFERENT_REQUEST);
  const key = `${account.id} ${id}`;
  const sameRequest = running.get(key);
  if (sameRequest) return sameRequest as Promise<Reply>;
  const done = replyTo(account, `${id} done`);
  if (done) return fromStored(JSON.parse(done)) ?? runOnceAsync(account, `${id} anew`, work);
  if (first) throw refuse("CONFLICT", OUTCOME_UNKNOWN);

  let hasWritten = false;
  const accountWithId = withWrite(account, (body) => {
    const result = account.write((tx) => {
      if (!hasWritten) runOnce(tx, id, () => started);
      return body(tx);
    });
    hasWritten = true;
    return result;
  });
  const writeResult = async (body: (tx: Tx) => unknown) => {
    await waitUntilFree(account);
    // Doesn't wait for the disk, because each save would take twice as long.
    return account.connection.withoutDiskWait(() => account.write(body));
  };
  /** Deletes the request's id, if work that changed something has stored one. */
  const forget = async () => {
    if (hasWritten) await writeResult((tx) => tx.run("DELETE FROM done_requests WHERE id = ?", id));
  };
  const end = () => running.delete(key);

  async function runAndStore(): Promise<Reply> {
    let reply: Reply;
    try {
      reply = await run(accountWithId);
    } catch (error) {
      // A refusal means that nothing was done, so the user can fix the reason and send the same request again.
      if (error instanceof Refusal && error.code !== "MAYBE_SENT") await forget();
      end();
      throw error;
    }
    const stored = toStored(reply);
    try {
      if (stored) await writeResult((tx) => runOnce(tx, `${id} done`, () => stored));
      else await forget();
    } catch (error) {
      // The work is done, so return the reply even if a full disk keeps it from being stored.
      console.error("[service]", error);
    }
    if (stored) end();
    else setTimeout(end, KEEP_UNSTORED_MS).unref();
    return reply;
  }
  const promise = runAndStore();
  running.set(key, promise);
  return promise;
}

const DIFFERENT_REQUEST =
  "This request_id was already used for another call. Look whether that did what you want, and take a new one only for something new.";
const OUTCOME_UNKNOWN =
  "This was asked for already, and nobody knows whether it was done. Look before you ask for it anew.";
