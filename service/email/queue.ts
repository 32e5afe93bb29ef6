/** What waits to be sent. */
import { schedule, unschedule } from "../ground/jobs/jobs.ts";
import { type Account, type Tx, update } from "../ground/store/account.ts";

export const BULK_PER_MINUTE = 120;

export interface Queued {
  id: string;
  /** Somebody waits for it: it isn't tried again by itself. */
  isAwaited?: boolean;
  /** A person chose its time (`sending/late.ts`). */
  isPlanned?: boolean;
  /** It waits for the hours and limits of workflows. */
  isByWorkflow?: boolean;
  isForStranger?: boolean;
  /** Its mailbox can't send at present (`standstill.ts`). */
  isHeld?: boolean;
}

interface ToQueue extends Queued {
  dueAt: string;
  isBulk?: boolean;
}

/** It waits for its time or for its mailbox no more by itself: who asks hears how the next try goes. */
export function awaitNow(tx: Tx, id: string): void {
  tx.run(
    `UPDATE jobs SET payload = json_set(payload, '$.isAwaited', json('true')),
       due_at = iif(payload ->> '$.isHeld', ?, due_at)
     WHERE kind = 'email.send' AND key = ? AND state = 'waiting'`,
    tx.now,
    id,
  );
}

export function queue(tx: Tx, { dueAt, isBulk, ...payload }: ToQueue): void {
  const kind = isBulk ? "email.bulk" : "email.send";
  schedule(tx, { kind, key: payload.id, dueAt, payload });
}

/** A mailbox has sent a letter, or got a new password: all that waited for it go out. */
export function sendsAgain(tx: Tx, mailboxId: string | null): void {
  const wasStanding = tx.run(
    `UPDATE email_accounts SET send_error = NULL, sends_again_at = NULL
     WHERE id = ? AND send_error IS NOT NULL`,
    mailboxId,
  );
  if (!wasStanding) return;
  tx.run(
    `UPDATE jobs SET due_at = ?, wait = NULL
     WHERE kind IN ('email.send', 'email.bulk') AND state = 'waiting' AND payload ->> '$.isHeld'
       AND key IN (SELECT id FROM email_messages WHERE account_id = ? AND folder = 'scheduled')`,
    tx.now,
    mailboxId,
  );
}

/** For `update` of a message that is to go out now, whatever became of it before. */
export const waitingNow = ({ now }: Tx) => ({
  folder: "scheduled",
  scheduled_send_at: now,
  send_error: null,
  problem_code: null,
});

/** Refuses when it is being sent at this moment. */
export function unqueue(tx: Tx, id: string): void {
  for (const kind of ["email.send", "email.bulk"]) unschedule(tx, kind, id);
}

/**
 * What came back with a backup waits for nobody. It may have been sent since the backup was made, or be sent by the
 * computer that it was made on, so the user decides.
 */
export function giveUpLost(account: Account): void {
  const lost = account.all<{ id: string }>(
    `SELECT id FROM email_messages m INDEXED BY email_messages_unsent
     WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL AND folder = 'scheduled'
       AND NOT EXISTS (SELECT 1 FROM jobs WHERE key = m.id AND kind IN ('email.send', 'email.bulk'))`,
  );
  if (lost.length === 0) return;
  account.write((tx) => {
    for (const { id } of lost) {
      update(tx, "email_messages", id, { folder: "outbox-failed", send_error: LOST });
    }
  });
}

const LOST =
  "This email came back with a backup and won't be sent by itself. Send it again if it is still needed.";
