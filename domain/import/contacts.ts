/**
 * From the cells of a contact file to the rows that the account service takes: column mapping, names, e-mail
 * addresses, tags, and which rows hold too little to become a contact.
 */

import { type CountryCode, countryNamed } from "../countries.ts";
import { CONTACT_FIELDS } from "../fields/contacts.ts";
import { eachOf, type Field, type FileKey } from "../fields/table.ts";
import { normalizeNameCase, splitFullName, splitLastNameFirst } from "../names.ts";
import { phoneKey, readPhone } from "../phone.ts";
import { LAST_NAME_FIRST } from "./foreign-headers.ts";
import { OPTED_OUT, optedOutOf } from "./opted-out.ts";
import { MORE_PHONES } from "./targets.ts";

export const IMPORT_MAX_ROWS = 50_000;
/** Those that everyone in a file gets, besides the one that names the import. */
export const MOST_EXTRA_TAGS = 10;
/** Of the name that a user gives to an import. */
export const IMPORT_NAME_MAX_LENGTH = 50;

/** A contact's own fields as they stand in the file, and what it says besides. */
export interface ImportContactRow extends Record<FileKey<typeof CONTACT_FIELDS>, string | null> {
  /** Empty when the row has neither a name nor an e-mail address; it is then named by its phone. */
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

/** Field key and trimmed text; custom fields stand under `cf:` and their key. */
export type ImportRecord = Map<string, string | null>;

const CUSTOM = "cf:";

const OTHER_PHONE = new Map([
  ["phone", "phone_secondary"],
  ["phone_secondary", "phone"],
]);

/** What may hold the texts of several columns, and what stands between them. */
const JOINED = new Map([
  ["notes", "\n"],
  ["tag", ";"],
  // In some countries people have two, in others "van der" stands in a column of its own.
  ["last_name", " "],
]);

/**
 * One row of the file. Where two columns go into one field, the right one wins, unless it is blank. A number that has to
 * give way takes the place for the other one if that is free, and else stands by itself.
 */
export function mapImportRow(cells: string[], columns: (string | null)[]): ImportRecord {
  const record: ImportRecord = new Map();
  const joinable = new Set<string>();
  const others = otherAddresses(cells, columns);
  const addLine = (key: string, text: string) =>
    record.set(key, [record.get(key), text].filter(Boolean).join("\n"));
  columns.forEach((key, position) => {
    const text = cells[position]?.trim();
    if (!key || !text || others.columns.has(position)) return;
    if (key === "name" || key === LAST_NAME_FIRST) {
      const split = key === "name" ? splitFullName : splitLastNameFirst;
      for (const [part, found] of Object.entries(split(text))) record.set(part, found);
    } else if (key.startsWith(OPTED_OUT)) {
      // Each of several columns counts, and none takes back what another says.
      const ways = [record.get(OPTED_OUT), ...optedOutOf(text, key)].filter(Boolean);
      record.set(OPTED_OUT, ways.join("; ") || null);
    } else if (key === MORE_PHONES) {
      addLine(key, text);
    } else {
      const [former, other] = [record.get(key), OTHER_PHONE.get(key)];
      // What the full name has told before gives way to the column of its own.
      const joint = joinable.has(key) && JOINED.get(key);
      joinable.add(key);
      if (former && other) addLine(record.has(other) ? MORE_PHONES : other, former);
      // Some files say the same in two columns.
      record.set(key, former && joint && former !== text ? former + joint + text : text);
    }
  });
  for (const line of others.lines) addLine("notes", line);
  for (const key of ["first_name", "last_name"]) {
    record.set(key, normalizeNameCase(record.get(key) ?? "") || null);
  }
  return record;
}

const ADDRESS = new Set(["addr_street", "city", "addr_province", "addr_postal", "addr_country"]);

/**
 * A file may have several addresses, such as those at home and at work, and one of them is taken. Returns the columns of the
 * others, and what these say, each in a line.
 */
function otherAddresses(
  cells: string[],
  columns: (string | null)[],
): { columns: Set<number>; lines: Set<string> } {
  const isStreet = (position: number) => columns[position] === "addr_street";
  const isFilled = (position: number) => Boolean(cells[position]?.trim());
  const addresses: number[][] = [];
  let known = new Set<string>();
  columns.forEach((key, position) => {
    if (!key || !ADDRESS.has(key)) return;
    if (addresses.length === 0 || known.has(key)) {
      addresses.push([]);
      known = new Set();
    }
    known.add(key);
    addresses.at(-1)?.push(position);
  });
  const isSeveral = addresses.flat().filter(isStreet).length > 1;
  const taken = addresses.findLast((one) => one.some((at) => isStreet(at) && isFilled(at)));
  if (!isSeveral || !taken) return { columns: new Set(), lines: new Set() };
  const others = addresses.filter((one) => one !== taken);
  const lineOf = (one: number[]) =>
    one
      .filter(isFilled)
      .map((at) => cells[at]?.trim())
      .join(", ");
  // Many files have the same country in each row.
  const places = others.filter((one) =>
    one.some((at) => isFilled(at) && columns[at] !== "addr_country"),
  );
  return {
    columns: new Set(others.flat()),
    lines: new Set(places.map(lineOf)).difference(new Set([lineOf(taken)])),
  };
}

/** The row to send, or null when it has no name, no valid e-mail address and no phone. */
export function prepareImportRow(record: ImportRecord): ImportContactRow | null {
  const field = (key: string) => record.get(key) ?? null;
  const address = {
    street: field("addr_street"),
    city: field("city"),
    province: field("addr_province"),
    postal_code: field("addr_postal"),
    country: field("addr_country"),
  };
  const [written = null, ...others] = emailsIn(field("email"));
  const email = normalizeImportEmail(written);
  const { noted, ...phones } = phonesOf(record, countryNamed(address.country));
  others.push(...noted);
  const lastName = field("last_name");
  const standIn = lastName ? "" : email?.slice(0, email.indexOf("@"));
  const firstName = field("first_name") ?? standIn ?? "";
  const isNobody = !firstName && !lastName && !phones.phone && !phones.phone_secondary;
  if (isNobody) return null;
  return {
    ...eachOf(CONTACT_FIELDS, field),
    ...phones,
    email: written,
    notes: [field("notes"), ...others].filter(Boolean).join("\n") || null,
    first_name: firstName,
    company: field("company"),
    tags: splitTagCell(field("tag") ?? ""),
    custom_fields: Object.fromEntries(
      [...record].flatMap(([key, text]) =>
        key.startsWith(CUSTOM) && text ? [[key.slice(CUSTOM.length), text]] : [],
      ),
    ),
    address:
      address.street || address.city || address.province || address.postal_code ? address : null,
    opted_out: field(OPTED_OUT),
    status: field("status"),
  };
}

/** A cell may hold several, or a name beside the address. As it stands when there is none in it. */
export function emailsIn(cell: string | null): string[] {
  if (!cell) return [];
  if (normalizeImportEmail(cell)) return [cell];
  const found = cell.split(/[\s,;|/<>()[\]"]+|:::/).filter((one) => normalizeImportEmail(one));
  return found.length > 0 ? found : [cell];
}

/** The numbers of a row: those for its two fields, and what has to be noted, since it has none or is no number any more. */
function phonesOf(record: ImportRecord, country: CountryCode | undefined) {
  const noted: string[] = [];
  const known = new Set<string>();
  const read = (written: string): string[] => {
    const text = unrounded(written);
    // Of what is left, many would have the same.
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

/** Spreadsheets write long numbers as "4.165550123E+9", and as "4.17E+09" in a narrow column: then they are lost. */
function unrounded(number: string): string | null {
  const [, whole, fraction = "", power] = /^(\d)(?:[.,](\d{1,20}))?E\+(\d\d?)$/i.exec(number) ?? [];
  if (!whole) return number;
  return fraction.length === Number(power) ? whole + fraction : null;
}

const LONGEST_NUMBERS = 200;

/** A cell may hold several; what stands behind "020 7946 0123/4" and "0171/123 4567" is none by itself. */
function numbersIn(cell: string): string[] {
  if (cell.length > LONGEST_NUMBERS) return [cell];
  const parts = cell.split(/\s*(?:[/;,|\n]|:::|\bor\b)\s*/i).filter(Boolean);
  return parts.every((part) => part.replace(/\D/g, "").length >= 7) ? parts : [cell];
}

const BLANKS = /[\p{Cc}\s\u00a0\u200b\ufeff]+/gu;
const NAME_OF_ADDRESS = `[^\\s@<>(),;:"]+`;
const EMAIL = new RegExp(`^${NAME_OF_ADDRESS}@${NAME_OF_ADDRESS}\\.\\p{L}{2,}$`, "u");

/** The address in the one form by which contacts are matched, or null when it isn't valid. */
export function normalizeImportEmail(text: string | null): string | null {
  if (!text) return null;
  const plain = unescaped(text)
    .replace(BLANKS, " ")
    .trim()
    .replace(/^<(.*)>$/, "$1")
    .replace(/^mailto:/i, "")
    .trim()
    .toLowerCase();
  return plain.length <= 254 && EMAIL.test(plain) ? plain : null;
}

function unescaped(text: string): string {
  if (!/%[0-9a-f]{2}/i.test(text)) return text;
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Exports put quotes around the name of a tag that holds what else would part it. */
const TAG = /(?:^|[,;|]|:::)\s*(?:"((?:[^"]|"")*)"(?=\s*(?:$|[,;|]|:::))|((?:(?!:::)[^,;|])*))/g;

/** The tags of a cell in their first written form, each once whatever its letter case. */
export function splitTagCell(cell: string): string[] {
  const tags = new Map<string, string>();
  for (const [, quoted, plain = ""] of cell.matchAll(TAG)) {
    const tag = (quoted?.replaceAll('""', '"') ?? plain).trim();
    const known = tag.toLowerCase();
    // Address books mark their own groups, such as "* myContacts".
    if (tag && !tag.startsWith("* ") && !tags.has(known)) tags.set(known, tag);
  }
  return [...tags.values()];
}

const LONGEST_FIELD = 2_000;
const LONGEST_FIELDS = new Map([
  // What is no address is counted and left out, however long.
  ["email", LONGEST_FIELD],
  // Stands in the address, too.
  ["city", 200],
  ["addr_street", 500],
  ["addr_province", 200],
  ["addr_postal", 50],
  ["addr_country", 200],
]);

/** How many characters a field takes. */
export function longestImportField(key: string): number {
  const own = new Map<string, Field>(Object.entries(CONTACT_FIELDS)).get(key);
  const longest = LONGEST_FIELDS.get(key) ?? own?.longest;
  return longest ?? (key.startsWith(CUSTOM) ? 20_000 : LONGEST_FIELD);
}
