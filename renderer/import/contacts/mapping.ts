/** A mapping is a list of targets, in the order of the file's headers. */
import { isHouseNumber } from "../../../domain/import/address-columns.ts";
import { readCell } from "../../../domain/import/contacts.ts";
import { isContactPerson, isCustomer } from "../../../domain/import/foreign-headers.ts";
import { saysUnsubscribed, saysYesOrNo } from "../../../domain/import/opted-out.ts";
import { isMobile } from "../../../domain/import/phone-columns.ts";
import {
  type CustomImportTarget,
  guessClearTarget,
  guessImportTarget,
  type ImportMapping,
  plainHeader,
  SKIP_COLUMN,
} from "../../../domain/import/targets.ts";
import { listNames } from "../../../domain/list-names.ts";
import { hasLegalForm } from "../../../domain/names.ts";
import { foldText, foldWords } from "../../../domain/text.ts";

export function guessMapping(
  headers: readonly string[],
  custom: CustomImportTarget[],
  sample: readonly string[][] = [],
): string[] {
  const rows = sample.map((row) => row.map((cell) => readCell(cell)));
  const samples = headers.map((_, i) => rows.map((row) => row[i] ?? "").filter(Boolean));
  const guessed = headers.map((header, i) => {
    const target = guessClearTarget(header, custom);
    const cells = samples[i] ?? [];
    // A column called "Mail" may also say who wants the catalogue by mail, so look for an address.
    const isOtherMail = target === "Email" && cells.length > 0 && !cells.some(isEmail);
    if (isOtherMail) return SKIP_COLUMN;
    // A column called "SMS" or "Contact" has phone numbers in some programs, and other things elsewhere.
    if (VAGUE_PHONE.test(header) && cells.length > 0 && !target.startsWith("cf:")) {
      if (cells.some(isDialable)) return target === "Phone 2" ? target : "Phone";
      if (target !== "Name") return SKIP_COLUMN;
    }
    // In lists of orders, "Name" is the number of the order. "Customer" may say "Yes", and "Contact" have an address.
    const isNoName = (cell: string) => /^#?\d+$/.test(cell) || saysYesOrNo(cell) || isEmail(cell);
    if (target === "Name" && cells.length > 0 && cells.every(isNoName)) return SKIP_COLUMN;
    // In lists of newsletter services, "Status" or "State" says who has unsubscribed.
    const mayBeStatus = target === "Status" || target === "Province";
    return mayBeStatus && cells.some(isSubscription) ? "Opted out" : target;
  });
  const corrected = correctInContext(guessed, headers, rows);
  return guessByContent(guessSkipped(corrected, headers, custom), samples);
}

/** Finds addresses and numbers in skipped columns. Without a known name, nobody can say whose they are if there are several. */
function guessByContent(mapping: string[], samples: string[][]): string[] {
  const hasName = mapping.some(isName);
  let isClear = true;
  for (const [target, fits] of Object.entries({ Email: isEmail, Phone: isPhone })) {
    const [column = -1, ...others] = samples.flatMap((cells, i) =>
      mapping[i] === SKIP_COLUMN && cells.length > 0 && cells.every(fits) ? [i] : [],
    );
    isClear &&= hasName || others.length === 0;
    if (column >= 0 && isClear && !mapping.includes(target)) mapping[column] = target;
  }
  return mapping;
}

const isName = (target: string) => ["Name", "First name", "Last name"].includes(target);

const VAGUE_PHONE =
  /^\s*(sms|((home|work|office)( (number|no\.?))?)|particular|abitazione|ufficio|[ck]onta[ck]t)\s*$/i;

