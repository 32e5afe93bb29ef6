/**
 * Pieces of SQL that the lists of records share. A list is one statement whose rows are finished JSON objects, so that
 * the answer goes to the page without being parsed on the way.
 */

import { ADDRESS_FIELDS } from "../../../domain/api/records.ts";

type Owner = "contact" | "company" | "deal";

/** `{name: SQL, …}` as one JSON object a row. */
export function jsonRow(fields: Record<string, string>): string {
  const pairs = Object.entries(fields).map(([name, sql]) => `'${name}', ${sql}`);
  return `json_object(${pairs.join(", ")})`;
}

/** Columns of a table under their own names. */
export function columnsOf<Name extends string>(alias: string, names: Name[]): Record<Name, string> {
  return Object.fromEntries(names.map((name) => [name, `${alias}.${name}`])) as Record<
    Name,
    string
  >;
}

/** The record's tags `{id, name, color}`, by name. */
export function tagsJson(owner: Owner, id: string): string {
  return `json((SELECT json_group_array(
      json_object('id', t.id, 'name', t.name, 'color', t.color) ORDER BY t.name COLLATE NOCASE)
    FROM ${owner}_tags l JOIN tags t ON t.id = l.tag_id AND t.deleted_at IS NULL
    WHERE l.${owner}_id = ${id} AND l.deleted_at IS NULL))`;
}

/** The record's field values as JSON text, from field key to text. */
export function fieldValuesText(owner: Owner, id: string): string {
  return `(SELECT json_group_object(f.field_key, coalesce(v.value, ''))
    FROM custom_field_values v
    JOIN custom_fields f ON f.id = v.custom_field_id AND f.deleted_at IS NULL AND f.entity_type = '${owner}'
    WHERE v.entity_id = ${id} AND v.deleted_at IS NULL)`;
}

/** The record's addresses as JSON text, in no set order. */
export function addressesText(owner: "contact" | "company", id: string): string {
  return `(SELECT json_group_array(${jsonRow(columnsOf("a", ["id", ...ADDRESS_FIELDS]))})
    FROM ${owner}_addresses a WHERE a.${owner}_id = ${id} AND a.deleted_at IS NULL)`;
}

/** "sms", "email" or "sms; email": the channels on which a contact is not to be written to. */
export function optedOutText(contact: string): string {
  const unsubscribed = (channel: string) =>
    `EXISTS (SELECT 1 FROM campaign_unsubscribes u
      WHERE u.contact_id = ${contact}.id AND u.channel = '${channel}' AND u.deleted_at IS NULL)`;
  // Numbers are compared by their last ten digits; shorter ones never match.
  const stopped = (digits: string) =>
    `(length(${contact}.${digits}) >= 10 AND substr(${contact}.${digits}, -10) IN (
      SELECT substr(digits, -10) FROM (
        SELECT replace(replace(replace(replace(phone_number, ' ', ''), '-', ''), '(', ''), ')', '') AS digits
        FROM comm_optout_contacts WHERE deleted_at IS NULL) WHERE length(digits) >= 10))`;
  return `concat_ws('; ',
    iif(${unsubscribed("sms")} OR ${stopped("phone_digits")} OR ${stopped("phone_secondary_digits")}, 'sms', NULL),
    iif(${unsubscribed("email")}, 'email', NULL))`;
}
