/** The columns of a contact file and what each goes into: a list of targets beside the list of headers. */
import {
  type CustomImportTarget,
  guessImportTarget,
  type ImportMapping,
  SKIP_COLUMN,
} from "../../../domain/import/targets.ts";

/** Of two columns with numbers, such as "Phone" and "Mobile", the second goes into the second number. */
export function guessMapping(headers: readonly string[], custom: CustomImportTarget[]): string[] {
  const mapping = headers.map((header) => guessImportTarget(header, custom));
  const second = mapping.indexOf("Phone", mapping.indexOf("Phone") + 1);
  return second > 0 && !mapping.includes("Phone 2") ? mapping.with(second, "Phone 2") : mapping;
}

/** Custom fields may be known only after the first guess; they can still take the columns that nothing took. */
export const guessSkipped = (
  mapping: readonly string[],
  headers: readonly string[],
  custom: CustomImportTarget[],
): string[] =>
  mapping.map((target, i) =>
    target === SKIP_COLUMN ? guessImportTarget(headers[i] ?? "", custom) : target,
  );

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
