/** What became of mails to signers. One counts as sent once a mail server has taken it, however long that took. */
import type { SigningEvent } from "../../domain/api/documents.ts";
import { unqueue } from "../email/queue.ts";
import { eraseMessages } from "../email/reading.ts";
import { sent } from "../email/sending.ts";
import { listen } from "../ground/jobs/events.ts";
import { Refusal } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import type { LetterKind } from "./letters.ts";
import { note, requestById } from "./rows.ts";
import { tellDocument } from "./told.ts";

interface Mail {
  id: string;
  kind: LetterKind;
  request_id: string;
  signer_id: string;
  who: string;
  folder: string | null;
  /** Of one that is still tried, why the last try failed. */
  problem: string | null;
  at: string;
}

const OPEN = `
  SELECT s.id, s.kind, s.request_id, s.signer_id, p.name AS who, m.folder, s.created_at AS at,
    -- A job keeps the error with its name.
    coalesce(m.send_error, replace(j.last_error, 'Error: ', '')) AS problem
  FROM signing_mails s
  JOIN signing_signers p ON p.id = s.signer_id
  LEFT JOIN email_messages m ON m.id = s.message_id
  LEFT JOIN jobs j ON j.kind = 'email.send' AND j.key = s.message_id
  WHERE s.state = 'waiting' AND s.deleted_at IS NULL`;

const EVENTS = { invitation: "sent", reminder: "reminded", copy: "copy_sent" } as const;

/** Waits until it is known; returns the refusal of a mail that didn't go. It is then not tried again by itself. */
export async function mailed(
  service: Service,
  account: Account,
  messageId: string,
): Promise<Refusal | undefined> {
  const refusal = await sent(service, account, messageId).then(
    () => undefined,
    (error) => {
      if (error instanceof Refusal) return error;
      throw error;
    },
  );
  account.write((tx) => settleMail(tx, messageId, refusal?.message));
  return refusal;
}

export const notingMails = listen(["email.sent"], (tx, { payload }) => settleMail(tx, payload.id), {
  wants: ({ payload }, db) => db.get(`${OPEN} AND s.message_id = ?`, payload.id),
});

/** Writes down, once, that it has gone or was given up. */
function settleMail(tx: Tx, messageId: string, problem?: string): void {
  const mail = tx.get<Mail>(`${OPEN} AND s.message_id = ?`, messageId);
  if (!mail) return;
  const { id, kind, request_id, signer_id, who } = mail;
  if (mail.folder !== "sent") {
    if (!problem) return;
    update(tx, "signing_mails", id, { state: "failed" });
    note(tx, request_id, "email_failed", { signer_id, who, detail: problem });
    return;
  }
  update(tx, "signing_mails", id, { state: "sent" });
  note(tx, request_id, EVENTS[kind], { signer_id, who });
  if (kind !== "copy") reached(tx, request_id, signer_id);
}

/** The link is where the signer finds it. */
export function reached(tx: Tx, requestId: string, signerId: string): void {
  update(tx, "signing_signers", signerId, { notified_at: tx.now });
  markSent(tx, requestId);
}

/** With the first signer whom it reaches, by mail or by hand. */
export function markSent(tx: Tx, requestId: string): void {
  if (requestById(tx, requestId).sent_at) return;
  update(tx, "signing_requests", requestId, { sent_at: tx.now });
  tellDocument(tx, "document.sent", requestId);
}

/** Mails that fail but are still tried, or that were given up while nobody waited. */
export const failingMails = (db: Db, requestId: string): Omit<SigningEvent, "label">[] =>
  db
    .all<Mail>(`${OPEN} AND s.request_id = ? AND (problem IS NOT NULL OR m.id IS NULL)`, requestId)
    .map(({ signer_id, who, problem, at }) => ({
      event: "email_failed",
      at,
      who,
      signer_id,
      ip: null,
      detail: problem ?? "This email was deleted before it went out.",
    }));

/** What still waits to go out, or is tried again; answers whether none of it is on its way just now. */
export function takeBackMails(tx: Tx, column: "request_id" | "signer_id", id: string): boolean {
  const waiting = tx.all<{ id: string; message_id: string }>(
    `SELECT id, message_id FROM signing_mails
     WHERE ${column} = ? AND state = 'waiting' AND deleted_at IS NULL`,
    id,
  );
  const isBack = waiting.map((mail) => {
    settleMail(tx, mail.message_id);
    if (!tx.get(`${OPEN} AND s.id = ?`, mail.id)) return true;
    try {
      unqueue(tx, mail.message_id);
    } catch (error) {
      if (error instanceof Refusal) return false;
      throw error;
    }
    eraseMessages(tx, [mail.message_id]);
    return update(tx, "signing_mails", mail.id, { state: "failed" });
  });
  return isBack.every(Boolean);
}