/** Corrects guesses that depend on the other columns. */
function correctInContext(
  mapping: string[],
  headers: readonly string[],
  rows: readonly string[][],
): string[] {
  const change = (column: number, target: string) => mapping.splice(column, 1, target);
  const findColumn = (...names: string[]) =>
    headers.findIndex((header) => names.includes(header.trim().toLowerCase()));
  /** Guesses skipped columns by the rest of their header, such as "Billing Name" or "Ship City". */
  const guessBehind = (prefix: RegExp, allowed: RegExp) => {
    for (const [column, header] of headers.entries()) {
      const target = prefix.test(header) && guessImportTarget(header.replace(prefix, ""));
      if (target && allowed.test(target) && mapping[column] === SKIP_COLUMN) change(column, target);
    }
  };
  if (!mapping.includes("Name") && !mapping.includes("First name"))
    guessBehind(
      /^(billing|buyer|client|contact|customer|guest|member|patient)[ _-]+| de facturaci[oó]n$| de facturation$/i,
      /name$/i,
    );
  if (!mapping.includes("City")) {
    guessBehind(
      /^(ship|shipping|delivery)[ _-]+/i,
      /^(Address|City|Province|Postal code|Country)$/,
    );
    // In Australia, the suburb is what others call the city.
    const suburb = findColumn("suburb");
    if (suburb >= 0 && !mapping.includes("City")) change(suburb, "City");
  }
  // Turkish lists have "Ad" beside "Soyad". Elsewhere, "Ad" is an advertisement.
  const ad = findColumn("ad");
  if (ad >= 0 && headers.some((header) => /^\s*soyad/i.test(header))) change(ad, "First name");

  const customer = findCustomer(mapping, headers);
  const otherName = mapping.findIndex((target, i) => target === "Name" && i !== customer);
  if (customer >= 0 && otherName < 0 && !mapping.includes("First name"))
    guessBehind(/^contact[ _-]+/i, /^(First|Last) name$/);
  const name = otherName < 0 ? customer : otherName;
  const [missing, ...others] = ["First name", "Last name"].filter(
    (part) => !mapping.includes(part),
  );
  if (name >= 0 && missing && others.length === 0) change(name, missing);
  // "Name" is the person more often than "Client" is, so its cells have to show that it isn't.
  const isClear =
    isCustomer(foldText(headers[customer])) ||
    rows.some((row) => hasLegalForm(row[customer] ?? ""));
  if (mapping[customer] === "Name" && isClear)
    change(customer, guessCustomer(mapping, customer, rows));

  // If another column holds the job title, "Title" means "Mr." or "Dr.".
  const title = findColumn("title", "titel");
  const hasTwo = mapping.indexOf("Position") !== mapping.lastIndexOf("Position");
  if (hasTwo && title >= 0) change(title, SKIP_COLUMN);

  // In Spanish and Portuguese, "Estado" is also the state of an address.
  const state = findColumn("estado");
  if (mapping.includes("City") && !mapping.includes("Province") && mapping[state] === "Status")
    change(state, "Province");

  // "Número" beside the street is the number of the house.
  for (const [column, header] of headers.entries()) {
    const isBeside = mapping[column - 1] === "Address" && mapping[column] === SKIP_COLUMN;
    if (isBeside && isHouseNumber(header)) change(column, "Address");
  }

  // The mobile number becomes "Phone", because texts are sent to that number.
  const phones = headers.flatMap((_, i) => (mapping[i] === "Phone" ? [i] : []));
  const first = phones.find((column) => isMobile(foldText(headers[column]))) ?? phones[0];
  for (const column of phones) if (column !== first) change(column, "Phone 2");
  return mapping;
}

/** Finds the column "Client", or "Name" beside "Contact name". Returns -1 if there is none. */
function findCustomer(mapping: string[], headers: readonly string[]): number {
  const plain = headers.map((header) => foldText(plainHeader(header)));
  const names = plain.flatMap((header, i) => (mapping[i] === "Name" ? [{ header, i }] : []));
  const isAtCompany =
    !mapping.includes("First name") &&
    !mapping.includes("Last name") &&
    names.some(({ header }) => isContactPerson(header));
  const customer =
    names.find(({ header }) => isCustomer(header)) ??
    names.find(({ header }) => isAtCompany && !isContactPerson(header));
  return customer?.i ?? -1;
}

/**
 * A column such as "Client" names the person if no other column does. Otherwise it is the company for which the people
 * work, unless it repeats one of them. If neither is clear, its names stay for rows that have no other.
 */
