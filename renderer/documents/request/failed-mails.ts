/** Returns the signers who didn't get the last email, with the reason. Leaves out those who got a text since. */
import type { SigningEvent, SigningRequestReply } from "../../../domain/api/documents.ts";

const NOTICES: SigningEvent["event"][] = ["sent", "reminded", "texted", "email_failed"];

export function failedMails({ request, signers, events }: SigningRequestReply) {
  const failed = new Map<string, string | null>();
  if (request.status !== "sent") return failed;
  for (const { id, status } of signers) {
    const last = events.findLast(
      ({ event, signer_id }) => signer_id === id && NOTICES.includes(event),
    );
    if (status === "pending" && last?.event === "email_failed") failed.set(id, last.detail);
  }
  return failed;
}
