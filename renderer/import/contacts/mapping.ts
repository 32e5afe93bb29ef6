/** A mapping is a list of targets, in the order of the file's headers. */
import {
  type CustomImportTarget,
  guessImportTarget,
  type ImportMapping,
  SKIP_COLUMN,
} from "../../../domain/import/targets.ts";
import { listNames } from "../../../domain/list-names.ts";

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
