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
import { leftOutWarning, storedValues } from "./shared.ts";

type Cells<T extends FileTable> = Record<FileKey<T>, string | null>;

interface ReadRow {
  custom_fields?: Record<string, string>;
}
type CustomRow = Required<ReadRow>;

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
  function validValues(values: Record<string, string>): Record<string, string> {
    const kept = Object.entries(values).flatMap(([key, text]): [string, string][] => {
      const field = fields.get(key);
      const value = field && fieldValue(field, text, { ...format, isDayFirst: dayFirst.has(key) });
      if (!field) unknownKeys.add(key);
      else if (value === undefined) unreadable.add(field.name);
      return value === undefined ? [] : [[key, value]];
    });
    return Object.fromEntries(kept);
  }
  return {
    unknownKeys,
    warnings: () =>
      leftOutWarning("Some values don't fit their custom field and were left out", unreadable),
    validValues,
    /**
     * Whether to note the rows that other rows about the same record replace. If an earlier import has filled these
     * fields, the notes would grow with each month's list. Call it before the rows are stored.
     */
    shouldNoteReplaced(recordId: string | undefined, rows: CustomRow[]): boolean {
      if (rows.length === 1) return false;
      const stored = recordId ? storedValues(db, recordId) : new Map();
      return !rows.some((row) => Object.keys(row.custom_fields).some((key) => stored.has(key)));
    },
    /**
     * Some lists have a row for each policy or car of a person, but the fields hold only one of them. Returns a text with
     * a line for each of the others, or an empty list. Call it after the rows are stored.
     */
    replacedRows(recordId: string, rows: CustomRow[]): string[] {
      const stored = storedValues(db, recordId);
      const isReplaced = ({ custom_fields }: CustomRow) =>
        Object.entries(validValues(custom_fields)).some(
          ([key, value]) => stored.get(key) !== value,
        );
      const lines = rows.filter(isReplaced).map(({ custom_fields }) =>
        Object.entries(custom_fields)
          .filter(([key]) => fields.has(key))
          .map(([key, text]) => `${fields.get(key)?.name}: ${text.replace(/\s+/g, " ")}`)
          .join(" · "),
      );
      return lines.length > 0 ? [[...new Set(lines)].join("\n")] : [];
    },
  };
}
