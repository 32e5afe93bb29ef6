/** Turns the cells of a file into values of their fields' types. Unreadable ones are left out and reported. */
import type { FieldEntity } from "../../domain/api/tags.ts";
import {
  type FileField,
  type FileKey,
  type FileTable,
  mapFields,
  type Values,
} from "../../domain/fields/table.ts";
import { dayFirstKeys, readFieldValue } from "../../domain/typed.ts";
import { columnValues } from "../core/records/request-schemas.ts";
import type { Db } from "../core/store/sqlite.ts";
import { accountAmountFormat } from "../deals/typed-value.ts";
import { customFields } from "../tags/custom-fields.ts";
import { fieldValue } from "../tags/custom-values.ts";
import { leftOutWarning } from "./shared.ts";

type Cells<T extends FileTable> = Record<FileKey<T>, string | null>;

interface ReadRow {
  custom_fields?: Record<string, string>;
}

/** Returns the keys of the fields, own and custom ones, in which the day comes before the month. */
export const dayFirstColumns = (rows: ReadRow[], isDayFirst = false): Set<string> =>
  dayFirstKeys(
    rows.flatMap(({ custom_fields = {}, ...cells }) => [cells, custom_fields]),
    isDayFirst,
  );

export function cellReader<T extends FileTable>(table: T, dayFirst: Set<string>) {
  const checks = columnValues(table);
  const unreadable = new Set<string>();
  return {
    warnings: ({ except = "" } = {}) =>
      leftOutWarning(
        "Some values can't be read and were left out",
        unreadable.difference(new Set([except])),
      ),
    valuesOf(row: Cells<T>): Pick<Values<T>, FileKey<T>> {
      const values = mapFields(table, (key) => {
        const { type, title } = table[key] as FileField;
        const [text, check] = [row[key], checks[key]];
        if (!text || !check) return text;
        const value = readFieldValue(type, text, dayFirst.has(key));
        if (value !== null && check.safeParse(value).success) return value;
        unreadable.add(title);
        return null;
      });
      return values as Pick<Values<T>, FileKey<T>>;
    },
  };
}

/** Reads the cells of custom fields. Leaves out values without a field, and those that don't fit their field. */
export function customFieldReader(db: Db, entity: FieldEntity, dayFirst: Set<string>) {
  const fields = new Map(customFields(db, entity).map((field) => [field.field_key, field]));
  const format = accountAmountFormat(db);
  const unknownKeys = new Set<string>();
  const unreadable = new Set<string>();
  return {
    unknownKeys,
    warnings: () =>
      leftOutWarning("Some values don't fit their custom field and were left out", unreadable),
    validValues(values: Record<string, string>): Record<string, string> {
      const kept = Object.entries(values).flatMap(([key, text]): [string, string][] => {
        const field = fields.get(key);
        const value =
          field && fieldValue(field, text, { ...format, isDayFirst: dayFirst.has(key) });
        if (!field) unknownKeys.add(key);
        else if (value === undefined) unreadable.add(field.name);
        return value === undefined ? [] : [[key, value]];
      });
      return Object.fromEntries(kept);
    },
  };
}
