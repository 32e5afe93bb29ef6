/** Follows emails to signers. An email counts as sent when a mail server has taken it. */
import type { SigningEvent } from "../../domain/api/documents.ts";
import { listen } from "../core/jobs/events.ts";
import { Refusal } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { eraseMessages } from "../email/conversation.ts";
import { unqueue } from "../email/queue.ts";
import { waitUntilSent } from "../email/sending.ts";
import type { EmailKind } from "./emails.ts";
import { recordDocumentEvent } from "./events.ts";
import { addEvent, requestById } from "./rows.ts";

interface SigningEmail {
  id: string;
  kind: EmailKind;
  request_id: string;
  signer_id: string;
  who: string;
  folder: string | null;
  /** Why the last try failed, while the email is still being tried. */
  problem: string | null;
  at: string;
}

const SELECT_WAITING = `
  SELECT s.id, s.kind, s.request_id, s.signer_id, p.name AS who, m.folder, s.created_at AS at,
    -- Jobs store errors with their name in front.
    coalesce(m.send_error, replace(j.last_error, 'Error: ', '')) AS problem
  FROM signing_mails s
  JOIN signing_signers p ON p.id = s.signer_id
  LEFT JOIN email_messages m ON m.id = s.message_id
  LEFT JOIN jobs j ON j.kind = 'email.send' AND j.key = s.message_id
  WHERE s.state = 'waiting' AND s.deleted_at IS NULL`;

const EVENTS = { invitation: "sent", reminder: "reminded", copy: "copy_sent" } as const;

/** Waits until the email was sent or has failed. Returns the refusal of a failed one, which isn't tried again. */
export async function waitForEmail(
  service: Service,
  account: Account,
  messageId: string,
): Promise<Refusal | undefined> {
  const refusal = await waitUntilSent(service, account, messageId).then(
    () => undefined,
    (error) => {
      if (error instanceof Refusal) return error;
      throw error;
    },
  );
  account.write((tx) => storeOutcome(tx, messageId, refusal?.message));
  return refusal;
}

export const onEmailSent = listen(
  ["email.sent"],
  (tx, { payload }) => storeOutcome(tx, payload.id),
  {
    wants: ({ payload }, db) => db.get(`${SELECT_WAITING} AND s.message_id = ?`, payload.id),
  },
);

/** Stores once that the email was sent or has failed. */
function storeOutcome(tx: Tx, messageId: string, problem?: string): void {
  const email = tx.get<SigningEmail>(`${SELECT_WAITING} AND s.message_id = ?`, messageId);
  if (!email) return;
  const { id, kind, request_id, signer_id, who } = email;
  if (email.folder !== "sent") {
    if (!problem) return;
    update(tx, "signing_mails", id, { state: "failed" });
    addEvent(tx, request_id, "email_failed", { signer_id, who, detail: problem });
    return;
  }
  update(tx, "signing_mails", id, { state: "sent" });
  addEvent(tx, request_id, EVENTS[kind], { signer_id, who });
  if (kind !== "copy") markNotified(tx, request_id, signer_id);
}

/** The signer has got the link. */
export function markNotified(tx: Tx, requestId: string, signerId: string): void {
  update(tx, "signing_signers", signerId, { notified_at: tx.now });
  markSent(tx, requestId);
}

/** The document counts as sent when the first signer has got the link. */
export function markSent(tx: Tx, requestId: string): void {
  if (requestById(tx, requestId).sent_at) return;
  update(tx, "signing_requests", requestId, { sent_at: tx.now });
  recordDocumentEvent(tx, "document.sent", requestId);
}

/** Returns events for emails whose last try failed, and for deleted ones. */
export const failingEmails = (db: Db, requestId: string): Omit<SigningEvent, "label">[] =>
  db
    .all<SigningEmail>(
      `${SELECT_WAITING} AND s.request_id = ? AND (problem IS NOT NULL OR m.id IS NULL)`,
      requestId,
    )
    .map(({ signer_id, who, problem, at }) => ({
      event: "email_failed",
      at,
      who,
      signer_id,
      ip: null,
      detail: problem ?? "This email was deleted before it went out.",
    }));

/** Cancels emails that haven't been sent yet. Returns false if one of them is being sent at this moment. */
export function cancelEmails(tx: Tx, column: "request_id" | "signer_id", id: string): boolean {
  const waiting = tx.all<{ id: string; message_id: string }>(
    `SELECT id, message_id FROM signing_mails
     WHERE ${column} = ? AND state = 'waiting' AND deleted_at IS NULL`,
    id,
  );
  const cancelled = waiting.map((email) => {
    // The email may have been sent a moment ago, before `onEmailSent` ran.
    storeOutcome(tx, email.message_id);
    if (!tx.get(`${SELECT_WAITING} AND s.id = ?`, email.id)) return true;
    try {
      unqueue(tx, email.message_id);
    } catch (error) {
      if (error instanceof Refusal) return false;
      throw error;
    }
    eraseMessages(tx, [email.message_id]);
    return update(tx, "signing_mails", email.id, { state: "failed" });
  });
  return cancelled.every(Boolean);
}
