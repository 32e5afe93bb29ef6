/** What the cells of a file become: values of the types of their fields, or else they are left out and told. */
import type { FieldEntity } from "../../domain/api/tags.ts";
import {
  eachOf,
  type FileField,
  type FileKey,
  type FileTable,
  type Values,
} from "../../domain/fields/table.ts";
import { dayFirstKeys, readAs } from "../../domain/typed.ts";
import { columnValues } from "../ground/records/bodies.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { customFields, fieldValue } from "../tags/custom-fields.ts";
import { leftOut } from "./parts.ts";

type Cells<T extends FileTable> = Record<FileKey<T>, string | null>;

interface ReadRow {
  custom_fields?: Record<string, string>;
}

/** The keys of the fields, own and custom ones, whose days stand before their months. */
export const dayFirstIn = (rows: ReadRow[], usual = false): Set<string> =>
  dayFirstKeys(
    rows.flatMap(({ custom_fields = {}, ...own }) => [own, custom_fields]),
    usual,
  );

/** Reads the cells of a record's own fields, and remembers those that can't be read by the title of the field. */
export function cellBook<T extends FileTable>(table: T, dayFirst: Set<string>) {
  const checks = columnValues(table);
  const misfits = new Set<string>();
  return {
    misfits: ({ but = "" } = {}) =>
      leftOut("Some values can't be read and were left out", misfits.difference(new Set([but]))),
    valuesOf(row: Cells<T>): Pick<Values<T>, FileKey<T>> {
      const values = eachOf(table, (key) => {
        const { type, title } = table[key] as FileField;
        const [text, check] = [row[key], checks[key]];
        if (!text || !check) return text;
        const value = readAs(type, text, dayFirst.has(key));
        if (value !== null && check.safeParse(value).success) return value;
        misfits.add(title);
        return null;
      });
      return values as Pick<Values<T>, FileKey<T>>;
    },
  };
}

/** Keeps the values that have a field and fit it, and remembers the others by the field's key or name. */
export function fieldBook(db: Db, entity: FieldEntity, dayFirst: Set<string>) {
  const fields = new Map(customFields(db, entity).map((field) => [field.field_key, field]));
  const gone = new Set<string>();
  const misfits = new Set<string>();
  return {
    gone,
    misfits: () => leftOut("Some values don't fit their custom field and were left out", misfits),
    fitting(values: Record<string, string>): Record<string, string> {
      const kept = Object.entries(values).flatMap(([key, text]): [string, string][] => {
        const field = fields.get(key);
        const value = field && fieldValue(field, text, dayFirst.has(key));
        if (!field) gone.add(key);
        else if (value === undefined) misfits.add(field.name);
        return value === undefined ? [] : [[key, value]];
      });
      return Object.fromEntries(kept);
    },
  };
}
