import type { Contact } from "../api/contacts.ts";
import { CONTACT_FIELDS } from "../fields/contacts.ts";
import { keysOf } from "../fields/table.ts";
import {
  addressesText,
  columnsOf,
  fieldValuesText,
  joinCompanyName,
  optedOut,
  type Rows,
  tagsJson,
} from "./sql.ts";

/**
 * Finds contacts by name or email address. The index holds all that the search needs; without the hint, SQLite would
 * use another one and read every contact.
 */
export const CONTACTS_WITH_TEXT = `SELECT id FROM contacts INDEXED BY contacts_listed
  WHERE deleted_at IS NULL AND instr(searchable_text, ?)`;

export const CONTACT_ROWS: Rows<Contact> = {
  table: "contacts",
  as: "c",
  user: "c.user_id",
  joins: `${joinCompanyName("c.company_id")}
    LEFT JOIN contact_statuses s ON s.id = c.status_id AND s.deleted_at IS NULL`,
  fields: {
    ...columnsOf("c", [
      "id",
      ...keysOf(CONTACT_FIELDS),
      "last_contacted_at",
      "created_at",
      "updated_at",
    ]),
    company_name: "o.name",
    deal_value_cents: `coalesce((SELECT sum(d.value_cents) FROM deals d
      WHERE d.contact_id = c.id AND d.deleted_at IS NULL), 0)`,
    tags: tagsJson("contact", "c.id"),
    status: `CASE WHEN s.id IS NOT NULL THEN json_object(
      'id', s.id, 'name', s.name, 'color', coalesce(s.color, '#0EA5E9'), 'position', s.position,
      'is_default', json(iif(s.is_default = 1, 'true', 'false'))) END`,
    status_id: "s.id",
    addresses_json: addressesText("contact", "c.id"),
    custom_field_values: fieldValuesText("contact", "c.id"),
    unsubscribed_channels: `CASE
      WHEN ${optedOut("c", "sms")} THEN iif(${optedOut("c", "email")}, json('["sms","email"]'), json('["sms"]'))
      WHEN ${optedOut("c", "email")} THEN json('["email"]') ELSE json('[]') END`,
  },
};
