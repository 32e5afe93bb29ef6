/** A signer's contact has another address by now: the mail that asks them goes there, and with it the link that signs as them. */
import { listen } from "../ground/jobs/events.ts";
import { schedule } from "../ground/jobs/jobs.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { takeBackMails } from "./mailed.ts";
import type { SignerKey } from "./rows.ts";

interface Pending extends SignerKey {
  isNotified: 0 | 1;
  /** A mail to their former address hasn't left yet. */
  isMisdirected: 0 | 1;
}

export const reachingSigners = listen(
  ["contact.updated", "contact.imported"],
  (tx, { entity_id }) => {
    for (const { isMisdirected, id, request_id } of concerned(tx, entity_id)) {
      if (isMisdirected && takeBackMails(tx, "signer_id", id)) {
        const payload = { id, request_id } satisfies SignerKey;
        schedule(tx, { kind: "documents.invite", key: id, dueAt: tx.now, payload });
      } else {
        // Who can be reached only now doesn't have to wait for the morning.
        const payload = { id: request_id };
        schedule(tx, { kind: "documents.day", key: request_id, dueAt: tx.now, payload });
      }
    }
  },
  { wants: ({ entity_id }, db) => concerned(db, entity_id).length > 0 },
);

const concerned = (db: Db, contactId: string): Pending[] =>
  db
    .all<Pending>(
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
