/** Sends emails about signing in, and changes the login's address. */

import { sendSystemEmail } from "../mail/mail.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { deleteAccount, isUnused } from "./accounts.ts";
import { type Identity, identityByEmail } from "./directory.ts";
import { deleteLinks, makeLink } from "./links.ts";
import { countTry } from "./tries.ts";

/** To one address within 15 minutes, whoever requests them. */
const MAX_MAILS = 5;

export async function sendConfirmation(
  service: Service,
  { id, email }: Pick<Identity, "id" | "email">,
): Promise<void> {
  countTry(service, `mail:${email}`, MAX_MAILS);
  await sendSystemEmail(service, {
    to: email,
    subject: "Confirm your email address",
    text: [
      "Welcome to Halvery. Confirm your email address and choose your password, then sign in.",
    ],
    link: {
      label: "Confirm email address",
      url: makeLink(service, "confirm-email", { user_id: id, email }),
      isLogged: true,
    },
  });
}

export async function sendPasswordReset(service: Service, email: string): Promise<void> {
  const identity = identityByEmail(service.directory, email);
  if (!identity) return;
  countTry(service, `mail:${email}`, MAX_MAILS);
  await sendSystemEmail(service, {
    to: email,
    subject: "Set a new password",
    text: [
      "Somebody asked for a new password for your Halvery account. The link works once, for an hour.",
      "If that wasn't you, do nothing: your password stays as it is.",
    ],
    link: {
      label: "Set a new password",
      url: makeLink(service, "reset-password", { user_id: identity.id, email }),
    },
  });
}

const emailTaken = () => refuse("EMAIL_TAKEN", "There is an account with this address already.");

/** Returns the new address if it still has to be confirmed, or null if the login has changed already. */
export async function startEmailChange(
  service: Service,
  identity: Identity,
  email: string,
): Promise<string | null> {
  const holder = identityByEmail(service.directory, email);
  if (holder && !isUnused(holder)) throw emailTaken();
  if (service.ownComputer) {
    await changeEmail(service, identity, email);
    return null;
  }
  countTry(service, `mail:${email}`, MAX_MAILS);
  // Limit the emails per account, because somebody may sign up only to send emails to strangers.
  countTry(service, `change:${identity.id}`, MAX_MAILS);
  // The earlier address may have been mistyped, so its link must stop working.
  deleteLinks(service, identity.id, "change-email");
  await sendSystemEmail(service, {
    to: email,
    subject: "Confirm your new login email",
    text: [
      `You asked to sign in to Halvery with ${email} from now on. The link works once, for 24 hours.`,
      `Until then, keep signing in with ${identity.email}.`,
    ],
    link: {
      label: "Use this address",
      url: makeLink(service, "change-email", { user_id: identity.id, email }),
    },
  });
  return email;
}

/**
 * Changes the login to a confirmed address, and notifies the old one. The Google login is removed, because the old
 * address may belong to somebody else later, such as an employer. Signing in with Google works again with the new
 * address.
 */
export async function changeEmail(
  service: Service,
  { id, email: old, google_id }: Identity,
  email: string,
): Promise<void> {
  const holder = identityByEmail(service.directory, email);
  // Somebody else may have signed up with this address, but only its owner could follow the link.
  if (holder && isUnused(holder)) deleteAccount(service, holder.id);
  const changed = service.directory.run(
    "UPDATE OR IGNORE identities SET email = ?, email_verified_at = ?, google_id = NULL WHERE id = ?",
    email,
    service.now().toISOString(),
    id,
  );
  if (!changed) throw emailTaken();
  // The login has changed even if this email can't be sent. The log shows the error.
  await sendSystemEmail(service, {
    to: old,
    subject: "Your login email has changed",
    text: [
      `You now sign in to Halvery with ${email}, no longer with ${old}.`,
      ...(google_id
        ? [`Continue with Google doesn't open your account any more when you choose ${old} there.`]
        : []),
      service.ownComputer
        ? "If that wasn't you, somebody else has used your computer."
        : "If that wasn't you, turn to whoever runs your Halvery service at once.",
    ],
  }).catch(() => {});
}
