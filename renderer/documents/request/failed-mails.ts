/** Signers whom the last mail didn't reach, nor a text since, with the reason. */
import type { SigningEvent, SigningRequestReply } from "../../../domain/api/documents.ts";

const MAILS: SigningEvent["event"][] = ["sent", "reminded", "texted", "email_failed"];

export function failedMails({ request, signers, events }: SigningRequestReply) {
  const failed = new Map<string, string | null>();
  if (request.status !== "sent") return failed;
  for (const { id, status } of signers) {
    const last = events.findLast(
      ({ event, signer_id }) => signer_id === id && MAILS.includes(event),
    );
    if (status === "pending" && last?.event === "email_failed") failed.set(id, last.detail);
  }
  return failed;
}
