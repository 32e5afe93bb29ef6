/**
 * Makes and reads the links by which recipients unsubscribe. If the service has a public address, these lead to a page
 * or work by one click in the mail program. Otherwise they write an email to the user's mailbox, which the service
 * reads.
 */

import type { EmailEvent } from "../../../domain/events.ts";
import { openPrivateToken, privateToken } from "../../core/guests/private-links.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import type { Service } from "../../core/service.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { mailboxes } from "../../email/mailboxes.ts";
import { addressOf, type Unsubscriber } from "./unsubscribe.ts";

export interface UnsubscribeLink {
  /** The address for the link in the email. */
  link: string;
  headers: Record<string, string>;
}

/**
 * The link contains the email address, so that it works even if the recipient was deleted. Returns undefined if there
 * is neither a public address nor a mailbox.
 */
export function unsubscribeLink(
  service: Service,
  db: Db,
  accountId: string,
  { id, address }: { id: string; address?: string },
): UnsubscribeLink | undefined {
  const token = privateToken(service, "unsubscribe", accountId, id, address);
  const base = publicAddress(service);
  const mailbox = mailboxes(db)[0]?.email_address;
  const mailLink = mailbox && `mailto:${mailbox}?subject=${encodeURIComponent(`${WORD} ${token}`)}`;
  if (!base)
    return mailLink
      ? { link: mailLink, headers: { "List-Unsubscribe": `<${mailLink}>` } }
      : undefined;
  const link = `${base}/unsubscribe/${token}`;
  return {
    link,
    headers: {
      "List-Unsubscribe": [link, mailLink].flatMap((way) => (way ? `<${way}>` : [])).join(", "),
      "List-Unsubscribe-Post": "List-Unsubscribe=One-Click",
    },
  };
}

const WORD = "Unsubscribe";
const UNSUBSCRIBE_SUBJECT = new RegExp(`\\b${WORD}\\s+([\\w-]{60,})`, "i");

/**
 * Returns who wants to unsubscribe, if the subject of an incoming email says so. A token that can't be read is from
 * before the account moved to another computer. Then it is the sender.
 */
export function unsubscriberIn(
  service: Service,
  accountId: string,
  { subject, from_address }: Pick<EmailEvent, "subject" | "from_address">,
): Unsubscriber | undefined {
  const token = UNSUBSCRIBE_SUBJECT.exec(subject ?? "")?.[1];
  if (!token) return undefined;
  const found = readUnsubscribeLink(service, token);
  if (found?.account.id === accountId && found.unsubscriber) return found.unsubscriber;
  return from_address ? { id: "", address: from_address } : undefined;
}

/** The result has no `unsubscriber` for a test message, or if an older link names a recipient who was deleted. */
export function readUnsubscribeLink(service: Service, token: string) {
  const found = openPrivateToken(service, "unsubscribe", token);
  if (!found) return undefined;
  const { account, id, said } = found;
  const address = said || addressOf(account, id);
  return { account, unsubscriber: address ? ({ id, address } satisfies Unsubscriber) : undefined };
}
