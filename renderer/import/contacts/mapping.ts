/** The columns of a contact file and what each goes into: a list of targets beside the list of headers. */
import {
  type CustomImportTarget,
  guessImportTarget,
  type ImportMapping,
  SKIP_COLUMN,
} from "../../../domain/import/targets.ts";

/** By the headers, and by what the first rows hold. */
export function guessMapping(
  headers: readonly string[],
  custom: CustomImportTarget[],
  rows: readonly string[][] = [],
): string[] {
  const mapping = headers.map((header, i) => {
    const target = guessImportTarget(header, custom);
    const cells = rows.map((row) => row[i]?.trim() ?? "").filter(Boolean);
    // "Mail" may be headed what holds addresses, or who wants the catalogue.
    const isOther = target === "Email" && cells.length > 0 && !cells.some(isEmail);
    return isOther ? SKIP_COLUMN : target;
  });
  const free = (target: string) => !mapping.includes(target);
  const change = (from: string, to: string) => mapping.splice(mapping.indexOf(from), 1, to);

  for (const [target, fits] of [
    ["Email", isEmail],
    ["Phone", isPhone],
  ] as const) {
    const found = mapping.findIndex((taken, i) => {
      const cells = rows.map((row) => row[i]?.trim() ?? "").filter(Boolean);
      return taken === SKIP_COLUMN && cells.length > 0 && cells.every(fits);
    });
    if (found >= 0 && free(target)) mapping[found] = target;
  }
  // Beside the one part of a name, "Name" is the other.
  for (const [part, other] of [
    ["First name", "Last name"],
    ["Last name", "First name"],
  ] as const) {
    if (!free("Name") && !free(part) && free(other)) change("Name", other);
  }
  // Of two columns with numbers, such as "Phone" and "Mobile", the second goes into the second number.
  const second = mapping.indexOf("Phone", mapping.indexOf("Phone") + 1);
  return second > 0 && free("Phone 2") ? mapping.with(second, "Phone 2") : mapping;
}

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
