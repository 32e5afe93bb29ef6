/** Reminds signers in the morning, and closes documents that have expired. */

import { nextTime } from "../../domain/due-times.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import { accountZone } from "../core/settings/zone.ts";
import { type Tx, update } from "../core/store/account.ts";
import { actingAs } from "../core/store/acting.ts";
import { restoredAt } from "../core/store/restored.ts";
import type { Db } from "../core/store/sqlite.ts";
import { canWriteToCustomers } from "../email/customers.ts";
import { createOwnerTask } from "../tasks/owner-tasks.ts";
import { cancelEmails } from "./email-outcomes.ts";
import { canInvite, prepareEmails } from "./emails.ts";
import { recordDocumentEvent } from "./events.ts";
import { presentEmail } from "./people.ts";
import {
  addEvent,
  findRequest,
  type RequestRow,
  type SignerRow,
  signersInTurn,
  signersOf,
} from "./rows.ts";
import { planSealing } from "./sealing.ts";

const MORNING = "09:00";
const DAYS_BETWEEN = 3;
const MAX_REMINDERS = 4;

const REMINDER_ACTOR = { kind: "schedule", id: "signing", name: "Signing reminders" } as const;

interface DayPayload {
  id: string;
}

export function planNextDay(
  tx: Tx,
  { id, expires_at }: Pick<RequestRow, "id" | "expires_at">,
): void {
  const morning = nextTime({ zone: accountZone(tx), time: MORNING }, Date.parse(tx.now)) as number;
  const dueAt = new Date(Math.min(morning, Date.parse(expires_at))).toISOString();
  schedule(tx, { kind: "documents.day", key: id, dueAt, payload: { id } satisfies DayPayload });
}

/** Jobs aren't part of a backup, so restored documents get new ones. */
export function planRestoredDocuments(tx: Tx): void {
  const waiting = tx.all<Pick<RequestRow, "id" | "expires_at">>(
    "SELECT id, expires_at FROM signing_requests WHERE status = 'sent' AND deleted_at IS NULL",
  );
  for (const request of waiting) planNextDay(tx, request);
  const unsealed = tx.all<{ id: string }>(
    `SELECT id FROM signing_requests
     WHERE status = 'completed' AND signed_file IS NULL AND deleted_at IS NULL`,
  );
  for (const { id } of unsealed) planSealing(tx, id);
}

export const remindOrExpireJob: JobHandler<DayPayload> = {
  async run({ service, account, payload: { id } }) {
    const request = findRequest(account, id);
    if (request?.status !== "sent") return;
    const now = account.now().toISOString();
    if (now >= request.expires_at) return (tx) => expire(tx, id);
    const turns = canInvite(service) ? signersInTurn(request, signersOf(account, id), now) : [];
    const signersToRemind = turns.filter((signer) => needsReminder(account, signer, now));
    const signersToInvite = canWriteToCustomers(service, account)
      ? turns.filter((signer) => needsInvitation(account, request, signer))
      : [];
    const emails = [
      ...(await prepareEmails(service, account, "reminder", request, signersToRemind)),
      ...(await prepareEmails(service, account, "invitation", request, signersToInvite)),
    ];
    return (tx) => {
      const present = findRequest(tx, id);
      if (present?.status !== "sent") return;
      const waiting = signersInTurn(present, signersOf(tx, id), tx.now).map((signer) => signer.id);
      for (const { signer, write } of emails) {
        if (waiting.includes(signer.id)) write(actingAs(tx, REMINDER_ACTOR));
      }
      planNextDay(tx, present);
    };
  },
  replan(tx, { id }) {
    const request = findRequest(tx, id);
    if (request?.status === "sent") planNextDay(tx, request);
  },
};

/** Whether the last email to the signer was some days ago. */
function needsReminder(db: Db, signer: SignerRow, now: string): boolean {
  const { id, notified_at } = signer;
  if (
    !presentEmail(db, signer) ||
    !notified_at ||
    Date.parse(now) - Date.parse(notified_at) < DAYS_BETWEEN * DAY_MS
  )
    return false;
  // The signer may have signed after the backup was made.
  if (notified_at < (restoredAt(db) ?? "")) return false;
  const emails = db.get<{ reminders: number; waiting: number }>(
    `SELECT count(*) FILTER (WHERE kind = 'reminder') AS reminders,
       count(*) FILTER (WHERE state = 'waiting') AS waiting
     FROM signing_mails WHERE signer_id = ? AND deleted_at IS NULL`,
    id,
  );
  return emails?.waiting === 0 && emails.reminders < MAX_REMINDERS;
}

/** Whether the signer couldn't be invited before, and now has another address. */
function needsInvitation(db: Db, { created_at }: RequestRow, signer: SignerRow): boolean {
  const email = presentEmail(db, signer);
  if (!email || signer.notified_at || created_at < (restoredAt(db) ?? "")) return false;
  const condition = "WHERE signer_id = ? AND deleted_at IS NULL";
  // Without a public address, no invitation was tried, because people sign on this computer.
  const hasFailed = db.get(
    `SELECT 1 FROM signing_events ${condition} AND event = 'email_failed'`,
    signer.id,
  );
  const wasEmailed = db.get(`SELECT 1 FROM signing_mails ${condition}`, signer.id);
  return hasFailed !== undefined && (email !== signer.email || !wasEmailed);
}

function expire(tx: Tx, id: string): void {
  const request = findRequest(tx, id);
  if (request?.status !== "sent") return;
  const unsigned = signersOf(tx, id).filter(({ status }) => status === "pending");
  const void_reason = "It expired before everybody had signed.";
  update(tx, "signing_requests", id, { status: "voided", voided_at: tx.now, void_reason });
  addEvent(tx, id, "expired");
  cancelEmails(tx, "request_id", id);
  recordDocumentEvent(tx, "document.voided", id);
  // Before a restored backup was replaced, the owner had this task already.
  if (request.expires_at < (restoredAt(tx) ?? "")) return;
  createOwnerTask(tx, unsigned.find(({ is_sender }) => !is_sender) ?? {}, {
    title: `“${request.title}” expired before everybody had signed`,
    notes: `Not signed by ${unsigned.map(({ name }) => name).join(", ")}. Send it again if you still need it.`,
  });
}