function guessCustomer(mapping: string[], customer: number, rows: readonly string[][]): string {
  const people = mapping.flatMap((target, i) => (isName(target) && i !== customer ? [i] : []));
  const cells = rows.map((row) => row[customer] ?? "");
  if (people.length === 0 || !cells.some(Boolean)) return "Name";
  if (!cells.some(isInWords)) return SKIP_COLUMN;
  const isCompany = rows.every((row, i) => {
    const person = new Set(people.flatMap((column) => wordsIn(row[column])));
    const words = wordsIn(cells[i]);
    const isOther = isInWords(cells[i] ?? "") && !words.every((word) => person.has(word));
    return person.size > 0 && (words.length === 0 || isOther);
  });
  return isCompany && !mapping.includes("Company") ? "Company" : "Name";
}

const wordsIn = (cell: string | undefined) => foldWords(cell).split(" ").filter(Boolean);

/** False for codes such as "C-1001", and for "Yes". */
const isInWords = (cell: string) =>
  /\p{L}{2}/u.test(cell) && !/^\S*\d\S*$/.test(cell) && !saysYesOrNo(cell);

const isSubscription = (cell: string) =>
  /^(non-?|not |never )?subscribed$/i.test(cell) || saysUnsubscribed(cell);

/** Also accepts a cell with several addresses. */
const isEmail = (cell: string) => /[^\s@]@[^\s@]+\.\p{L}/u.test(cell);

const isDialable = (cell: string) => /^\d{8,15}$/.test(cell.replace(/[+ ()/.-]/g, ""));

/** Requires a start that ids don't have, such as "+" or "0". The text 02-01-2027 is a date. */
const isPhone = (cell: string) =>
  /^(?:\+|00|0\d|\()/.test(cell) && isDialable(cell) && !/^\d\d([-/.])\d\d\1\d{4}$/.test(cell);

/** Maps skipped columns to custom fields, which may load only after the first guess. */
export const guessSkipped = (
  mapping: readonly string[],
  headers: readonly string[],
  custom: CustomImportTarget[],
): string[] =>
  mapping.map((target, i) => {
    const guess = target === SKIP_COLUMN ? guessImportTarget(headers[i] ?? "", custom) : target;
    return custom.some(({ value }) => value === guess) ? guess : target;
  });

export const toImportMapping = (mapping: readonly string[]): ImportMapping =>
  Object.fromEntries(
    mapping.flatMap((target, i) => (target === SKIP_COLUMN ? [] : [[String(i), target]])),
  );

export interface MappingState {
  hasName: boolean;
  hasEmailOrPhone: boolean;
  mappedCount: number;
  skippedCount: number;
}

export function mappingState(mapping: readonly string[]): MappingState {
  const has = (...targets: string[]) => targets.some((target) => mapping.includes(target));
  const skippedCount = mapping.filter((target) => target === SKIP_COLUMN).length;
  return {
    hasName: has("Name", "First name"),
    hasEmailOrPhone: has("Email", "Phone"),
    mappedCount: mapping.length - skippedCount,
    skippedCount,
  };
}

const MAX_NAMED = 10;

/** Returns a sentence that names the first skipped columns with content, or an empty text. */
export function skippedColumnsText(
  mapping: readonly string[],
  headers: readonly string[],
  emptyColumns: readonly number[],
): string {
  const names = headers.filter(
    (header, i) => header && mapping[i] === SKIP_COLUMN && !emptyColumns.includes(i),
  );
  if (names.length === 0) return "";
  const quoted = names.map((name) => `"${name}"`);
  return `Not imported: ${listNames(quoted, MAX_NAMED)}. To keep ${names.length === 1 ? "it" : "them"}, first add fields under Settings → Fields & pipeline → Custom fields, and then open the file again.`;
}

/** Tells the user which column is still missing. Returns undefined if none is. */
export function missingColumn({ hasName, hasEmailOrPhone }: MappingState): string | undefined {
  if (!hasName) return "Map at least one column to Name or First name";
  return hasEmailOrPhone ? undefined : "Map at least one column to Email or Phone";
}
