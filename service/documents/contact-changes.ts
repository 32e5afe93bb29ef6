/** When a contact's email address changes, sends the waiting invitation to the new one, with a new link. */
import { listen } from "../core/jobs/events.ts";
import { schedule } from "../core/jobs/jobs.ts";
import type { Db } from "../core/store/sqlite.ts";
import { cancelEmails } from "./email-outcomes.ts";
import type { SignerKey } from "./rows.ts";

interface PendingSigner extends SignerKey {
  isNotified: 0 | 1;
  /** An email to the former address hasn't been sent yet. */
  isMisdirected: 0 | 1;
}

export const onContactChange = listen(
  ["contact.updated", "contact.imported"],
  (tx, { entity_id }) => {
    for (const { isMisdirected, id, request_id } of signersToContact(tx, entity_id)) {
      if (isMisdirected && cancelEmails(tx, "signer_id", id)) {
        const payload = { id, request_id } satisfies SignerKey;
        schedule(tx, { kind: "documents.invite", key: id, dueAt: tx.now, payload });
      } else {
        // A signer who has only now got an address is invited at once instead of in the morning.
        const payload = { id: request_id };
        schedule(tx, { kind: "documents.day", key: request_id, dueAt: tx.now, payload });
      }
    }
  },
  { wants: ({ entity_id }, db) => signersToContact(db, entity_id).length > 0 },
);

const signersToContact = (db: Db, contactId: string): PendingSigner[] =>
  db
    .all<PendingSigner>(
      `SELECT s.id, s.request_id, s.notified_at IS NOT NULL AS isNotified,
         s.email <> '' AND c.email <> '' AND c.email <> s.email AND EXISTS (
           SELECT 1 FROM signing_mails m
           WHERE m.signer_id = s.id AND m.state = 'waiting' AND m.deleted_at IS NULL) AS isMisdirected
       FROM signing_signers s JOIN signing_requests r ON r.id = s.request_id
       JOIN contacts c ON c.id = s.contact_id
       WHERE s.contact_id = ? AND s.status = 'pending' AND s.deleted_at IS NULL
         AND r.status = 'sent' AND r.deleted_at IS NULL`,
      contactId,
    )
    .filter(({ isNotified, isMisdirected }) => !isNotified || isMisdirected);
