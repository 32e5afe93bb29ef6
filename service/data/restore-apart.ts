/**
 * Stores a backup in a thread of its own. It takes many seconds for a large account, in which a shared service has
 * others to answer; only the account itself can't be written in meanwhile.
 */
import { Worker } from "node:worker_threads";
import type { RestoreReply } from "../../domain/api/data.ts";
import type { RefusalCode } from "../../domain/errors.ts";
import { refuse } from "../refusal.ts";
import type { Account } from "../store/account.ts";
import type { RestoreWork } from "./restore-work.ts";

export interface RestoreOrder {
  account: { id: string; path: string; now: string };
  work: RestoreWork;
}

export type RestoreOutcome =
  { reply: RestoreReply } | { refusal: { code: RefusalCode; message: string; details: object } };

export function restoreApart(account: Account, work: RestoreWork): Promise<RestoreReply> {
  // Tells at once when nothing can be saved in it.
  account.write(() => {});
  const { id, path } = account;
  const order: RestoreOrder = { account: { id, path, now: account.now().toISOString() }, work };
  return new Promise((resolve, reject) => {
    const thread = new Worker(new URL("./restore-thread.ts", import.meta.url), {
      workerData: order,
    });
    thread.once("message", (outcome: RestoreOutcome) => {
      if ("reply" in outcome) return resolve(outcome.reply);
      const { code, message, details } = outcome.refusal;
      reject(refuse(code, message, details));
    });
    thread.once("error", reject);
    thread.once("exit", () => reject(new Error("The thread that restores a backup ended early.")));
  });
}
