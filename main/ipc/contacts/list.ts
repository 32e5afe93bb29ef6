/** The lists of contacts: what a row holds, which contacts match, and in which order they stand. */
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
import { dialledAtHome, searchedDigits } from "../../../domain/phone.ts";
import { CONTACT_ROWS } from "../../../domain/rows/contacts.ts";
import { only, type Rows } from "../../../domain/rows/sql.ts";
import { foldText } from "../../../domain/text.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";
import { bestMatches, searchWords } from "../records/pick.ts";
import { readList } from "../records/read.ts";

/** A condition with its values. */
export interface Condition {
  sql: string;
  args: SqlValue[];
}

const MOST_WORDS = 100;
/** By the company's index: to go through all in the order of the list takes longer than to sort these few. */
const OF_COMPANY = `c.rowid IN (SELECT p.rowid FROM contacts p INDEXED BY contacts_company
  WHERE p.company_id = ? AND p.deleted_at IS NULL)`;

const { fields: ROW } = CONTACT_ROWS;

/** Where no order asks for it, SQLite leaves it out by itself. */
const COMPANY = "LEFT JOIN companies o ON o.id = c.company_id AND o.deleted_at IS NULL";

const PICKED: Record<keyof PickedContact, string> = only(ROW, [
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

/** All that a search looks at, in the order of names: the contacts themselves aren't read for it. */
const SEARCHED = "contacts_search";

async function contactRows<Row>(
  fields: Record<string, string>,
  conditions: Condition[],
  orderBy: string,
  { limit = MAX_LISTED, offset = 0, index = "" } = {},
): Promise<JsonText<Row[]>> {
  const found = conditions.map(({ sql }) => ` AND (${sql})`).join("");
  return readList(
    { ...CONTACT_ROWS, fields },
    {
      sql: `SELECT c.rowid AS place FROM contacts c ${index && `INDEXED BY ${index}`} ${COMPANY}
        WHERE c.user_id = ? AND c.deleted_at IS NULL${found} ORDER BY ${orderBy}`,
      args: [await cloudDb.getUserId(), ...conditions.flatMap(({ args }) => args)],
      limit,
      offset,
    },
  );
}

export function listContacts(options: ContactListOptions = {}): Promise<JsonText<Contact[]>> {
  const { offset, query = "" } = options;
  const words = [...new Set(searchWords(query))];
  // Nobody's details hold so many words, and a statement takes only so many conditions.
  const limit = words.length > MOST_WORDS ? 0 : options.limit;
  const searched = words.slice(0, MOST_WORDS).map(matchesWord);
  const page = { limit, offset, index: words.length > 0 ? SEARCHED : undefined };
  return contactRows(ROW, [...searched, ...conditionsOf(options)], orderOf(options), page);
}

/** The few that somebody means who types a name or a number. */
export function findContacts(text: string): Promise<JsonText<FoundContact[]>> {
  const page = { limit: text.trim() ? 20 : 0, index: SEARCHED };
  return contactRows(FOUND, [matchesPhrase(text.trim())], byName(""), page);
}

export function contactsWhere(condition: Condition, limit: number): Promise<JsonText<Contact[]>> {
  return contactRows(ROW, [condition], "c.rowid", { limit });
}

export function pickerList(): Promise<JsonText<PickedContact[]>> {
  return contactRows(PICKED, [], byName(""));
}

const FOUND: Record<keyof FoundContact, string> = only(ROW, [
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

const OFFERED: Record<keyof OfferedContact, string> = { ...FOUND, company_name: ROW.company_name };

export function pickContacts(text = "", reachedBy?: Channel): Promise<JsonText<OfferedContact[]>> {
  const rows: Rows<OfferedContact> = { ...CONTACT_ROWS, fields: OFFERED };
  return bestMatches(rows, {
    text,
    index: SEARCHED,
    word: matchesPhrase,
    only: reachedBy && reachedOn("c", reachedBy),
  });
}

/** Whoever has an address, or a number. */
export const reachedOn = (row: string, channel: Channel): string =>
  channel === "email"
    ? `${row}.email <> ''`
    : `(${row}.phone <> '' OR ${row}.phone_secondary <> '')`;

function conditionsOf({ tagId, tagName, companyId }: ContactListOptions): Condition[] {
  const conditions: Condition[] = [];
  const tag = tagId || tagName;
  if (tag) {
    // By their places, which the index of the list holds, too.
    conditions.push({
      sql: `c.rowid IN (SELECT p.rowid FROM tags t CROSS JOIN contact_tags l ON l.tag_id = t.id
        CROSS JOIN contacts p ON p.id = l.contact_id
        WHERE t.${tagId ? "id" : "name"} = ? AND t.deleted_at IS NULL AND l.deleted_at IS NULL)`,
      args: [tag],
    });
  }
  if (companyId) conditions.push({ sql: OF_COMPANY, args: [companyId] });
  return conditions;
}

/**
 * The word stands in the names, the e-mail, the position, the city, an address, a phone number or the company's name.
 * Companies are few: looked through first and by their index, they cost a search next to nothing.
 */
function matchesWord(word: string): Condition {
  const quick = matchesPhrase(word);
  const text = foldText(word);
  return {
    sql: `${quick.sql} OR instr(c.searchable_details, ?) > 0 OR c.rowid IN (
      SELECT p.rowid FROM companies o INDEXED BY companies_name
      CROSS JOIN contacts p ON p.company_id = o.id AND p.deleted_at IS NULL
      WHERE instr(o.searchable_text, ?) > 0 AND o.deleted_at IS NULL)`,
    args: [...quick.args, text, text],
  };
}

/** The phrase stands in the names and e-mail, or its digits in a phone number. */
function matchesPhrase(phrase: string): Condition {
  const named = { sql: "instr(c.searchable_text, ?) > 0", args: [foldText(phrase)] };
  const whole = searchedDigits(phrase);
  if (whole.length < 3 || /[a-z]/i.test(phrase)) return named;
  const parts = phrase.split(/\s+/).map((part) => part.replace(/\D/g, ""));
  const areLong = parts.every((part) => part.length >= 3);
  const ways = [[whole], ...(areLong && parts.length > 1 ? [parts] : [])];
  const inNumber = (column: string) =>
    [
      ...ways.map((digits) => digits.map(() => `instr(c.${column}, ?) > 0`).join(" AND ")),
      `instr(c.${column}, ?) BETWEEN 2 AND 4`,
    ].join(" OR ");
  const digits = [...ways.flat(), dialledAtHome(phrase)];
  return {
    sql: [named.sql, ...["phone_digits", "phone_secondary_digits"].map(inNumber)].join(" OR "),
    args: [...named.args, ...digits, ...digits],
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
const plain =
  (sql: string): Order =>
  (direction) =>
    `${sql} ${direction}`;

const ORDERS = new Map<string, Order>([
  ...fileKeys(CONTACT_FIELDS).map(
    (key) => [key, blanksLast(`c.${key}`, `folded(c.${key})`)] as const,
  ),
  ["first_name", byName],
  ["company", blanksLast("o.searchable_text")],
  [
    "tags",
    plain(
      "(SELECT count(*) FROM contact_tags l WHERE l.contact_id = c.id AND l.deleted_at IS NULL)",
    ),
  ],
  ["deal_value_cents", plain(ROW.deal_value_cents)],
  ["value", plain(ROW.deal_value_cents)],
  ["created_at", plain("c.created_at")],
  ["last_contacted_at", blanksLast("c.last_contacted_at")],
  ["updated_at", plain("c.updated_at")],
]);
