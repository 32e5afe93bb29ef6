/**
 * Emails the account's owner about something that needs their attention. The email is scheduled in the same
 * transaction as its reason.
 */
import { randomUUID } from "node:crypto";
import { identityById } from "../identity/directory.ts";
import { type JobHandler, schedule } from "../jobs/jobs.ts";
import type { Tx } from "../store/account.ts";
import { type SystemEmail, sendSystemEmail } from "./mail.ts";

type OwnerEmail = Pick<SystemEmail, "subject" | "text">;

export const emailOwner = (tx: Tx, mail: OwnerEmail): void =>
  schedule(tx, { kind: "connections.mail", key: randomUUID(), dueAt: tx.now, payload: mail });

const MAX_TRIES = 12;

export const ownerMailJob: JobHandler<OwnerEmail> = {
  async run({ service, account, payload, job, handOver }) {
    if (job.tries > MAX_TRIES) return;
    const { email } = identityById(service.directory, account.id);
    await handOver(() => sendSystemEmail(service, { to: email, ...payload }));
  },
  // The email may have arrived, and a second one would only repeat it.
  uncertain() {},
};
