/** Turns the cells of a contact file into the rows that the account service accepts. */

import { type CountryCode, countryByName } from "../countries.ts";
import { CONTACT_FIELDS } from "../fields/contacts.ts";
import { type Field, type FileKey, mapFields } from "../fields/table.ts";
import {
  hasLegalForm,
  isAllCaps,
  normalizeNameCase,
  splitFullName,
  splitLastNameFirst,
} from "../names.ts";
import { phoneKey, readPhone } from "../phone.ts";
import { foldText, foldWords, wordSet } from "../text.ts";
import { joinStreetLines, otherAddresses, withMainAddress } from "./address-columns.ts";
import { CUSTOMER_COMPANY, CUSTOMER_NAME, LAST_NAME_FIRST } from "./foreign-headers.ts";
import { MORE_EMAILS } from "./mailboxes.ts";
import { OPTED_OUT, optedOutChannels, saysUnsubscribed } from "./opted-out.ts";
import { MORE_PHONES } from "./phone-columns.ts";
import { BEFORE_HEADER } from "./targets.ts";

export const IMPORT_MAX_ROWS = 50_000;
/** How many tags a user can give to everybody in a file, besides the tag that names the import. */
export const MAX_EXTRA_TAGS = 10;
export const IMPORT_NAME_MAX_LENGTH = 50;

/** The contact's fields as the file has them, and what else the file says about the contact. */
export interface ImportContactRow extends Record<FileKey<typeof CONTACT_FIELDS>, string | null> {
  /** Empty if the row has neither a name nor an email address. The service then uses the phone number as the name. */
  first_name: string;
  company: string | null;
  tags: string[];
  custom_fields: Record<string, string>;
  address: ImportAddress | null;
  opted_out: string | null;
  /** The name of a contact status. */
  status: string | null;
}

interface ImportAddress {
  street: string | null;
  city: string | null;
  province: string | null;
  postal_code: string | null;
  country: string | null;
}

/** Trimmed texts by field key. The key of a custom field begins with `cf:`. */
export type ImportRecord = Map<string, string | null>;

const CUSTOM_PREFIX = "cf:";

const OTHER_PHONE = new Map([
  ["phone", "phone_secondary"],
  ["phone_secondary", "phone"],
]);

/** Fields that can hold the texts of several columns, with the separator. */
const SEPARATORS = new Map([
  ["notes", "\n"],
  ["tag", ";"],
  // In some countries people have two last names. In others, "van der" has a column of its own.
  ["last_name", " "],
]);

