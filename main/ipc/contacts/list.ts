/** The lists of contacts: what a row holds, which contacts match, and in which order they stand. */
import type {
  Contact,
  ContactListOptions,
  PickedContact,
} from "../../../bridge/contract/contacts.ts";
import type { JsonText } from "../../../bridge/frame.ts";
import { foldText } from "../../../domain/text.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";
import {
  addressesText,
  columnsOf,
  fieldValuesText,
  jsonRow,
  optedOutText,
  tagsJson,
} from "../records/sql.ts";

/** A condition with its values. */
export interface Condition {
  sql: string;
  args: SqlValue[];
}

const LIMIT = 50_000;
const MOST_WORDS = 100;
const NOTHING: Condition = { sql: "0", args: [] };

const DEAL_VALUE = `coalesce((SELECT sum(d.value_cents) FROM deals d
  WHERE d.contact_id = c.id AND d.deleted_at IS NULL), 0)`;

const PICKED: Record<keyof PickedContact, string> = {
  ...columnsOf("c", [
    "id",
    "first_name",
    "last_name",
    "email",
    "phone",
    "phone_secondary",
    "primary_phone",
    "company_id",
    "city",
    "avatar_color",
    "last_contacted_at",
  ]),
  company_name: "o.name",
  deal_value_cents: DEAL_VALUE,
  tags: tagsJson("contact", "c.id"),
  status: `CASE WHEN s.id IS NOT NULL THEN json_object(
    'id', s.id, 'name', s.name, 'color', coalesce(s.color, '#0EA5E9'), 'position', s.position,
    'is_default', json(iif(s.is_default = 1, 'true', 'false'))) END`,
  status_id: "s.id",
};

const ROW: Record<keyof Contact, string> = {
  ...PICKED,
  ...columnsOf("c", [
    "preferred_twilio_number_id",
    "position",
    "source",
    "notes",
    "ilvy_briefing",
    "created_at",
    "updated_at",
  ]),
  addresses_json: addressesText("contact", "c.id"),
  custom_field_values: fieldValuesText("contact", "c.id"),
  unsubscribed_channels: `CASE ${optedOutText("c")}
    WHEN '' THEN json('[]') WHEN 'sms' THEN json('["sms"]') WHEN 'email' THEN json('["email"]')
    ELSE json('["sms","email"]') END`,
};

const COMPANY = "LEFT JOIN companies o ON o.id = c.company_id AND o.deleted_at IS NULL";

/** Finds and orders the ids first: whole rows are too long to be sorted by the thousand. */
async function contactRows<Row>(
  fields: Record<string, string>,
  conditions: Condition[],
  orderBy: string,
  { limit = LIMIT, offset = 0 } = {},
): Promise<JsonText<Row[]>> {
  const found = conditions.map(({ sql }) => ` AND (${sql})`).join("");
  return cloudDb.rawJson<Row[]>(
    `SELECT ${jsonRow(fields)} FROM (
       SELECT c.rowid AS place FROM contacts c ${COMPANY}
       WHERE c.user_id = ? AND c.deleted_at IS NULL${found}
       ORDER BY ${orderBy} LIMIT ? OFFSET ?
     ) page
     CROSS JOIN contacts c ON c.rowid = page.place ${COMPANY}
     LEFT JOIN contact_statuses s ON s.id = c.status_id AND s.deleted_at IS NULL`,
    [await cloudDb.getUserId(), ...conditions.flatMap(({ args }) => args), limit, offset],
  );
}

export function listContacts(options: ContactListOptions = {}): Promise<JsonText<Contact[]>> {
  const { limit, offset } = options;
  return contactRows(ROW, conditionsOf(options), orderOf(options), { limit, offset });
}

export function contactsWhere(condition: Condition, limit: number): Promise<JsonText<Contact[]>> {
  return contactRows(ROW, [condition], "c.rowid", { limit });
}

