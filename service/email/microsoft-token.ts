/** The passing key to a mailbox at Microsoft. */
import { microsoft } from "../ground/providers/microsoft.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import type { Account } from "../ground/store/account.ts";
import { keepSecret, type Mailbox, mailboxById } from "./mailboxes.ts";

export const MICROSOFT_MAIL_SCOPES = [
  "https://outlook.office.com/IMAP.AccessAsUser.All",
  "https://outlook.office.com/SMTP.Send",
];

/** By mailbox; each is good for about an hour. */
const tokens = new Map<string, { token: string; since: number; until: number; from: string }>();
const MARGIN = 5 * 60_000;

export async function microsoftToken(
  service: Service,
  account: Account,
  { id }: Mailbox,
  { refresh_token }: { refresh_token: string },
): Promise<string> {
  const known = tokens.get(id);
  const now = service.now().getTime();
  // One from a time that is still to come was got by a wrong clock, and may have ended.
  const isGood = known && known.since <= now && now < known.until;
  if (isGood && known.from === refresh_token) return known.token;
  const provider = microsoft(service.env);
  if (!provider) throw refuse("MAILBOX_FAILED", "Signing in with Microsoft is no longer set up.");
  const fresh = await provider.refresh(refresh_token, [...MICROSOFT_MAIL_SCOPES, "offline_access"]);
  // Each refresh brings a new token for the next one.
  const next = { refresh_token: fresh.refresh_token };
  account.write((tx) => keepSecret(tx, service.secrets, mailboxById(tx, id), next));
  const until = now + fresh.expires_in * 1000 - MARGIN;
  tokens.set(id, { token: fresh.access_token, since: now, until, from: fresh.refresh_token });
  return fresh.access_token;
}
