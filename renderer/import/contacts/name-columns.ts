/** Finds out which column names the person, and which one the company. */
import { isContactPerson, isCustomer } from "../../../domain/import/foreign-headers.ts";
import { saysYesOrNo } from "../../../domain/import/opted-out.ts";
import { guessImportTarget, plainHeader, SKIP_COLUMN } from "../../../domain/import/targets.ts";
import { hasLegalForm } from "../../../domain/names.ts";
import { foldText, foldWords } from "../../../domain/text.ts";

export const isName = (target: string) => ["Name", "First name", "Last name"].includes(target);

/** Expects lower case names. Returns -1 if there is no such column. */
export const findColumn = (headers: readonly string[], ...names: string[]): number =>
  headers.findIndex((header) => names.includes(header.trim().toLowerCase()));

/** Guesses skipped columns by the rest of their header, such as "Billing Name" or "Ship City". */
export function guessByRest(
  mapping: string[],
  headers: readonly string[],
  leftOut: RegExp,
  allowed: RegExp,
): void {
  for (const [column, header] of headers.entries()) {
    const target = leftOut.test(header) && guessImportTarget(header.replace(leftOut, ""));
    if (target && allowed.test(target) && mapping[column] === SKIP_COLUMN) mapping[column] = target;
  }
}

/** Corrects guesses for names that depend on the other columns. */
export function correctNames(
  mapping: string[],
  headers: readonly string[],
  rows: readonly string[][],
): void {
  if (!mapping.includes("Name") && !mapping.includes("First name"))
    guessByRest(
      mapping,
      headers,
      /^(billing|buyer|client|contact|customer|guest|member|patient)[ _-]+| de facturaci[oó]n$| de facturation$/i,
      /name$/i,
    );
  // Turkish lists have "Ad" beside "Soyad". Elsewhere, "Ad" is an advertisement.
  const ad = findColumn(headers, "ad");
  if (ad >= 0 && headers.some((header) => /^\s*soyad/i.test(header))) mapping[ad] = "First name";

  const customer = findCustomer(mapping, headers);
  const otherName = mapping.findIndex((target, i) => target === "Name" && i !== customer);
  if (customer >= 0 && otherName < 0 && !mapping.includes("First name"))
    guessByRest(mapping, headers, /^contact[ _-]+/i, /^(First|Last) name$/);
  const name = otherName < 0 ? customer : otherName;
  const [missing, ...others] = ["First name", "Last name"].filter(
    (part) => !mapping.includes(part),
  );
  if (name >= 0 && missing && others.length === 0) mapping[name] = missing;
  // "Name" is the person more often than "Client" is, so its cells have to show that it isn't.
  const isClear =
    isCustomer(foldText(headers[customer])) ||
    rows.some((row) => hasLegalForm(row[customer] ?? ""));
  if (mapping[customer] === "Name" && isClear)
    mapping[customer] = guessCustomer(mapping, customer, rows);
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
