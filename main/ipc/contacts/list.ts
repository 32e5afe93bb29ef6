/** Builds the SQL for lists of contacts: their columns, conditions and order. */
import {
  type Contact,
  type ContactListOptions,
  type FoundContact,
  MAX_LISTED,
  type OfferedContact,
  type PickedContact,
} from "../../../bridge/contract/contacts.ts";
import type { JsonText } from "../../../bridge/json-text.ts";
import type { Channel } from "../../../domain/audience.ts";
import { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import { fileKeys } from "../../../domain/fields/table.ts";
import { digitsAfterCountryCode, searchedDigits } from "../../../domain/phone.ts";
import { CONTACT_ROWS } from "../../../domain/rows/contacts.ts";
import { pickFields, type Rows } from "../../../domain/rows/sql.ts";
import { foldText } from "../../../domain/text.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";
import { bestMatches, searchWords } from "../records/pick.ts";
import { readList } from "../records/read.ts";

export interface Condition {
  sql: string;
  args: SqlValue[];
}

const MAX_WORDS = 100;
/** Uses the company's index, because sorting its few contacts is faster than reading all contacts in their order. */
const IN_COMPANY = `c.rowid IN (SELECT p.rowid FROM contacts p INDEXED BY contacts_company
  WHERE p.company_id = ? AND p.deleted_at IS NULL)`;

const { fields: CONTACT_COLUMNS } = CONTACT_ROWS;

/** SQLite skips this join if the order doesn't need it. */
const COMPANY_JOIN = "LEFT JOIN companies o ON o.id = c.company_id AND o.deleted_at IS NULL";

const PICKED: Record<keyof PickedContact, string> = pickFields(CONTACT_COLUMNS, [
  "id",
  "first_name",
  "last_name",
  "email",
  "phone",
  "phone_secondary",
  "primary_phone",
  "company_id",
  "company_name",
  "city",
  "avatar_color",
  "last_contacted_at",
  "deal_value_cents",
  "tags",
  "status",
  "status_id",
]);

/** Has all columns that a search needs, so that SQLite doesn't read the contacts themselves. */
const SEARCH_INDEX = "contacts_search";

async function contactRows<Row>(
  fields: Record<string, string>,
  conditions: Condition[],
  orderBy: string,
  { limit = MAX_LISTED, offset = 0, index = "" } = {},
): Promise<JsonText<Row[]>> {
  const filter = conditions.map(({ sql }) => ` AND (${sql})`).join("");
  return readList(
    { ...CONTACT_ROWS, fields },
    {
      sql: `SELECT c.rowid AS place FROM contacts c ${index && `INDEXED BY ${index}`} ${COMPANY_JOIN}
        WHERE c.user_id = ? AND c.deleted_at IS NULL${filter} ORDER BY ${orderBy}`,
      args: [await cloudDb.getUserId(), ...conditions.flatMap(({ args }) => args)],
      limit,
      offset,
    },
  );
}

export function listContacts(options: ContactListOptions = {}): Promise<JsonText<Contact[]>> {
  const { offset, query = "" } = options;
  const words = [...new Set(searchWords(query))];
  // No contact contains so many words, and SQLite limits the conditions.
  const limit = words.length > MAX_WORDS ? 0 : options.limit;
  const searched = words.slice(0, MAX_WORDS).map(matchesWord);
  const page = { limit, offset, index: words.length > 0 ? SEARCH_INDEX : undefined };
  return contactRows(
    CONTACT_COLUMNS,
    [...searched, ...conditionsOf(options)],
    orderOf(options),
    page,
  );
}

export function findContacts(text: string): Promise<JsonText<FoundContact[]>> {
  const page = { limit: text.trim() ? 20 : 0, index: SEARCH_INDEX };
  return contactRows(FOUND, [matchesPhrase(text.trim())], byName(""), page);
}

export function contactsWhere(condition: Condition, limit: number): Promise<JsonText<Contact[]>> {
  return contactRows(CONTACT_COLUMNS, [condition], "c.rowid", { limit });
}

export function pickerList(): Promise<JsonText<PickedContact[]>> {
  return contactRows(PICKED, [], byName(""));
}

const FOUND: Record<keyof FoundContact, string> = pickFields(CONTACT_COLUMNS, [
  "id",
  "first_name",
  "last_name",
  "phone",
  "phone_secondary",
  "primary_phone",
  "email",
  "avatar_color",
  "company_id",
]);

const OFFERED: Record<keyof OfferedContact, string> = {
  ...FOUND,
  company_name: CONTACT_COLUMNS.company_name,
};

export function pickContacts(text = "", reachedBy?: Channel): Promise<JsonText<OfferedContact[]>> {
  const rows: Rows<OfferedContact> = { ...CONTACT_ROWS, fields: OFFERED };
  return bestMatches(rows, {
    text,
    index: SEARCH_INDEX,
    word: matchesPhrase,
    only: reachedBy && reachableCondition("c", reachedBy),
  });
}

export const reachableCondition = (row: string, channel: Channel): string =>
  channel === "email"
    ? `${row}.email <> ''`
    : `(${row}.phone <> '' OR ${row}.phone_secondary <> '')`;

function conditionsOf({ tagId, tagName, companyId }: ContactListOptions): Condition[] {
  const conditions: Condition[] = [];
  const tag = tagId || tagName;
  if (tag) {
    // Compare row ids, because the index of the list contains them, too.
    conditions.push({
      sql: `c.rowid IN (SELECT p.rowid FROM tags t CROSS JOIN contact_tags l ON l.tag_id = t.id
        CROSS JOIN contacts p ON p.id = l.contact_id
        WHERE t.${tagId ? "id" : "name"} = ? AND t.deleted_at IS NULL AND l.deleted_at IS NULL)`,
      args: [tag],
    });
  }
  if (companyId) conditions.push({ sql: IN_COMPANY, args: [companyId] });
  return conditions;
}

/** Also searches the details and the company's name. Companies come first and by their index, because there are few. */
function matchesWord(word: string): Condition {
  const phrase = matchesPhrase(word);
  const text = foldText(word);
  return {
    sql: `${phrase.sql} OR instr(c.searchable_details, ?) > 0 OR c.rowid IN (
      SELECT p.rowid FROM companies o INDEXED BY companies_name
      CROSS JOIN contacts p ON p.company_id = o.id AND p.deleted_at IS NULL
      WHERE instr(o.searchable_text, ?) > 0 AND o.deleted_at IS NULL)`,
    args: [...phrase.args, text, text],
  };
}

/** Searches names and emails, and phone numbers for the digits. */
function matchesPhrase(phrase: string): Condition {
  const inNames = { sql: "instr(c.searchable_text, ?) > 0", args: [foldText(phrase)] };
  const allDigits = searchedDigits(phrase);
  if (allDigits.length < 3 || /[a-z]/i.test(phrase)) return inNames;
  const parts = phrase.split(/\s+/).map((part) => part.replace(/\D/g, ""));
  const areLong = parts.every((part) => part.length >= 3);
  const alternatives = [[allDigits], ...(areLong && parts.length > 1 ? [parts] : [])];
  const inNumber = (column: string) =>
    [
      ...alternatives.map((digits) => digits.map(() => `instr(c.${column}, ?) > 0`).join(" AND ")),
      `instr(c.${column}, ?) BETWEEN 2 AND 4`,
    ].join(" OR ");
  const digits = [...alternatives.flat(), digitsAfterCountryCode(phrase)];
  return {
    sql: [inNames.sql, ...["phone_digits", "phone_secondary_digits"].map(inNumber)].join(" OR "),
    args: [...inNames.args, ...digits, ...digits],
  };
}

export function byName(direction: string): string {
  return `c.searchable_text ${direction}`;
}

function orderOf({ orderBy, orderDir }: ContactListOptions): string {
  const direction = orderDir === "desc" ? "DESC" : "ASC";
  const order = ORDERS.get(orderBy ?? "");
  return order ? order(direction) : byName(direction);
}

type Order = (direction: string) => string;

const blanksLast =
  (column: string, sorted = column): Order =>
  (direction) =>
    `coalesce(${column}, '') = '', ${sorted} ${direction}`;
const sortBy =
  (sql: string): Order =>
  (direction) =>
    `${sql} ${direction}`;

const ORDERS = new Map<string, Order>([
  ...fileKeys(CONTACT_FIELDS).map(
    (key) => [key, blanksLast(`c.${key}`, `folded(c.${key})`)] as const,
  ),
  ["first_name", byName],
  // As `listedPhone` chooses it.
  ["phone", blanksLast("coalesce(nullif(c.phone, ''), c.phone_secondary)")],
  ["company", blanksLast("o.searchable_text")],
  [
    "tags",
    sortBy(
      "(SELECT count(*) FROM contact_tags l WHERE l.contact_id = c.id AND l.deleted_at IS NULL)",
    ),
  ],
  ["deal_value_cents", sortBy(CONTACT_COLUMNS.deal_value_cents)],
  ["value", sortBy(CONTACT_COLUMNS.deal_value_cents)],
  ["created_at", sortBy("c.created_at")],
  ["last_contacted_at", blanksLast("c.last_contacted_at")],
  ["updated_at", sortBy("c.updated_at")],
]);
