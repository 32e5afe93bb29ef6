/** Stores since when, and with which words, people have agreed to emails and texts. */

import type { Consent, ConsentChannel, ConsentMap } from "../../domain/api/contacts.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { refuseField } from "../core/refusal.ts";
import { insert, type Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { contactById } from "./contacts.ts";

interface Row {
  channel: ConsentChannel;
  given_at: string;
  source: Consent["source"];
  form_name: string | null;
  wording: string | null;
}

export function consentOf(db: Db, contactId: string): ConsentMap {
  contactById(db, contactId);
  const rows = db.all<Row>(
    `SELECT channel, given_at, source, form_name, wording FROM contact_consents
     WHERE contact_id = ? AND deleted_at IS NULL ORDER BY channel`,
    contactId,
  );
  return Object.fromEntries(
    rows.map(({ channel, given_at, source, form_name, wording }) => [
      channel,
      { given_at, source, ...(form_name ? { form_name } : {}), ...(wording ? { wording } : {}) },
    ]),
  );
}

/** Replaces the channel's earlier consent. */
export function recordConsent(
  tx: Tx,
  contactId: string,
  channel: ConsentChannel,
  { given_at, source, form_name, wording }: Consent,
): ConsentMap {
  // In the user's time zone, it may already be the next day.
  if (Date.parse(given_at) > Date.parse(tx.now) + DAY_MS) {
    throw refuseField("given_at", "lies in the future");
  }
  clearConsent(tx, contactId, channel);
  insert(tx, "contact_consents", {
    contact_id: contactId,
    channel,
    given_at,
    source,
    form_name,
    wording,
  });
  return consentOf(tx, contactId);
}

/** Deletes the row at once, because no trace of the consent may stay. */
export function clearConsent(tx: Tx, contactId: string, channel: ConsentChannel): ConsentMap {
  tx.run("DELETE FROM contact_consents WHERE contact_id = ? AND channel = ?", contactId, channel);
  return consentOf(tx, contactId);
}
