/** Proposes a field for each column of a contact file, by its header, its cells and the other columns. */
import { isHouseNumber } from "../../../domain/import/address-columns.ts";
import { readCell } from "../../../domain/import/contacts.ts";
import { isFurtherEmail } from "../../../domain/import/mailboxes.ts";
import { saysUnsubscribed, saysYesOrNo } from "../../../domain/import/opted-out.ts";
import { isMobile } from "../../../domain/import/phone-columns.ts";
import {
  type CustomImportTarget,
  guessClearTarget,
  SKIP_COLUMN,
} from "../../../domain/import/targets.ts";
import { isSalutation } from "../../../domain/names.ts";
import { foldText } from "../../../domain/text.ts";
import { guessSkipped } from "./mapping.ts";
import { correctNames, findColumn, guessByRest, isName } from "./name-columns.ts";

export function guessMapping(
  headers: readonly string[],
  custom: CustomImportTarget[],
  sample: readonly string[][] = [],
): string[] {
  const rows = sample.map((row) => row.map((cell) => readCell(cell)));
  const samples = headers.map((_, i) => rows.map((row) => row[i] ?? "").filter(Boolean));
  const guessed = headers.map((header, i) => guessColumn(header, samples[i] ?? [], custom));
  const corrected = correctInContext(guessed, headers, rows);
  const found = guessByContent(guessSkipped(corrected, headers, custom), samples);
  return found.map((target, i) => {
    const isEmails = samples[i]?.length && samples[i].every(isEmail);
    return target === SKIP_COLUMN && isEmails && isFurtherEmail(headers[i] ?? "")
      ? "Email"
      : target;
  });
}

/** Guesses the field by the header, unless the cells show that the header means something else. */
function guessColumn(
  header: string,
  cells: readonly string[],
  custom: CustomImportTarget[],
): string {
  const target = guessClearTarget(header, custom);
  if (cells.length === 0) return target;
  // A column called "Mail" may also say who wants the catalogue by mail, so look for an address.
  if (target === "Email" && !cells.some(isEmail)) return SKIP_COLUMN;
  // A column called "SMS" or "Contact" has phone numbers in some programs, and other things elsewhere.
  if (VAGUE_PHONE.test(header) && !target.startsWith("cf:")) {
    if (cells.some(isDialable)) return target === "Phone 2" ? target : "Phone";
    if (target !== "Name") return SKIP_COLUMN;
  }
  // In lists of orders, "Name" is the number of the order. "Customer" may say "Yes", and "Contact" have an address.
  const isNoName = (cell: string) => /^#?\d+$/.test(cell) || saysYesOrNo(cell) || isEmail(cell);
  if (target === "Name" && cells.every(isNoName)) return SKIP_COLUMN;
  // "Title" may mean "Mrs.".
  if (target === "Position" && cells.some(isSalutation)) return SKIP_COLUMN;
  // In lists of newsletter services, "Status", "State", "Global Status" or "Statut global" says who has unsubscribed.
  const mayBeStatus =
    target === "Status" ||
    target === "Province" ||
    (target === SKIP_COLUMN && /status\s*$|^\s*statut\s/i.test(header));
  return mayBeStatus && cells.some(isSubscription) ? "Opted out" : target;
}

/** Finds addresses and numbers in skipped columns. If there are several, but no name, it isn't clear whose they are. */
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

const VAGUE_PHONE = new RegExp(
  "^\\s*(sms|(home|work|office)( number| no\\.?)?|particular|abitazione|ufficio|[ck]onta[ck]t" +
    "|((main|primary|home|work|office|mobile|cell) )?(phone|cell|mobile|tel) ?#s?)\\s*$",
  "i",
);

/** Corrects guesses that depend on the other columns. */
function correctInContext(
  mapping: string[],
  headers: readonly string[],
  rows: readonly string[][],
): string[] {
  correctNames(mapping, headers, rows);
  if (!mapping.includes("City")) {
    guessByRest(
      mapping,
      headers,
      /^(ship|shipping|delivery)[ _-]+/i,
      /^(Address|City|Province|Postal code|Country)$/,
    );
    // In Australia, the suburb is what others call the city.
    const suburb = findColumn(headers, "suburb");
    if (suburb >= 0 && !mapping.includes("City")) mapping[suburb] = "City";
  }

  // If another column holds the job title, "Title" means "Mr." or "Dr.".
  const title = findColumn(headers, "title", "titel");
  const hasTwo = mapping.indexOf("Position") !== mapping.lastIndexOf("Position");
  if (hasTwo && title >= 0) mapping[title] = SKIP_COLUMN;

  // In lists of a bookkeeping program, "Billing Code" is the postal code.
  const billingCode = findColumn(headers, "billing code");
  const hasBillingCity = findColumn(headers, "billing city") >= 0;
  if (billingCode >= 0 && hasBillingCity && !mapping.includes("Postal code"))
    mapping[billingCode] = "Postal code";

  // In Spanish and Portuguese, "Estado" is also the state of an address.
  const state = findColumn(headers, "estado");
  if (mapping.includes("City") && !mapping.includes("Province") && mapping[state] === "Status")
    mapping[state] = "Province";

  // "Número" beside the street is the number of the house.
  for (const [column, header] of headers.entries()) {
    const isBeside = mapping[column - 1] === "Address" && mapping[column] === SKIP_COLUMN;
    if (isBeside && isHouseNumber(header)) mapping[column] = "Address";
  }

  // The mobile number becomes "Phone", because texts are sent to that number.
  const phones = headers.flatMap((_, i) => (mapping[i] === "Phone" ? [i] : []));
  const first = phones.find((column) => isMobile(foldText(headers[column]))) ?? phones[0];
  for (const column of phones) if (column !== first) mapping[column] = "Phone 2";
  return mapping;
}

const isSubscription = (cell: string) =>
  /^(non-?|not |never )?subscribed$/i.test(cell) || saysUnsubscribed(cell);

/** Also accepts a cell with several addresses. */
const isEmail = (cell: string) => /[^\s@]@[^\s@]+\.\p{L}/u.test(cell);

const isDialable = (cell: string) => /^\d{8,15}$/.test(cell.replace(/[+ ()/.-]/g, ""));

/** Requires a start that ids don't have, such as "+" or "0". The text 02-01-2027 is a date. */
const isPhone = (cell: string) =>
  /^(?:\+|00|0\d|\()/.test(cell) && isDialable(cell) && !/^\d\d([-/.])\d\d\1\d{4}$/.test(cell);
