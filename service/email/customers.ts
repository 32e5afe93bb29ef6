/**
 * Writes emails to the shop's customers for all areas:
 *
 *   const files = [await keepFile(account, { filename: "Invoice 7.pdf", content_type: "application/pdf", content })];
 *   const id = account.write((tx) => writeToCustomer(service, tx, { to, subject, body, files }));
 *   await waitUntilSent(service, account, id);
 *
 * The last line is optional. It waits until the email is sent, and refuses if no server has accepted it.
 *
 * The sender is the address that was chosen, otherwise the user's first mailbox, otherwise the service's own mail server
 * on behalf of the shop. The email is listed among the user's emails with its status.
 */

import type { EmailAddress } from "../../domain/api/email.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { shopOf } from "../billing/shop.ts";
import { connectedResend, resendAccount } from "../campaigns/resend/connection.ts";
import { noMailServerMessage, senderAddress } from "../core/mail/mail.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import type { About } from "../core/store/messages.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { admitEmail } from "../sending/gate.ts";
import { addUnsent } from "./compose.ts";
import { attachFiles, type KeptFile } from "./kept-files.ts";
import { type Mailbox, mailboxes, senderOf } from "./mailboxes.ts";
import type { OutgoingEmail } from "./outgoing.ts";
import { queue } from "./queue.ts";
import { withShopHeader } from "./shop-header.ts";

export interface CustomerMail {
  to: EmailAddress[];
  cc?: EmailAddress[];
  subject: string;
  /** Create it with `bodyOf` (`mail/mail.ts`). */
  body: { text: string; html: string };
  files?: KeptFile[];
  contact_id?: string | null;
  from?: ChosenSender;
  /** If the mailbox fails for a while, the service's mail server sends it. */
  isUrgent?: boolean;
  about?: About;
}

/** The sender as screens name it. If it is empty, any available sender is used. */
export interface ChosenSender {
  send_via?: "smtp" | "resend" | "halvery" | null;
  from_email?: string | null;
}

export function writeToCustomer(
  service: Service,
  tx: Tx,
  { body, files = [], from = {}, isUrgent, ...mail }: CustomerMail,
  sendAt: string = tx.now,
): string {
  const dueAt = admitEmail(tx, mail, sendAt);
  const chosen = mailboxFor(tx, from, isUrgent);
  if (!chosen) assertHasServer(service);
  const sender = chosen?.mailbox ?? serviceSender(service, tx);
  const shop = shopOf(service, tx);
  const written = {
    ...mail,
    body_text: body.text,
    body_html: withShopHeader(service, shop, body.html),
    from_email: chosen?.address,
    reply_to: chosen ? undefined : shop.replyTo,
    scheduled_send_at: dueAt,
  };
  const id = addUnsent(tx, sender, "scheduled", written, files.length > 0);
  const ownWay = chosen?.mailbox.id ? "mailbox" : "resend";
  const via = !chosen
    ? "service"
    : isUrgent
      ? `${ownWay}, then service`
      : ownWay === "resend"
        ? ownWay
        : null;
  update(tx, "email_messages", id, { via, account_id: chosen?.mailbox.id || null });
  attachFiles(tx, id, files);
  queue(tx, { id, dueAt });
  return id;
}

const MAX_WAIT_MS = 5 * 60_000;

/**
 * Returns a function that lets the service's mail server send an urgent email, if the mailbox has failed for a while or
 * is known to fail. Otherwise returns undefined.
 */
export function sendByServiceInstead(
  service: Service,
  account: Account,
  { id, via, scheduled_send_at }: OutgoingEmail,
  isMailboxFailing: boolean,
): ((tx: Tx) => void) | undefined {
  const isWanted = via?.endsWith(", then service") && !noMailServerMessage(service);
  const since = account.now().getTime() - Date.parse(scheduled_send_at ?? "");
  if (!isWanted || (since < MAX_WAIT_MS && !isMailboxFailing)) return undefined;
  return (tx) => {
    const shop = shopOf(service, tx);
    const { email_address, display_name } = serviceSender(service, tx);
    update(tx, "email_messages", id, {
      via: "service",
      account_id: null,
      from_address: email_address,
      from_name: display_name,
      reply_to_json: JSON.stringify([{ email: shop.replyTo }]),
    });
    queue(tx, { id, dueAt: tx.now });
  };
}

export const canWriteToCustomers = (service: Service, db: Db): boolean =>
  mailboxes(db).length > 0 || !noMailServerMessage(service);

/** Returns the sender that was chosen earlier, or any available one if that was disconnected. */
export function presentSender(service: Service, db: Db, chosen: ChosenSender): ChosenSender {
  if (chosen.send_via === "halvery") return noMailServerMessage(service) ? {} : chosen;
  try {
    return mailboxFor(db, chosen) ? chosen : {};
  } catch {
    return {};
  }
}

/** Limits the emails from the service's own address per day, because anybody may have signed up. */
export function assertFewHosted(
  service: Service,
  tx: Tx,
  from: ChosenSender,
  { table, most }: { table: "document_mails" | "signing_mails"; most: number },
): void {
  if (service.ownComputer || mailboxFor(tx, from)) return;
  const hosted = tx.get<{ count: number }>(
    `SELECT count(*) AS count FROM ${table} d JOIN email_messages m ON m.id = d.message_id
     WHERE d.created_at > ? AND m.via = 'service'`,
    timeAfter(tx.now, -DAY_MS),
  );
  if ((hosted?.count ?? 0) < most) return;
  throw refuse(
    "RATE_LIMITED",
    `Only ${most} documents a day go out from Halvery's address. Connect a mailbox of your own for more.`,
  );
}

function mailboxFor(
  db: Db,
  { send_via, from_email }: ChosenSender,
  isUrgent = false,
): { mailbox: Mailbox; address: string } | undefined {
  if (send_via === "halvery") return undefined;
  if (send_via === "resend") return resendSender(db, isUrgent);
  const all = mailboxes(db);
  if (!from_email) return all[0] && { mailbox: all[0], address: all[0].email_address };
  for (const mailbox of all) {
    try {
      return { mailbox, address: senderOf(db, mailbox, from_email).address };
    } catch {}
  }
  // The service's mail server sends it instead.
  if (isUrgent) return undefined;
  throw refuse(
    "EMAIL_NOT_CONFIGURED",
    `${from_email} is no longer connected. Choose another sender.`,
  );
}

function resendSender(db: Db, isUrgent: boolean): ReturnType<typeof mailboxFor> {
  const connection = isUrgent ? resendAccount(db) : connectedResend(db);
  if (!connection) return undefined;
  const { from_email: address, from_name } = connection;
  return { address, mailbox: asMailbox(address, from_name) };
}

const asMailbox = (email_address: string, display_name: string | null) =>
  ({
    id: "",
    email_address,
    display_name,
    signature_html: null,
    signature_text: null,
  }) as Mailbox;

function assertHasServer(service: Service): void {
  if (!noMailServerMessage(service)) return;
  throw refuse("EMAIL_NOT_CONFIGURED", "Connect a mailbox under Settings → Email first.");
}

function serviceSender(service: Service, tx: Tx): Mailbox {
  return asMailbox(senderAddress(service), `${shopOf(service, tx).name} via Halvery`);
}
