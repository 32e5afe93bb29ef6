/** The history of a document, for the user's page and for the certificate. */
import type { SigningEvent } from "../../domain/api/documents.ts";
import type { Db } from "../core/store/sqlite.ts";

const LABELS: Record<SigningEvent["event"], string> = {
  created: "Prepared for signing",
  sent: "Invitation emailed",
  reminded: "Reminder emailed",
  email_failed: "Email not sent",
  texted: "Link texted",
  readdressed: "Email address changed",
  viewed: "Opened",
  signed: "Signed",
  declined: "Declined",
  completed: "Signed by everyone",
  copy_sent: "Signed copy emailed",
  voided: "Cancelled",
  expired: "Expired",
};

export const withLabel = (event: Omit<SigningEvent, "label">): SigningEvent => ({
  ...event,
  label: LABELS[event.event],
});

/** Returns the oldest event first. */
export const historyOf = (db: Db, requestId: string): SigningEvent[] =>
  db
    .all<Omit<SigningEvent, "label">>(
      `SELECT created_at AS at, event, who, ip, detail, signer_id FROM signing_events
       WHERE request_id = ? AND deleted_at IS NULL ORDER BY created_at, rowid`,
      requestId,
    )
    .map(withLabel);
