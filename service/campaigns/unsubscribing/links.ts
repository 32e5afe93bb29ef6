/**
 * How a recipient leaves: with one press in their mail program or on a page, where strangers reach the service; elsewhere
 * by a mail to the user's own mailbox, which the service reads.
 */

import type { EmailEvent } from "../../../domain/events.ts";
import { mailboxes } from "../../email/mailboxes.ts";
import { openPrivateToken, privateToken } from "../../ground/guests/private-links.ts";
import { publicAddress } from "../../ground/http/public-address.ts";
import type { Service } from "../../ground/service.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { addressOf, type Leaver } from "./leaving.ts";

export interface WayOut {
  /** For the link in the mail. */
  link: string;
  headers: Record<string, string>;
}

/**
 * For a recipient at the address that the letter goes to, which the link carries: it works whatever has become of their
 * row. Nothing where there is no way.
 */
export function wayOut(
  service: Service,
  db: Db,
  accountId: string,
  { id, address }: { id: string; address?: string },
): WayOut | undefined {
  const token = privateToken(service, "unsubscribe", accountId, id, address);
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
const ASKED = new RegExp(`\\b${WORD}\\s+([\\w-]{60,})`, "i");

/**
 * Whom a mail's subject names, where it asks for that. What can't be read comes from before the account moved to another
 * computer: then it is who wrote it.
 */
export function leaverIn(
  service: Service,
  accountId: string,
  { subject, from_address }: Pick<EmailEvent, "subject" | "from_address">,
): Leaver | undefined {
  const token = ASKED.exec(subject ?? "")?.[1];
  if (!token) return undefined;
  const found = openWayOut(service, token);
  if (found?.account.id === accountId && found.leaver) return found.leaver;
  return from_address ? { id: "", address: from_address } : undefined;
}

/** The leaver is missing for a test message, and where a letter of an older version names a row that is gone. */
export function openWayOut(service: Service, token: string) {
  const found = openPrivateToken(service, "unsubscribe", token);
  if (!found) return undefined;
  const { account, id, said } = found;
  const address = said || addressOf(account, id);
  return { account, leaver: address ? ({ id, address } satisfies Leaver) : undefined };
}
