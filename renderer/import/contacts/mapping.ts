/** The columns of a contact file and what each goes into: a list of targets beside the list of headers. */
import {
  type CustomImportTarget,
  guessImportTarget,
  type ImportMapping,
  SKIP_COLUMN,
} from "../../../domain/import/targets.ts";
import { foldText } from "../../../domain/text.ts";

/** By the headers, and by what the first rows hold. */
export function guessMapping(
  headers: readonly string[],
  custom: CustomImportTarget[],
  rows: readonly string[][] = [],
): string[] {
  const samples = headers.map((_, i) => rows.map((row) => row[i]?.trim() ?? "").filter(Boolean));
  const mapping = headers.map((header, i) => {
    const target = guessImportTarget(header, custom);
    const cells = samples[i] ?? [];
    // "Mail" may be headed what holds addresses, or who wants the catalogue.
    const isOther = target === "Email" && cells.length > 0 && !cells.some(isEmail);
    return isOther ? SKIP_COLUMN : target;
  });
  for (const [target, fits] of Object.entries({ Email: isEmail, Phone: isPhone })) {
    const found = samples.findIndex(
      (cells, i) => mapping[i] === SKIP_COLUMN && cells.length > 0 && cells.every(fits),
    );
    if (found >= 0 && !mapping.includes(target)) mapping[found] = target;
  }
  return inContext(mapping, headers);
}

/** What a column means can depend on those beside it. */
function inContext(mapping: string[], headers: readonly string[]): string[] {
  const change = (at: number, target: string) => mapping.splice(at, 1, target);
  const name = mapping.indexOf("Name");
  const [missing, ...others] = ["First name", "Last name"].filter(
    (part) => !mapping.includes(part),
  );
  if (name >= 0 && missing && others.length === 0) change(name, missing);

  // Beside a job's title, "Title" is "Mr." or "Dr.".
  const title = headers.findIndex((header) => /^\s*title\s*$/i.test(header));
  const hasTwo = mapping.indexOf("Position") !== mapping.lastIndexOf("Position");
  if (hasTwo && title >= 0) change(title, SKIP_COLUMN);

  // Of several numbers, the mobile comes first: texts go there.
  const phones = headers.flatMap((_, at) => (mapping[at] === "Phone" ? [at] : []));
  const first = phones.find((at) => MOBILE.test(foldText(headers[at]))) ?? phones[0];
  if (!mapping.includes("Phone 2")) {
    for (const at of phones) if (at !== first) change(at, "Phone 2");
  }
  return mapping;
}

const MOBILE = /mob|cel|handy|movil|portable|gsm|komorka/;

/** Or several of them. */
const isEmail = (cell: string) => /[^\s@]@[^\s@]+\.\p{L}/u.test(cell);

/** With a mark that ids and dates don't have. */
const isPhone = (cell: string) =>
  /^(?:\+|00|0\d|\()[\d ()/.-]+$/.test(cell) && /^\d{8,15}$/.test(cell.replace(/\D/g, ""));

/** Custom fields may be known only after the first guess; they can still take the columns that nothing took. */
export const guessSkipped = (
  mapping: readonly string[],
  headers: readonly string[],
  custom: CustomImportTarget[],
): string[] =>
  mapping.map((target, i) => {
    const own = target === SKIP_COLUMN ? guessImportTarget(headers[i] ?? "", custom) : target;
    return custom.some(({ value }) => value === own) ? own : target;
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

/** Why these columns aren't enough to go on with, or nothing. */
export function missingColumn({ hasName, hasEmailOrPhone }: MappingState): string | undefined {
  if (!hasName) return "Map at least one column to Name or First name";
  return hasEmailOrPhone ? undefined : "Map at least one column to Email or Phone";
}
