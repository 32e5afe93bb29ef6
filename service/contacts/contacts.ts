/** Contacts: the one way in which routes, imports and other areas create and change them. */
import type { ContactFields, ContactRecord } from "../../domain/api/contacts.ts";
import { foldText } from "../../domain/text.ts";
import { refuse } from "../http/refusal.ts";
import type { RecordKind } from "../records/lifecycle.ts";
import { insert, type Tx, update } from "../store/account.ts";
import { change } from "../store/change.ts";
import type { Db } from "../store/sqlite.ts";

export const contactKind: RecordKind = {
  entity: "contact",
  table: "contacts",
  parts: [
    { table: "contact_tags", column: "contact_id" },
    { table: "contact_addresses", column: "contact_id" },
    { table: "custom_field_values", column: "entity_id" },
    { table: "notes", column: "contact_id" },
    { table: "tasks", column: "contact_id" },
  ],
  describe: (contact) => ({ name: fullName(contact as unknown as ContactRecord) }),
  deletedEvent: "contact.deleted",
};

export function createContact(tx: Tx, fields: ContactFields): ContactRecord {
  const { custom_fields: _later, ...columns } = fields;
  const id = insert(tx, "contacts", {
    ...columns,
    first_name: columns.first_name ?? "",
    status_id: columns.status_id === undefined ? defaultStatus(tx) : columns.status_id,
    searchable_text: searchText(columns),
  });
  const contact = contactById(tx, id);
  change(tx, {
    entity: "contact",
    id,
    action: "created",
    metadata: contactKind.describe({ ...contact }),
    event: "contact.created",
    payload: { ...contact },
  });
  return contact;
}

export function updateContact(tx: Tx, id: string, patch: ContactFields): ContactRecord {
  const before = contactById(tx, id);
  const { custom_fields: _later, ...columns } = patch;
  update(tx, "contacts", id, {
    ...columns,
    ...(columns.first_name === null ? { first_name: "" } : {}),
    searchable_text: searchText({ ...before, ...columns }),
  });
  const contact = contactById(tx, id);
  change(tx, {
    entity: "contact",
    id,
    action: "updated",
    metadata: contactKind.describe({ ...contact }),
    event: "contact.updated",
    payload: { ...contact },
  });
  return contact;
}

export function contactById(db: Db, id: string): ContactRecord {
  const contact = db.get<ContactRecord>(
    "SELECT * FROM contacts WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!contact) throw refuse("NOT_FOUND", "This contact is no longer there.");
  return contact;
}

export function fullName({ first_name, last_name }: ContactRecord): string {
  return [first_name, last_name].filter(Boolean).join(" ");
}

/** Names and address only: a search for a city must not find it by its text. */
function searchText({ first_name, last_name, email }: ContactFields): string {
  return foldText(first_name, last_name, email);
}

function defaultStatus(db: Db): string | null {
  const status = db.get<{ id: string }>(
    "SELECT id FROM contact_statuses WHERE is_default = 1 AND deleted_at IS NULL",
  );
  return status?.id ?? null;
}
