/** Actions of staff on an account. Each one is logged. */
import type { AdminMailReply, DeletedAccountReply } from "../../domain/api/admin.ts";
import { closeAccount } from "../core/identity/accounts.ts";
import { addToAdminLog } from "../core/identity/admin-log.ts";
import { type Identity, identityById } from "../core/identity/directory.ts";
import { sendConfirmation } from "../core/identity/login-emails.ts";
import { noMailServerMessage, sendSystemEmail } from "../core/mail/mail.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { userOf } from "../core/settings/profile.ts";
import { updateAnsweringSoon } from "../phone/answering/scheduling.ts";
import { type Channel, isSuspended, suspend } from "../sending/suspended.ts";
import { recordFiguresNow } from "./figures.ts";

/** Logs an action. `done` completes a sentence that begins with the email address of the staff member. */
export function logAction(service: Service, staffId: string, done: string, userId?: string): void {
  const { email } = identityById(service.directory, staffId);
  addToAdminLog(service, { kind: "admin", text: `${email} ${done}`, userId });
}

export function suspendSending(
  service: Service,
  staffId: string,
  user: Identity,
  wanted: { sms_suspended: boolean; voice_suspended: boolean },
): void {
  const account = service.account(user.id);
  const channels: Channel[] = [
    ...(wanted.sms_suspended ? ["text" as const] : []),
    ...(wanted.voice_suspended ? ["call" as const] : []),
    ...(isSuspended(account, "email") ? ["email" as const] : []),
  ];
  account.write((tx) => {
    suspend(tx, channels);
    // Calls arrive at Twilio first, so Twilio has to know.
    updateAnsweringSoon(tx);
  });
  recordFiguresNow(service, account);
  const states = [
    `texts ${wanted.sms_suspended ? "suspended" : "allowed"}`,
    `calls ${wanted.voice_suspended ? "suspended" : "allowed"}`,
  ];
  logAction(service, staffId, `set ${states.join(", ")} for ${user.email}`, user.id);
}

/** Throws an error if the mail server refuses the email. */
export async function emailUser(
  service: Service,
  staffId: string,
  user: Identity,
  { subject, text }: { subject: string; text: string },
): Promise<AdminMailReply> {
  const { email, display_name } = userOf(service, staffId);
  await sendSystemEmail(service, {
    to: user.email,
    subject,
    text: text.split(/\n{2,}/),
    behalf: { name: display_name || email, email },
  });
  return mailReply(service, staffId, user, `“${subject}”`);
}

export async function resendConfirmation(
  service: Service,
  staffId: string,
  user: Identity,
): Promise<AdminMailReply> {
  if (user.email_verified_at) throw refuse("CONFLICT", `${user.email} is confirmed already.`);
  await sendConfirmation(service, user);
  return mailReply(service, staffId, user, "a new link to confirm the address");
}

function mailReply(
  service: Service,
  staffId: string,
  user: Identity,
  what: string,
): AdminMailReply {
  const isKept = noMailServerMessage(service) !== undefined;
  const done = isKept ? "wrote, but no mail server sent," : "mailed";
  logAction(service, staffId, `${done} ${what} to ${user.email}`, user.id);
  return {
    ok: true,
    message: isKept
      ? "This service has no mail server, so nothing was sent. The message lies in the folder “outbox” of its data."
      : undefined,
  };
}

export async function removeUser(
  service: Service,
  staffId: string,
  user: Identity,
  confirmed: string,
): Promise<DeletedAccountReply> {
  if (user.id === staffId) {
    throw refuse("FORBIDDEN", "You can't delete your own admin account.");
  }
  if (confirmed.trim().toLowerCase() !== user.email) {
    throw refuse("CONFLICT", "The address doesn't match the account. Nothing was deleted.");
  }
  const left = await closeAccount(service, user.id);
  logAction(service, staffId, `deleted the account of ${user.email}`);
  const isLeft = service.directory.get("SELECT 1 FROM removed_accounts WHERE id = ?", user.id);
  return { ok: true, tenant_database: { outcome: isLeft ? "left" : "dropped" }, left };
}
