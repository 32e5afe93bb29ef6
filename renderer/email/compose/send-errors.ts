/** Tells the user why an email can't be sent, and what to do. */
import { isTooLate } from "../../records/messages/sending-time.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

export function scheduleError(sendAt: string | null, hasFiles: boolean): string | null {
  if (!sendAt) return null;
  if (isTooLate(sendAt)) return "The send-at time must be in the future.";
  return hasFiles
    ? "Attachments on scheduled emails aren’t supported yet. Remove the files or send now."
    : null;
}

export function describeSendFailure(failure: unknown): string {
  const message = cleanErrorMessage(failure);
  if (message.includes("No email account configured")) {
    return "Connect an email account in Settings → Email.";
  }
  if (/no SMTP password stored/i.test(message)) {
    return "Re-enter your mailbox password so Halvery can send from it (Settings → Email).";
  }
  return message;
}
