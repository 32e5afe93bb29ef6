/**
 * How a recipient leaves: with one press in their mail program or on a page, where strangers reach the service; elsewhere
 * by a mail to the user's own mailbox, which the service reads.
 */

import { mailboxes } from "../../email/mailboxes.ts";
import { openPrivateToken, privateToken } from "../../ground/guests/private-links.ts";
import { publicAddress } from "../../ground/http/public-address.ts";
import type { Service } from "../../ground/service.ts";
import type { Db } from "../../ground/store/sqlite.ts";

export interface WayOut {
  /** For the link in the mail. */
  link: string;
  headers: Record<string, string>;
}

/** For a recipient, or a contact in a mail that belongs to no campaign. Nothing where there is none. */
export function wayOut(
  service: Service,
  db: Db,
  accountId: string,
  recipientId: string,
): WayOut | undefined {
  const token = privateToken(service, "unsubscribe", accountId, recipientId);
  const base = publicAddress(service);
  const box = mailboxes(db)[0]?.email_address;
  const mail = box && `mailto:${box}?subject=${encodeURIComponent(`${WORD} ${token}`)}`;
  if (!base) return mail ? { link: mail, headers: { "List-Unsubscribe": `<${mail}>` } } : undefined;
  const link = `${base}/unsubscribe/${token}`;
  return {
    link,
    headers: {
      "List-Unsubscribe": [link, mail].flatMap((way) => (way ? `<${way}>` : [])).join(", "),
      "List-Unsubscribe-Post": "List-Unsubscribe=One-Click",
    },
  };
}

const WORD = "Unsubscribe";
const ASKED = new RegExp(`\\b${WORD}\\s+([\\w-]{60,80})`, "i");

/** The recipient whom a mail's subject names, where it asks for that. */
export function recipientIn(
  service: Service,
  accountId: string,
  subject: string | null,
): string | undefined {
  const token = ASKED.exec(subject ?? "")?.[1];
  const found = token && openPrivateToken(service, "unsubscribe", token);
  return found && found.account.id === accountId ? found.id : undefined;
}