/** Other programs write these into empty cells. "Null" is also a last name. */
const STANDS_FOR_NOTHING = /^(?:#?[Nn]\/[Aa]|NULL|null|[-–—]+)$/;

/** Returns the trimmed text. It is empty for "N/A", except in custom fields, whose keys begin with "cf". */
export function readCell(cell: string, key: string | null = null): string {
  const text = cell.trim();
  if (key && /^cf[:.]/.test(key)) return text;
  if (STANDS_FOR_NOTHING.test(text)) return "";
  // Web shops write '02108, so that spreadsheets keep the zero.
  return key && /postal/.test(key) ? text.replace(/^'/, "") : text;
}

/**
 * Reads one row of the file. If two columns belong to the same field, the right one wins unless it is empty. A phone
 * number that loses its field this way moves to the other phone field if that is empty, otherwise to the further
 * numbers.
 */
export function mapImportRow(rowCells: string[], rowColumns: (string | null)[]): ImportRecord {
  const record: ImportRecord = new Map();
  let wholeName: WholeName | undefined;
  const read = rowCells.map((cell, position) => readCell(cell, rowColumns[position]));
  const { cells, columns } = joinStreetLines(read, withMainAddress(read, rowColumns));
  const others = otherAddresses(cells, columns);
  const addLine = (key: string, text: string) =>
    record.set(key, [record.get(key), text].filter(Boolean).join("\n"));
  // Several columns can each name a channel. None of them cancels what another one says.
  const addOptOuts = (text: string, header?: string) => {
    const known = record.get(OPTED_OUT)?.split("; ") ?? [];
    const all = new Set([...known, ...optedOutChannels(text, header)]);
    record.set(OPTED_OUT, [...all].join("; ") || null);
  };
  columns.forEach((column, position) => {
    const text = cells[position];
    if (!column || !text || others.columns.has(position)) return;
    const [key = "", header] = column.split(BEFORE_HEADER);
    if (header !== undefined) addOptOuts(text, header);
    // Newsletter services write this under "Status" or "State".
    if (/^(status|addr_province)$/.test(key) && saysUnsubscribed(text)) addOptOuts("email");
    if (key === "name" || key === LAST_NAME_FIRST) {
      wholeName = { key, text };
    } else if (key === MORE_PHONES || key === MORE_EMAILS) {
      addLine(key, text);
    } else if (key !== OPTED_OUT) {
      const [former, other] = [record.get(key), OTHER_PHONE.get(key)];
      const joint = SEPARATORS.get(key);
      if (former && other) addLine(record.has(other) ? MORE_PHONES : other, former);
      // Some files have the same text in two columns.
      record.set(key, former && joint && former !== text ? former + joint + text : text);
    }
  });
  for (const line of others.lines) addLine("notes", line);
  addNames(record, wholeName);
  return record;
}

interface WholeName {
  /** "name" or `LAST_NAME_FIRST`. */
  key: string;
  text: string;
}

/** Finds out who is the person and who the company, after all columns are read. */
function addNames(record: ImportRecord, written?: WholeName): void {
  const customer = record.get(CUSTOMER_NAME);
  const isNamed = written || record.get("first_name") || record.get("last_name");
  // "Kunde" is the person, unless the row also names the person who works there.
  const wholeName = customer && !isNamed ? { key: "name", text: customer } : written;
  if (customer && isNamed && hasLegalForm(customer)) record.set(CUSTOMER_COMPANY, customer);
  if (wholeName) addWholeName(record, wholeName);
  const company = record.get(CUSTOMER_COMPANY);
  if (company && !record.has("company") && (hasLegalForm(company) || !isNameIn(record, company)))
    record.set("company", company);
  // "LLC" in "Acme LLC" is no name in capitals.
  const isCompany = wholeName && hasLegalForm(wholeName.text) && !isAllCaps(wholeName.text);
  for (const key of ["first_name", "last_name"]) {
    const name = record.get(key) ?? "";
    record.set(key, (isCompany ? name : normalizeNameCase(name)) || null);
  }
}

/** True for "Verdi Anna" beside the columns "Anna" and "Verdi". */
function isNameIn(record: ImportRecord, text: string): boolean {
  const [first, last] = [foldWords(record.get("first_name")), foldWords(record.get("last_name"))];
  return [`${first} ${last}`, `${last} ${first}`].includes(foldWords(text));
}

/** Columns for the first and last name come first. The whole name adds only the part that they leave out. */
function addWholeName(record: ImportRecord, { key, text }: WholeName): void {
  const parts = (key === LAST_NAME_FIRST ? splitLastNameFirst : splitFullName)(text);
  const [first, last] = [record.get("first_name"), record.get("last_name")];
  // Some people write the whole name into the first column.
  const isInFirst = foldWords(first) === foldWords(text);
  if (!last && (!first || isInFirst)) {
    record.set("first_name", parts.first_name).set("last_name", parts.last_name);
  } else if (!first || !last) {
    // "Mary Ann" of "Mary Ann Smith" leaves "Smith".
    const known = wordSet(first || last || "");
    const others = text.split(/[\s,]+/).filter((word) => !known.delete(foldText(word)));
    const missing = first ? "last_name" : "first_name";
    record.set(missing, known.size === 0 ? others.join(" ") : parts[missing]);
  }
}

/** Returns null if the row has no name, no valid email address and no phone number. */
export function prepareImportRow(record: ImportRecord): ImportContactRow | null {
  const field = (key: string) => record.get(key) ?? null;
  const address = {
    street: field("addr_street"),
    city: field("city"),
    province: field("addr_province"),
    postal_code: field("addr_postal"),
    country: field("addr_country"),
  };
  const emails = [field("email"), field(MORE_EMAILS)].filter(Boolean).join("\n");
  const [written = null, ...others] = new Set(emailsIn(emails));
  const email = normalizeImportEmail(written);
  const { noted, ...phones } = phonesOf(record, countryByName(address.country));
  others.push(...noted);
  const lastName = field("last_name");
  const standIn = lastName ? "" : email?.slice(0, email.indexOf("@"));
  const firstName = field("first_name") ?? standIn ?? "";
  const isNobody = !firstName && !lastName && !phones.phone && !phones.phone_secondary;
  if (isNobody) return null;
  return {
    ...mapFields(CONTACT_FIELDS, field),
    ...phones,
    email: written,
    notes: [field("notes"), ...others].filter(Boolean).join("\n") || null,
    first_name: firstName,
    company: field("company"),
    tags: splitTagCell(field("tag") ?? ""),
    custom_fields: Object.fromEntries(
      [...record].flatMap(([key, text]) =>
        key.startsWith(CUSTOM_PREFIX) && text ? [[key.slice(CUSTOM_PREFIX.length), text]] : [],
      ),
    ),
    address:
      address.street || address.city || address.province || address.postal_code ? address : null,
    opted_out: field(OPTED_OUT),
    status: field("status"),
  };
}

/** Finds all addresses in a cell, which may also contain a name. Returns the cell itself if it contains none. */
export function emailsIn(cell: string | null): string[] {
  if (!cell) return [];
  if (normalizeImportEmail(cell)) return [cell];
  const found = cell.split(/[\s,;|/<>()[\]"]+|:::/).filter((part) => normalizeImportEmail(part));
  return found.length > 0 ? found : [cell];
}

/** Chooses the numbers for the two phone fields. `noted` has all others, and numbers that a spreadsheet has damaged. */
function phonesOf(record: ImportRecord, country: CountryCode | undefined) {
  const noted: string[] = [];
  const known = new Set<string>();
  const read = (written: string): string[] => {
    const text = restoreDigits(written);
    // The remaining digits would be the same for many people.
    if (!text) noted.push(written);
    const number = (text && country && readPhone(text, country)) || text;
    const key = phoneKey(number) || number;
    if (!number || !key || known.has(key)) return [];
    known.add(key);
    return [number];
  };
  const [first = [], second = [], more = []] = ["phone", "phone_secondary", MORE_PHONES].map(
    (key) => numbersIn(record.get(key) ?? "").flatMap(read),
  );
  const others = [...first.slice(1), ...second.slice(1), ...more];
  return {
    phone: first[0] ?? others.shift() ?? null,
    phone_secondary: second[0] ?? others.shift() ?? null,
    noted: [...noted, ...others],
  };
}

/**
 * Repairs long numbers that a spreadsheet has written as "4.165550123E+9". Returns null for "4.17E+09" from a narrow
 * column, because its digits are lost.
 */
function restoreDigits(number: string): string | null {
  const [, whole, fraction = "", power] = /^(\d)(?:[.,](\d{1,20}))?E\+(\d\d?)$/i.exec(number) ?? [];
  if (!whole) return number;
  return fraction.length === Number(power) ? whole + fraction : null;
}

const MAX_NUMBERS_LENGTH = 200;

/**
 * Splits a cell with several numbers. Keeps "020 7946 0123/4" and "0171/123 4567" whole, because their parts are too
 * short to be numbers.
 */
function numbersIn(cell: string): string[] {
  if (cell.length > MAX_NUMBERS_LENGTH) return [cell];
  const parts = cell.split(/\s*(?:[/;,|\n]|:::|\bor\b)\s*/i).filter(Boolean);
  return parts.every((part) => part.replace(/\D/g, "").length >= 7) ? parts : [cell];
}

const BLANKS = /[\p{Cc}\s\u00a0\u200b\ufeff]+/gu;
const ADDRESS_PART = `[^\\s@<>(),;:"]+`;
const EMAIL = new RegExp(`^${ADDRESS_PART}@${ADDRESS_PART}\\.\\p{L}{2,}$`, "u");

/** Returns the address in the form by which contacts are compared, or null if it isn't valid. */
export function normalizeImportEmail(text: string | null): string | null {
  if (!text) return null;
  const plain = decodePercents(text)
    .replace(BLANKS, " ")
    .trim()
    .replace(/^<(.*)>$/, "$1")
    .replace(/^mailto:/i, "")
    .trim()
    .toLowerCase();
  return plain.length <= 254 && EMAIL.test(plain) ? plain : null;
}

function decodePercents(text: string): string {
  if (!/%[0-9a-f]{2}/i.test(text)) return text;
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Exports put quotes around tag names that contain a separator. */
const TAG = /(?:^|[,;|]|:::)\s*(?:"((?:[^"]|"")*)"(?=\s*(?:$|[,;|]|:::))|((?:(?!:::)[^,;|])*))/g;

/** Ignores repeated tags that differ only in upper and lower case. */
export function splitTagCell(cell: string): string[] {
  const tags = new Map<string, string>();
  for (const [, quoted, plain = ""] of cell.matchAll(TAG)) {
    const tag = (quoted?.replaceAll('""', '"') ?? plain).trim();
    const known = tag.toLowerCase();
    // Some address books mark their own groups like this: "* myContacts".
    if (tag && !tag.startsWith("* ") && !tags.has(known)) tags.set(known, tag);
  }
  return [...tags.values()];
}

const DEFAULT_MAX_LENGTH = 2_000;
const MAX_LENGTHS = new Map([
  // A text that is no address is counted and left out, whatever its length.
  ["email", DEFAULT_MAX_LENGTH],
  // The city is also part of the address, which allows 200 characters.
  ["city", 200],
  ["addr_street", 500],
  ["addr_province", 200],
  ["addr_postal", 50],
  ["addr_country", 200],
]);

/** Returns how many characters a field can hold. */
export function maxImportLength(key: string): number {
  const own = new Map<string, Field>(Object.entries(CONTACT_FIELDS)).get(key);
  const longest = MAX_LENGTHS.get(key) ?? own?.maxLength;
  return longest ?? (key.startsWith(CUSTOM_PREFIX) ? 20_000 : DEFAULT_MAX_LENGTH);
}
