/**
 * Asks Resend what happened to the emails: less and less often if it can't reach the service, and otherwise now and
 * then, in case the service was off for long. Resend returns only the last event of each email.
 */

import { setImmediate } from "node:timers/promises";
import { DAY_MS, MINUTE_MS } from "../../../domain/durations.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import type { MailState } from "../../core/providers/resend.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import { timeAfter } from "../../core/store/times.ts";
import { enableTracking, openResend, receivesEvents, resendAccount } from "../resend/connection.ts";
import { saveOutcome } from "./outcome.ts";

const KIND = "campaigns.outcomes";
const POLL_FOR_MS = 5 * DAY_MS;
const SLOW_POLL_MS = DAY_MS / 4;
const BATCH_SIZE = 100;

export function pollResendSoon(service: Service, tx: Tx): void {
  const wait = receivesEvents(service, resendAccount(tx)) ? SLOW_POLL_MS : MINUTE_MS;
  // A job may already be planned, but for hours later, because an earlier campaign was older.
  const isPlanned = "SELECT 1 FROM jobs WHERE kind = ? AND due_at <= ?";
  if (tx.get(isPlanned, KIND, timeAfter(tx.now, wait))) return;
  schedule(tx, { kind: KIND, key: "", dueAt: wait });
}

export const pollResendJob: JobHandler = {
  async run({ service, account }) {
    const now = account.now().getTime();
    const since = new Date(now - POLL_FOR_MS).toISOString();
    const sent = account.get<{ first: string | null; last: string | null }>(
      "SELECT min(sent_at) AS first, max(sent_at) AS last FROM campaign_messages WHERE channel = 'email' AND sent_at >= ?",
      since,
    );
    if (!sent?.first || !sent.last || !resendAccount(account)) return;
    const age = now - Date.parse(sent.last);
    const next = (tx: Tx) => {
      const isWebhookSet = receivesEvents(service, resendAccount(tx));
      const dueAt = isWebhookSet
        ? SLOW_POLL_MS
        : Math.min(Math.max(age / 5, MINUTE_MS), SLOW_POLL_MS);
      schedule(tx, { kind: KIND, key: "", dueAt });
    };
    // Resend may have accepted the first email up to a day before it was stored here, if its reply was lost.
    const first = timeAfter(sent.first, -DAY_MS);
    try {
      // The service may have got a public address since, or another one.
      if (publicAddress(service) && !receivesEvents(service, resendAccount(account))) {
        await enableTracking(service, account);
      }
      await saveOutcomes(account, openResend(service, account).mailsSince(first));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.warn("[campaigns] Resend:", error.message);
    }
    return next;
  },
};

async function saveOutcomes(account: Account, mails: AsyncIterable<MailState>): Promise<void> {
  let batch: MailState[] = [];
  const store = async () => {
    const at = account.now().toISOString();
    const finished = batch.filter(({ last_event }) => last_event !== "sent");
    if (finished.length > 0) {
      account.write((tx) => {
        for (const { id, to, last_event } of finished) {
          saveOutcome(tx, { mail: id, to, what: last_event, at });
        }
      });
    }
    batch = [];
    await setImmediate();
  };
  for await (const mail of mails) {
    batch.push(mail);
    if (batch.length === BATCH_SIZE) await store();
  }
  await store();
}
