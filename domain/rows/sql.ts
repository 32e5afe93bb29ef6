/**
 * Builds the SQL that reads records. A list, a single record and the reply to a write have the same rows. SQLite
 * returns each row as JSON text, so that lists reach the page without being parsed on the way.
 */

import { ADDRESS_FIELDS } from "../api/records.ts";

export interface Rows<Row> {
  table: string;
  /** The alias of the table in the SQL. */
  as: string;
  /**
   * The column with the account's id. A plus before it keeps SQLite from using its index, because all rows have the
   * same account.
   */
  user: string;
  joins?: string;
  /** The SQL expression of each field. */
  fields: { [Name in keyof Row]: string };
}

/** Builds a SELECT that returns each row as a JSON object. Conditions can use the aliases of the tables. */
export function selectJson<Row>({ table, as, joins = "", fields }: Rows<Row>): string {
  return `SELECT ${jsonRow(fields)} AS json FROM ${table} ${as} ${joins}`;
}

/**
 * Joins for the names of contacts `c` and companies `o`. They read only an index, because the records themselves are
 * long and spread over the whole file.
 */
export const joinContactName = (id: string) =>
  `LEFT JOIN contacts c INDEXED BY contacts_named ON c.id = ${id} AND c.deleted_at IS NULL`;
export const joinCompanyName = (id: string) =>
  `LEFT JOIN companies o INDEXED BY companies_named ON o.id = ${id} AND o.deleted_at IS NULL`;

/** Empty if the contact has no name. */
export const contactName = (as: string): string =>
  `trim(concat_ws(' ', ${as}.first_name, ${as}.last_name))`;

type Owner = "contact" | "company" | "deal";

/** Builds one JSON object for each row. */
export function jsonRow(fields: Record<string, string>): string {
  const pairs = Object.entries(fields).map(([name, sql]) => `'${name}', ${sql}`);
  return `json_object(${pairs.join(", ")})`;
}

/** Builds the column list of a SELECT. */
export function columnList<Row>(fields: { [Name in keyof Row]: string }): string {
  const columns = Object.entries<string>(fields).map(([name, sql]) => `${sql} AS ${name}`);
  return columns.join(", ");
}

export function pickFields<Row extends object, Name extends keyof Row>(
  fields: Row,
  names: readonly Name[],
): Pick<Row, Name> {
  return Object.fromEntries(names.map((name) => [name, fields[name]])) as Pick<Row, Name>;
}

export function columnsOf<Name extends string>(
  alias: string,
  names: readonly Name[],
): Record<Name, string> {
  return Object.fromEntries(names.map((name) => [name, `${alias}.${name}`])) as Record<
    Name,
    string
  >;
}

/** The tags `{id, name, color}` of a record, sorted by name. */
export function tagsJson(owner: Owner, id: string): string {
  return `json((SELECT json_group_array(
      json_object('id', t.id, 'name', t.name, 'color', t.color) ORDER BY t.name COLLATE NOCASE)
    FROM ${owner}_tags l JOIN tags t ON t.id = l.tag_id AND t.deleted_at IS NULL
    WHERE l.${owner}_id = ${id} AND l.deleted_at IS NULL))`;
}

/** The custom field values of a record, as a JSON text with field keys and values. */
export function fieldValuesText(owner: Owner, id: string): string {
  return `(SELECT json_group_object(f.field_key, coalesce(v.value, ''))
    FROM custom_field_values v
    JOIN custom_fields f ON f.id = v.custom_field_id AND f.deleted_at IS NULL AND f.entity_type = '${owner}'
    WHERE v.entity_id = ${id} AND v.deleted_at IS NULL)`;
}

/** The addresses of a record as JSON text, in any order. */
export function addressesText(owner: "contact" | "company", id: string): string {
  return `(SELECT json_group_array(${jsonRow(columnsOf("a", ["id", ...ADDRESS_FIELDS]))})
    FROM ${owner}_addresses a WHERE a.${owner}_id = ${id} AND a.deleted_at IS NULL)`;
}

/**
 * The last ten digits, by which numbers are compared. An index of the opt-out list repeats this expression, so both
 * must stay the same.
 */
export const lastTenDigits = (number: string): string =>
  `substr(replace(replace(replace(replace(${number}, ' ', ''), '-', ''), '(', ''), ')', ''), -10)`;

/**
 * Whether a contact has opted out on a channel. SQLite reads the short list of opt-outs once, instead of searching it
 * for each contact.
 */
export function optedOut(contact: string, channel: "sms" | "email"): string {
  const unsubscribed = `${contact}.id IN (SELECT u.contact_id FROM campaign_unsubscribes u
    WHERE u.channel = '${channel}' AND u.deleted_at IS NULL)`;
  if (channel === "email") return unsubscribed;
  // Numbers with fewer than ten digits never match.
  const stopped = (digits: string) =>
    `(length(${contact}.${digits}) >= 10 AND substr(${contact}.${digits}, -10) IN (
      SELECT ${lastTenDigits("n.phone_number")} FROM comm_optout_contacts n WHERE n.deleted_at IS NULL))`;
  return `(${unsubscribed} OR ${stopped("phone_digits")} OR ${stopped("phone_secondary_digits")})`;
}

/**
 * "sms", "email" or "sms; email" for exported files, so that no other program sends messages to people who have opted
 * out. Leaves out addresses that only bounced, because they work again once they are corrected.
 */
export const optedOutText = (contact: string) => {
  const email = `(${optedOut(contact, "email")} OR lower(${contact}.email) IN (
    SELECT lower(n.email) FROM email_suppressions n WHERE n.deleted_at IS NULL AND n.source <> 'bounced'))`;
  return `concat_ws('; ', iif(${optedOut(contact, "sms")}, 'sms', NULL), iif(${email}, 'email', NULL))`;
};
