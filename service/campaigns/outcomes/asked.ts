/**
 * Where Resend can't reach the service, it is asked what became of the mails: often at first, ever more rarely, and no
 * more after some days. Elsewhere it is asked now and then, since the service may have moved, or been off for long. It
 * knows only the latest of each, so nothing else is claimed.
 */

import { setImmediate } from "node:timers/promises";
import { DAY_MS, MINUTE_MS } from "../../../domain/durations.ts";
import { publicAddress } from "../../ground/http/public-address.ts";
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import type { MailState } from "../../ground/providers/resend.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import type { Account, Tx } from "../../ground/store/account.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { enableTracking, isTold, openResend, resendAccount } from "../resend/connection.ts";
import { noteOutcome } from "./outcome.ts";

const KIND = "campaigns.outcomes";
const FOLLOWED = 5 * DAY_MS;
const SELDOM = DAY_MS / 4;
const AT_ONCE = 100;

export function askSoon(service: Service, tx: Tx): void {
  const wait = isTold(service, resendAccount(tx)) ? SELDOM : MINUTE_MS;
  // After an earlier campaign it may be planned for hours later.
  const isPlanned = "SELECT 1 FROM jobs WHERE kind = ? AND due_at <= ?";
  if (tx.get(isPlanned, KIND, timeAfter(tx.now, wait))) return;
  schedule(tx, { kind: KIND, key: "", dueAt: wait });
}

export const askingJob: JobHandler = {
  async run({ service, account }) {
    const now = account.now().getTime();
    const since = new Date(now - FOLLOWED).toISOString();
    const sent = account.get<{ first: string | null; last: string | null }>(
      "SELECT min(sent_at) AS first, max(sent_at) AS last FROM campaign_messages WHERE channel = 'email' AND sent_at >= ?",
      since,
    );
    if (!sent?.first || !sent.last || !resendAccount(account)) return;
    const age = now - Date.parse(sent.last);
    const next = (tx: Tx) => {
      const isSeldom = isTold(service, resendAccount(tx));
      const dueAt = isSeldom ? SELDOM : Math.min(Math.max(age / 5, MINUTE_MS), SELDOM);
      schedule(tx, { kind: KIND, key: "", dueAt });
    };
    // Resend took the first of them before that was noted here: a day before at most, where its answer was lost.
    const first = timeAfter(sent.first, -DAY_MS);
    try {
      // It has got a public address since, or another one.
      if (publicAddress(service) && !isTold(service, resendAccount(account))) {
        await enableTracking(service, account);
      }
      await ask(account, openResend(service, account).mailsSince(first));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.warn("[campaigns] Resend:", error.message);
    }
    return next;
  },
};

async function ask(account: Account, mails: AsyncIterable<MailState>): Promise<void> {
  let some: MailState[] = [];
  const store = async () => {
    const at = account.now().toISOString();
    const told = some.filter(({ last_event }) => last_event !== "sent");
    if (told.length > 0) {
      account.write((tx) => {
        for (const { id, to, last_event } of told) {
          noteOutcome(tx, { mail: id, to, what: last_event, at });
        }
      });
    }
    some = [];
    await setImmediate();
  };
  for await (const mail of mails) {
    some.push(mail);
    if (some.length === AT_ONCE) await store();
  }
  await store();
}
