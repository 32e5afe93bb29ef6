/** Creates and changes contacts, for routes, imports and other areas. */
import type { Contact, ContactFields, ContactRecord } from "../../domain/api/contacts.ts";
import { isEmailAddress } from "../../domain/email-text.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import { keysOf } from "../../domain/fields/table.ts";
import { emailsIn, normalizeImportEmail } from "../../domain/import/contacts.ts";
import { withoutExtensions } from "../../domain/import/people.ts";
import { CONTACT_ROWS } from "../../domain/rows/contacts.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { noteRemovedAddress } from "../billing/emails/removed-addresses.ts";
import { readdressGuest } from "../calendar/corrected-address.ts";
import { renameGuest } from "../calendar/titles.ts";
import type { AddressOwner } from "../core/records/addresses.ts";
import { assertNoConflict, changesOf } from "../core/records/changes.ts";
import type { RecordKind } from "../core/records/lifecycle.ts";
import { checkLinks } from "../core/records/links.ts";
import { readRecord } from "../core/records/read-record.ts";
import {
  isSearched,
  refreshSearch,
  type Searchable,
  searchColumns,
} from "../core/records/search.ts";
import { refuse } from "../core/refusal.ts";
import { accountCountry, typedPhone } from "../core/settings/country.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { setCustomFieldValues } from "../tags/custom-values.ts";

export const contactKind: RecordKind = {
  entity: "contact",
  table: "contacts",
  describe: (contact: ContactRecord) => ({ name: fullName(contact) }),
  deletedEvent: "contact.deleted",
  restored: { event: "contact.restored", read: contactById },
};

export const contactSearch: Searchable = {
  table: "contacts",
  names: ["first_name", "last_name", "email"],
  details: ["position", "city"],
  addresses: { table: "contact_addresses", column: "contact_id" },
  phones: ["phone", "phone_secondary"],
};

export const contactAddresses: AddressOwner = {
  records: "contacts",
  table: "contact_addresses",
  column: "contact_id",
  changed(tx, id) {
    refreshSearch(tx, contactSearch, [id]);
    logContact(tx, contactById(tx, id), "updated");
  },
};

/** The columns that replies and events contain. */
export const CONTACT_COLUMNS = [
  "id",
  "user_id",
  ...keysOf(CONTACT_FIELDS),
  "last_contacted_at",
  "created_at",
  "updated_at",
] satisfies (keyof ContactRecord)[];

export const findContact = (db: Db, id: string | null | undefined): ContactRecord | undefined =>
  db.get<ContactRecord>(
    `SELECT ${CONTACT_COLUMNS.join(", ")} FROM contacts WHERE id = ? AND deleted_at IS NULL`,
    id,
  );

export function contactById(db: Db, id: string): ContactRecord {
  const contact = findContact(db, id);
  if (!contact) throw refuse("NOT_FOUND", "This contact is no longer there.");
  return contact;
}

/** Returns the contact as screens show it. */
export function loadContact(db: Db, id: string): Contact {
  return readRecord(db, CONTACT_ROWS, id);
}

export function createContact(tx: Tx, fields: ContactFields): ContactRecord {
  const { custom_fields = {}, ...given } = withoutExtensions(fields, accountCountry(tx));
  // If there are several email addresses, the first one counts, as in imports. The notes keep the others.
  const [email = null, ...others] = emailsIn(given.email ?? null);
  if (others.length > 0) given.notes = [given.notes, ...others].filter(Boolean).join("\n");
  const columns = {
    status_id: defaultStatus(tx),
    ...changesOf({}, normalizeFields(tx, { ...given, email })),
  };
  checkLinks(tx, columns);
  const id = insert(tx, "contacts", { ...columns, ...searchColumns(contactSearch, columns) });
  setCustomFieldValues(tx, "contact", id, custom_fields);
  const contact = contactById(tx, id);
  logContact(tx, contact, "created");
  return contact;
}

export function updateContact(
  tx: Tx,
  id: string,
  fields: ContactFields,
  startValues?: ContactFields,
): ContactRecord {
  const before = contactById(tx, id);
  const given = withoutExtensions(fields, accountCountry(tx), before.notes);
  const { custom_fields = {}, ...patch } = normalizeFields(tx, given);
  if (startValues)
    assertNoConflict(
      loadContact(tx, id),
      { custom_fields, ...patch },
      normalizeFields(tx, startValues),
    );
  const changes = changesOf(before, patch);
  if (changes) checkLinks(tx, changes);
  const hasNewValues = setCustomFieldValues(tx, "contact", id, custom_fields);
  if (!changes && !hasNewValues) return before;

  update(tx, "contacts", id, { ...changes });
  if (changes && isSearched(contactSearch, changes)) refreshSearch(tx, contactSearch, [id]);
  const contact = contactById(tx, id);
  renameGuest(tx, id, fullName(before), fullName(contact));
  readdressGuest(tx, before, contact);
  noteRemovedAddress(tx, { contact_id: id }, before.email, contact.email);
  logContact(tx, contact, "updated");
  if (contact.status_id !== before.status_id) {
    recordChange(tx, {
      entity: "contact",
      id,
      action: "status_changed",
      logged: false,
      event: "contact.status_changed",
      payload: {
        ...contact,
        from_status_id: before.status_id,
        to_status_id: contact.status_id,
      },
    });
  }
  return contact;
}

/** Ignores older times, because messages may arrive late. */
export function noteContacted(tx: Tx, id: string, at: string): void {
  tx.run(
    "UPDATE contacts SET last_contacted_at = ?1 WHERE id = ?2 AND coalesce(last_contacted_at, '') < ?1",
    at,
    id,
  );
}

/** Contains the company, so that its timeline shows the message too. */
export function partnerDetails(db: Db, contact_id: string | null) {
  const contact = db.get<{ name: string; company_id: string | null }>(
    `SELECT ${contactName("contacts")} AS name, company_id FROM contacts WHERE id = ?`,
    contact_id,
  );
  return {
    contact_id,
    contact_name: contact?.name || null,
    company_id: contact?.company_id ?? null,
  };
}

export function fullName({ first_name, last_name }: ContactRecord): string {
  return [first_name, last_name].filter(Boolean).join(" ");
}

function logContact(tx: Tx, contact: ContactRecord, action: "created" | "updated"): void {
  recordChange(tx, {
    entity: "contact",
    id: contact.id,
    action,
    metadata: contactKind.describe({ ...contact }),
    event: `contact.${action}`,
    payload: { ...contact },
  });
}

/**
 * Brings phone numbers and email addresses into the form in which they are compared. What can't be read stays as it was
 * typed.
 */
function normalizeFields<Given extends Partial<ContactFields>>(db: Db, given: Given): Given {
  const columns = { ...given };
  if (columns.first_name === null) columns.first_name = "";
  const { email } = columns;
  if (email && !isEmailAddress(email)) columns.email = normalizeImportEmail(email) ?? email;
  for (const name of ["phone", "phone_secondary"] as const) {
    const typed = columns[name];
    if (typed) columns[name] = typedPhone(db, typed) || typed;
  }
  return columns;
}

function defaultStatus(db: Db): string | null {
  const status = db.get<{ id: string }>(
    "SELECT id FROM contact_statuses WHERE is_default = 1 AND deleted_at IS NULL",
  );
  return status?.id ?? null;
}
