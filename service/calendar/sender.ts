/**
 * Who writes to guests: the user's own mailbox, if one is connected, else the service's mail server. The user may also
 * choose one of the addresses for good; when that stops working, the service writes.
 */
import { z } from "zod";
import type { App } from "../area.ts";
import { type Mailbox, mailboxes } from "../email/mailboxes.ts";
import { writeEmail } from "../email/write.ts";
import { readBody, text } from "../http/read.ts";
import { bodyOf, type OwnMail, withoutMailServer } from "../mail/mail.ts";
import { mainAccount } from "../phone/connection.ts";
import { senderFor } from "../phone/numbers.ts";
import type { Service } from "../service.ts";
import { readStored, store } from "../settings/stored.ts";
import type { Account, Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";

const KEY = "booking_sender";
const choice = z.object({
  sender: text(300).regex(/^(auto|halvery|smtp:\S+@\S+)$/, "is none of the senders on offer"),
});

interface Sender {
  mailbox: Mailbox;
  /** Its own, or one that it may send as. */
  address: string;
}

export function senderRoutes(app: App): void {
  const path = "/meeting-types/email-sender";
  app.get(path, (c) => c.json({ sender: chosenSender(c.var.account) }));
  app.put(path, async (c) => {
    const chosen = await readBody(c, choice);
    c.var.account.write((tx) => store(tx, KEY, chosen));
    return c.json(chosen);
  });
}

export const sendsMail = (service: Service, db: Db): boolean =>
  ownSender(db) !== undefined || !withoutMailServer(service);

export const sendsTexts = (db: Db): boolean =>
  senderFor(db) !== undefined && mainAccount(db) !== undefined;

/** Where the user's own mailbox writes: what puts the mail into its outgoing ones, and answers its id. */
export async function fromOwnMailbox(
  account: Account,
  { to, subject, ...mail }: OwnMail,
): Promise<((tx: Tx) => string) | undefined> {
  const sender = ownSender(account);
  if (!sender) return undefined;
  const body = await bodyOf(mail);
  return (tx) =>
    writeEmail(tx, {
      account_id: sender.mailbox.id,
      to: [{ email: to }],
      subject,
      body_text: body.text,
      body_html: body.html,
      from_email: sender.address,
    });
}

const chosenSender = (db: Db): string => readStored(db, KEY, choice)?.sender ?? "auto";

function ownSender(db: Db): Sender | undefined {
  const chosen = chosenSender(db);
  const all = mailboxes(db);
  if (chosen === "auto") return all[0] && { mailbox: all[0], address: all[0].email_address };
  const address = chosen.replace("smtp:", "").toLowerCase();
  const aliases = db.all<{ account_id: string; email_address: string }>(
    "SELECT account_id, email_address FROM email_send_as WHERE deleted_at IS NULL",
  );
  for (const mailbox of all) {
    const own = aliases.filter(({ account_id }) => account_id === mailbox.id);
    const found = [mailbox, ...own].find((one) => one.email_address.toLowerCase() === address);
    if (found) return { mailbox, address: found.email_address };
  }
  return undefined;
}
