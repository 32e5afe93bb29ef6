/** Gets access tokens for mailboxes at Microsoft. */
import { microsoft } from "../core/providers/microsoft.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { type Mailbox, mailboxById, saveSecret } from "./mailboxes.ts";

export const MICROSOFT_MAIL_SCOPES = [
  "https://outlook.office.com/IMAP.AccessAsUser.All",
  "https://outlook.office.com/SMTP.Send",
];

/** The tokens by mailbox id. Each is valid for about an hour. */
const tokens = new Map<string, { token: string; since: number; until: number; from: string }>();
const MARGIN_MS = 5 * 60_000;

export async function microsoftToken(
  service: Service,
  account: Account,
  { id }: Mailbox,
  { refresh_token }: { refresh_token: string },
): Promise<string> {
  const stored = tokens.get(id);
  const now = service.now().getTime();
  // A token from the future was fetched while the clock was wrong, and may have expired.
  const isGood = stored && stored.since <= now && now < stored.until;
  if (isGood && stored.from === refresh_token) return stored.token;
  const provider = microsoft(service.env);
  if (!provider) throw refuse("MAILBOX_FAILED", "Signing in with Microsoft is no longer set up.");
  const fresh = await provider.refresh(refresh_token, [...MICROSOFT_MAIL_SCOPES, "offline_access"]);
  // Each refresh returns a new refresh token for the next time.
  const next = { refresh_token: fresh.refresh_token };
  await writeWhenFree(account, (tx) => saveSecret(tx, service.secrets, mailboxById(tx, id), next));
  const until = now + fresh.expires_in * 1000 - MARGIN_MS;
  tokens.set(id, { token: fresh.access_token, since: now, until, from: fresh.refresh_token });
  return fresh.access_token;
}
