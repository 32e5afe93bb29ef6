/** Signs in to the servers of a mailbox. */
import type { MailLogin } from "../../domain/mail-servers.ts";
import { type ImapFlow, withImap } from "../core/providers/mail-servers.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { type Mailbox, secretOf } from "./mailboxes.ts";
import { microsoftToken } from "./microsoft-token.ts";

/** Refuses when the user has to enter the password again. */
export async function loginFor(
  service: Service,
  account: Account,
  mailbox: Mailbox,
): Promise<MailLogin> {
  const user = mailbox.username || mailbox.email_address;
  const secret = secretOf(account, service.secrets, mailbox);
  if (!secret) {
    // Desktops look for "no SMTP password stored", so keep these words.
    throw refuse(
      "MAILBOX_FAILED",
      `There is no SMTP password stored for ${mailbox.email_address}.`,
    );
  }
  return "password" in secret
    ? { user, pass: secret.password }
    : { user, accessToken: await microsoftToken(service, account, mailbox, secret) };
}

export async function withMailServer<T>(
  service: Service,
  account: Account,
  mailbox: Mailbox,
  run: (client: ImapFlow) => Promise<T>,
): Promise<T> {
  return withImap(mailbox, await loginFor(service, account, mailbox), service.ownComputer, run);
}
