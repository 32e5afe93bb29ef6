/**
 * Mails to the shop's customers have one way out, whichever area writes them: the address that was chosen, else the user's
 * first mailbox, else the service's own mail server, which writes on the shop's behalf. Each stands among the user's mail
 * with what became of it.
 *
 *   const files = [await keepFile(account, { filename: "Invoice 7.pdf", content_type: "application/pdf", content })];
 *   const id = account.write((tx) => writeToCustomer(service, tx, { to, subject, body, files }));
 *   await sent(service, account, id);
 *
 * The last line is for who waits for it: it refuses when no server has taken the mail. Nobody needs to wait.
 */

import type { EmailAddress } from "../../domain/api/email.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { shopOf } from "../billing/shop.ts";
import { connectedResend, resendAccount } from "../campaigns/resend/connection.ts";
import { senderAddress, withoutMailServer } from "../ground/mail/mail.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, type Tx, update } from "../ground/store/account.ts";
import type { About } from "../ground/store/messages.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";
import { admitEmail } from "../sending/gate.ts";
import { addUnsent } from "./compose.ts";
import { underHead } from "./head.ts";
import { attach, type KeptFile } from "./kept-files.ts";
import { type Mailbox, mailboxes, senderOf } from "./mailboxes.ts";
import type { Outgoing } from "./outgoing.ts";
import { queue } from "./queue.ts";

export interface CustomerMail {
  to: EmailAddress[];
  cc?: EmailAddress[];
  subject: string;
  /** As `bodyOf` (`mail/mail.ts`) makes it. */
  body: { text: string; html: string };
  files?: KeptFile[];
  contact_id?: string | null;
  from?: ChosenSender;
  /** It goes out through the service's server when the mailbox has failed for a while, since it can't wait. */
  isUrgent?: boolean;
  about?: About;
}

/** How screens name a sender; without any, it is whatever there is. */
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
  const own = mailboxFor(tx, from, isUrgent);
  if (!own) assertHasServer(service);
  const sender = own?.mailbox ?? onBehalf(service, tx);
  const shop = shopOf(service, tx);
  const written = {
    ...mail,
    body_text: body.text,
    body_html: underHead(service, shop, body.html),
    from_email: own?.address,
    reply_to: own ? undefined : shop.replyTo,
    scheduled_send_at: dueAt,
  };
  const id = addUnsent(tx, sender, "scheduled", written, files.length > 0);
  const way = own?.mailbox.id ? "mailbox" : "resend";
  const via = !own ? "service" : isUrgent ? `${way}, then service` : way === "resend" ? way : null;
  update(tx, "email_messages", id, { via, account_id: own?.mailbox.id || null });
  attach(tx, id, files);
  queue(tx, { id, dueAt });
  return id;
}

const PATIENCE = 5 * 60_000;

/**
 * Answers what lets the service send a mail that its mailbox couldn't, where that is wanted and possible: after a while, or
 * at once where it is known that the mailbox stands still.
 */
export function insteadOfMailbox(
  service: Service,
  account: Account,
  { id, via, scheduled_send_at }: Outgoing,
  isStanding: boolean,
): ((tx: Tx) => void) | undefined {
  const isWanted = via?.endsWith(", then service") && !withoutMailServer(service);
  const since = account.now().getTime() - Date.parse(scheduled_send_at ?? "");
  if (!isWanted || (since < PATIENCE && !isStanding)) return undefined;
  return (tx) => {
    const shop = shopOf(service, tx);
    const { email_address, display_name } = onBehalf(service, tx);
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

/** Whether the shop can write to its customers at all. */
export const canWriteToCustomers = (service: Service, db: Db): boolean =>
  mailboxes(db).length > 0 || !withoutMailServer(service);

/** For mails whose sender was chosen long ago: where that one is gone, whoever else writes for the shop takes over. */
export function presentSender(service: Service, db: Db, chosen: ChosenSender): ChosenSender {
  if (chosen.send_via === "halvery") return withoutMailServer(service) ? {} : chosen;
  try {
    return mailboxFor(db, chosen) ? chosen : {};
  } catch {
    return {};
  }
}

/** From the service's own address only so many go out a day: anybody could have signed up for it. */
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
  // The service writes instead.
  if (isUrgent) return undefined;
  throw refuse(
    "EMAIL_NOT_CONFIGURED",
    `${from_email} is no longer connected. Choose another sender.`,
  );
}

/** Who campaigns come from; in the place of a mailbox, without being one. */
function resendSender(db: Db, isUrgent: boolean): ReturnType<typeof mailboxFor> {
  const own = isUrgent ? resendAccount(db) : connectedResend(db);
  if (!own) return undefined;
  const { from_email: address, from_name } = own;
  return { address, mailbox: standIn(address, from_name) };
}

const standIn = (email_address: string, display_name: string | null) =>
  ({
    id: "",
    email_address,
    display_name,
    signature_html: null,
    signature_text: null,
  }) as Mailbox;

function assertHasServer(service: Service): void {
  if (!withoutMailServer(service)) return;
  throw refuse("EMAIL_NOT_CONFIGURED", "Connect a mailbox under Settings → Email first.");
}

/** The service's address in the place of a mailbox. */
function onBehalf(service: Service, tx: Tx): Mailbox {
  return standIn(senderAddress(service), `${shopOf(service, tx).name} via Halvery`);
}
