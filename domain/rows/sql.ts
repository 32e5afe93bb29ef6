/**
 * How records are read: `contacts.ts` beside it says it for contacts, and so on. A list, one record and the reply to a
 * write are the same row. Each is finished JSON, so that a list goes to the page without being parsed on the way.
 */

import { ADDRESS_FIELDS } from "../api/records.ts";

export interface Rows<Row> {
  table: string;
  /** What the table is called in the SQL. */
  as: string;
  /** Its column of the account's id. A plus before it keeps the planner from finding rows by what all have in common. */
  user: string;
  joins?: string;
  /** What stands in each field, as SQL. */
  fields: { [Name in keyof Row]: string };
}

/** For SELECT: rows as JSON objects, with the names that conditions may use. */
export function selectJson<Row>({ table, as, joins = "", fields }: Rows<Row>): string {
  return `SELECT ${jsonRow(fields)} AS json FROM ${table} ${as} ${joins}`;
}

/**
 * Joins for the names of contacts `c` and companies `o`. These stand in indexes of their own, since the records are long
 * and lie all over the file.
 */
export const contactNamed = (id: string) =>
  `LEFT JOIN contacts c INDEXED BY contacts_named ON c.id = ${id} AND c.deleted_at IS NULL`;
export const companyNamed = (id: string) =>
  `LEFT JOIN companies o INDEXED BY companies_named ON o.id = ${id} AND o.deleted_at IS NULL`;

/** What a contact is called; blank without a name. */
export const contactName = (as: string): string =>
  `trim(concat_ws(' ', ${as}.first_name, ${as}.last_name))`;

type Owner = "contact" | "company" | "deal";

/** `{name: SQL, …}` as one JSON object a row. */
export function jsonRow(fields: Record<string, string>): string {
  const pairs = Object.entries(fields).map(([name, sql]) => `'${name}', ${sql}`);
  return `json_object(${pairs.join(", ")})`;
}

/** For SELECT: what stands in each column of a row. */
export function columnList<Row>(fields: { [Name in keyof Row]: string }): string {
  const columns = Object.entries<string>(fields).map(([name, sql]) => `${sql} AS ${name}`);
  return columns.join(", ");
}

/** Some of the fields of a row. */
export function only<Row extends object, Name extends keyof Row>(
  fields: Row,
  names: readonly Name[],
): Pick<Row, Name> {
  return Object.fromEntries(names.map((name) => [name, fields[name]])) as Pick<Row, Name>;
}

/** Columns of a table under their own names. */
export function columnsOf<Name extends string>(
  alias: string,
  names: readonly Name[],
): Record<Name, string> {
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

/** By which numbers are compared. An index of the numbers that want no texts says it in the same words. */
export const phoneEnd = (number: string): string =>
  `substr(replace(replace(replace(replace(${number}, ' ', ''), '-', ''), '(', ''), ')', ''), -10)`;

/**
 * Whether a contact is not to be written to on a channel. Few are, so SQLite notes them all once, instead of looking
 * each contact up.
 */
export function optedOut(contact: string, channel: "sms" | "email"): string {
  const unsubscribed = `${contact}.id IN (SELECT u.contact_id FROM campaign_unsubscribes u
    WHERE u.channel = '${channel}' AND u.deleted_at IS NULL)`;
  if (channel === "email") return unsubscribed;
  // Numbers are compared by their last ten digits; shorter ones never match.
  const stopped = (digits: string) =>
    `(length(${contact}.${digits}) >= 10 AND substr(${contact}.${digits}, -10) IN (
      SELECT ${phoneEnd("n.phone_number")} FROM comm_optout_contacts n WHERE n.deleted_at IS NULL))`;
  return `(${unsubscribed} OR ${stopped("phone_digits")} OR ${stopped("phone_secondary_digits")})`;
}

/**
 * "sms", "email" or "sms; email": what a file says of who wants no messages, so that whoever reads it writes to none of them.
 * An address that only bounced isn't among them: corrected in the file, it can be written to.
 */
export const optedOutText = (contact: string) => {
  const email = `(${optedOut(contact, "email")} OR lower(${contact}.email) IN (
    SELECT lower(n.email) FROM email_suppressions n WHERE n.deleted_at IS NULL AND n.source <> 'bounced'))`;
  return `concat_ws('; ', iif(${optedOut(contact, "sms")}, 'sms', NULL), iif(${email}, 'email', NULL))`;
};