export function pickerList(): Promise<JsonText<PickedContact[]>> {
  return contactRows(PICKED, [], byName(""));
}

function conditionsOf({ tagId, tagName, companyId, query }: ContactListOptions): Condition[] {
  const conditions: Condition[] = [];
  const words = [...new Set((query ?? "").split(/\s+/).filter(Boolean))];
  // Nobody's details hold so many words, and a statement takes only so many conditions.
  if (words.length > MOST_WORDS) conditions.push(NOTHING);
  else if (words.length > 0) conditions.push(searched(words.map(matchesWord)));
  const tag = tagId || tagName;
  if (tag) {
    const named = tagId ? "l.tag_id = ?" : "t.name = ?";
    conditions.push({
      sql: `c.id IN (SELECT l.contact_id FROM tags t JOIN contact_tags l ON l.tag_id = t.id
        WHERE ${named} AND t.deleted_at IS NULL AND l.deleted_at IS NULL)`,
      args: [tag],
    });
  }
  if (companyId) conditions.push({ sql: "c.company_id = ?", args: [companyId] });
  return conditions;
}

/** Contacts that meet all conditions. Only the index made for searches is read, not the contacts themselves. */
export function searched(conditions: Condition[]): Condition {
  return {
    sql: `c.rowid IN (SELECT f.rowid FROM contacts f INDEXED BY contacts_search
      WHERE f.deleted_at IS NULL AND (${conditions.map(({ sql }) => sql).join(") AND (")}))`,
    args: conditions.flatMap(({ args }) => args),
  };
}

/** The word stands in the names, the e-mail, the position, an address or a phone number. */
function matchesWord(word: string): Condition {
  const quick = matchesPhrase(word);
  return {
    sql: `${quick.sql} OR instr(f.searchable_details, ?) > 0`,
    args: [...quick.args, foldText(word)],
  };
}

/** The phrase stands in the names and e-mail, or its digits in a phone number. */
export function matchesPhrase(phrase: string): Condition {
  const digits = phrase.replace(/\D/g, "");
  const named = { sql: "instr(f.searchable_text, ?) > 0", args: [foldText(phrase)] };
  if (digits.length < 3 || /[a-z]/i.test(phrase)) return named;
  return {
    sql: `${named.sql} OR instr(f.phone_digits, ?) > 0 OR instr(f.phone_secondary_digits, ?) > 0`,
    args: [...named.args, digits, digits],
  };
}

export function byName(direction: string): string {
  return `c.first_name COLLATE NOCASE ${direction}, c.last_name COLLATE NOCASE ${direction}`;
}

function orderOf({ orderBy, orderDir }: ContactListOptions): string {
  const direction = orderDir === "desc" ? "DESC" : "ASC";
  const order = ORDERS.get(orderBy ?? "");
  return order ? order(direction) : byName(direction);
}

type Order = (direction: string) => string;

const blanksLast =
  (column: string, collation = ""): Order =>
  (direction) =>
    `coalesce(${column}, '') = '', ${column} ${collation} ${direction}`;
const plain =
  (sql: string): Order =>
  (direction) =>
    `${sql} ${direction}`;

const ORDERS = new Map<string, Order>([
  ["company", blanksLast("o.name", "COLLATE NOCASE")],
  ["city", blanksLast("c.city", "COLLATE NOCASE")],
  ["phone", blanksLast("c.phone")],
  ["email", blanksLast("c.email", "COLLATE NOCASE")],
  [
    "tags",
    plain(
      "(SELECT count(*) FROM contact_tags l WHERE l.contact_id = c.id AND l.deleted_at IS NULL)",
    ),
  ],
  ["deal_value_cents", plain(DEAL_VALUE)],
  ["value", plain(DEAL_VALUE)],
  ["created_at", plain("c.created_at")],
  ["last_contacted_at", blanksLast("c.last_contacted_at")],
  ["updated_at", plain("c.updated_at")],
]);
