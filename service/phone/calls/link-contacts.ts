import { phoneKey } from "../../../domain/phone.ts";
import { partnerDetails } from "../../contacts/contacts.ts";
import { listen } from "../../core/jobs/events.ts";
import type { Tx } from "../../core/store/account.ts";
import { contactByPhone } from "../../texts/texts.ts";

const WITHOUT_CONTACT = "phone_key IN (?, ?) AND contact_id IS NULL";

/** Gives a contact the calls that were made with its number before. */
export const onContactSaved = listen(
  ["contact.created", "contact.updated", "contact.restored", "contact.imported"],
  (tx, { entity_id: id, payload: contact }) => {
    const [first = "", second = ""] = [contact.phone, contact.phone_secondary]
      .filter((phone) => phone && contactByPhone(tx, phone)?.id === id)
      .map(phoneKey);
    if (!first) return;
    tx.run(
      `UPDATE activity SET metadata = json_patch(metadata, ?)
       WHERE entity_type = 'call' AND entity_id IN (SELECT id FROM calls WHERE ${WITHOUT_CONTACT})`,
      JSON.stringify(partnerDetails(tx, id)),
      first,
      second || first,
    );
    tx.run(
      `UPDATE calls SET contact_id = ?, updated_at = ? WHERE ${WITHOUT_CONTACT}`,
      id,
      tx.now,
      first,
      second || first,
    );
  },
  {
    wants: ({ payload: { phone, phone_secondary } }, db) =>
      db.get(
        `SELECT 1 FROM calls WHERE ${WITHOUT_CONTACT} AND phone_key <> '' LIMIT 1`,
        phoneKey(phone),
        phoneKey(phone_secondary),
      ),
  },
);

/** The same as `unlinkTexts`, for calls. */
export function unlinkCalls(tx: Tx, contactIds: string[], phone?: string): void {
  const condition = `contact_id IN (SELECT value FROM json_each(?1))
    AND phone_key IS coalesce(?2, phone_key)`;
  const args = [JSON.stringify(contactIds), phone && phoneKey(phone)];
  tx.run(
    `UPDATE activity SET metadata = json_patch(metadata, ?3)
     WHERE entity_type = 'call' AND entity_id IN (SELECT id FROM calls WHERE ${condition})`,
    ...args,
    JSON.stringify(partnerDetails(tx, null)),
  );
  // A call from a moment ago may not be stored yet.
  for (const table of ["calls", "called_people"]) {
    tx.run(`UPDATE ${table} SET contact_id = NULL WHERE ${condition}`, ...args);
  }
}
