/** Plans when emails are sent. */
import { schedule, unschedule } from "../core/jobs/jobs.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";

export const BULK_PER_MINUTE = 120;

export interface QueuedEmail {
  id: string;
  /** The user is waiting for it, so a failure is reported instead of trying again. */
  isAwaited?: boolean;
  /** The user has chosen its time (`sending/missed-times.ts`). */
  isPlanned?: boolean;
  /** It is subject to the hours and limits of workflows. */
  isByWorkflow?: boolean;
  isForStranger?: boolean;
  /** It waits because its mailbox can't send at present (`failing-mailbox.ts`). */
  isHeld?: boolean;
}

interface ToQueue extends QueuedEmail {
  dueAt: string;
  isBulk?: boolean;
}

/** Tries an email at once if it waits for its mailbox. The next failure is reported to the user. */
export function sendForUser(tx: Tx, id: string): void {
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

/** Call this when a mailbox can send again or got a new password. Sends all emails that waited for it. */
export function resumeMailbox(tx: Tx, mailboxId: string | null): void {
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

/** Pass this to `update` for a message that is sent now, whatever happened to it before. */
export const waitingFields = ({ now }: Tx) => ({
  folder: "scheduled",
  scheduled_send_at: now,
  send_error: null,
  problem_code: null,
});

/** Refuses while the email is being sent. */
export function unqueue(tx: Tx, id: string): void {
  for (const kind of ["email.send", "email.bulk"]) unschedule(tx, kind, id);
}

/**
 * Marks emails from a backup as failed, because they have no jobs. They may have been sent since the backup was made,
 * or another computer may still send them, so the user decides.
 */
export function failEmailsWithoutJob(account: Account): void {
  const withoutJob = account.all<{ id: string }>(
    `SELECT id FROM email_messages m INDEXED BY email_messages_unsent
     WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL AND folder = 'scheduled'
       AND NOT EXISTS (SELECT 1 FROM jobs WHERE key = m.id AND kind IN ('email.send', 'email.bulk'))`,
  );
  if (withoutJob.length === 0) return;
  account.write((tx) => {
    for (const { id } of withoutJob) {
      update(tx, "email_messages", id, { folder: "outbox-failed", send_error: FROM_BACKUP });
    }
  });
}

const FROM_BACKUP =
  "This email came back with a backup and won't be sent by itself. Send it again if it is still needed.";
