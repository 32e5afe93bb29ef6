/** What happens by itself while a document waits: each morning its signers may be reminded, and one day it expires. */

import { nextTime } from "../../domain/due-times.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { canWriteToCustomers } from "../email/customers.ts";
import { type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import { accountZone } from "../ground/settings/zone.ts";
import { type Tx, update } from "../ground/store/account.ts";
import { actingAs } from "../ground/store/acting.ts";
import { restoredAt } from "../ground/store/restored.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { canInvite, lettersTo } from "./letters.ts";
import { takeBackMails } from "./mailed.ts";
import { presentAddress } from "./people.ts";
import { findRequest, inTurn, note, type RequestRow, type SignerRow, signersOf } from "./rows.ts";
import { planSealing } from "./sealing.ts";
import { tellDocument } from "./told.ts";

const MORNING = "09:00";
const DAYS_BETWEEN = 3;
const MOST_REMINDERS = 4;

const BY = { kind: "schedule", id: "signing", name: "Signing reminders" } as const;

interface Waiting {
  id: string;
}

export function planNextDay(
  tx: Tx,
  { id, expires_at }: Pick<RequestRow, "id" | "expires_at">,
): void {
  const morning = nextTime({ zone: accountZone(tx), time: MORNING }, Date.parse(tx.now)) as number;
  const dueAt = new Date(Math.min(morning, Date.parse(expires_at))).toISOString();
  schedule(tx, { kind: "documents.day", key: id, dueAt, payload: { id } satisfies Waiting });
}

/** For documents that came back with a backup: what was planned for them stayed where it was made. */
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

export const dayJob: JobHandler<Waiting> = {
  async run({ service, account, payload: { id } }) {
    const request = findRequest(account, id);
    if (request?.status !== "sent") return;
    const now = account.now().toISOString();
    if (now >= request.expires_at) return (tx) => expire(tx, id);
    const turns = canInvite(service) ? inTurn(request, signersOf(account, id), now) : [];
    const late = turns.filter((one) => isDue(account, one, now));
    const unasked = canWriteToCustomers(service, account)
      ? turns.filter((one) => isUnasked(account, request, one))
      : [];
    const letters = [
      ...(await lettersTo(service, account, "reminder", request, late)),
      ...(await lettersTo(service, account, "invitation", request, unasked)),
    ];
    return (tx) => {
      const present = findRequest(tx, id);
      if (present?.status !== "sent") return;
      const waiting = inTurn(present, signersOf(tx, id), tx.now).map((one) => one.id);
      for (const { signer, write } of letters) {
        if (waiting.includes(signer.id)) write(actingAs(tx, BY));
      }
      planNextDay(tx, present);
    };
  },
  replan(tx, { id }) {
    const request = findRequest(tx, id);
    if (request?.status === "sent") planNextDay(tx, request);
  },
};

/** Some days after the last mail that reached them. */
function isDue(db: Db, { id, email, notified_at }: SignerRow, now: string): boolean {
  if (!email || !notified_at || Date.parse(now) - Date.parse(notified_at) < DAYS_BETWEEN * DAY_MS)
    return false;
  // They may have signed since the backup that was put back.
  if (notified_at < (restoredAt(db) ?? "")) return false;
  const mails = db.get<{ reminders: number; waiting: number }>(
    `SELECT count(*) FILTER (WHERE kind = 'reminder') AS reminders,
       count(*) FILTER (WHERE state = 'waiting') AS waiting
     FROM signing_mails WHERE signer_id = ? AND deleted_at IS NULL`,
    id,
  );
  return mails?.waiting === 0 && mails.reminders < MOST_REMINDERS;
}

/** Nobody could write to them before, or only to an address that was put right since. */
function isUnasked(db: Db, { created_at }: RequestRow, signer: SignerRow): boolean {
  const email = presentAddress(db, signer);
  if (!email || signer.notified_at || created_at < (restoredAt(db) ?? "")) return false;
  const of = "WHERE signer_id = ? AND deleted_at IS NULL";
  // Where links opened on this computer only, it wasn't even tried, and they sign there.
  const hasFailed = db.get(
    `SELECT 1 FROM signing_events ${of} AND event = 'email_failed'`,
    signer.id,
  );
  const isWritten = db.get(`SELECT 1 FROM signing_mails ${of}`, signer.id);
  return hasFailed !== undefined && (email !== signer.email || !isWritten);
}

function expire(tx: Tx, id: string): void {
  if (findRequest(tx, id)?.status !== "sent") return;
  const void_reason = "It expired before everybody had signed.";
  update(tx, "signing_requests", id, { status: "voided", voided_at: tx.now, void_reason });
  note(tx, id, "expired");
  takeBackMails(tx, "request_id", id);
  tellDocument(tx, "document.voided", id);
}
