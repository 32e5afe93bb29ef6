/**
 * The fields of a record that the user can fill in, one line each, such as in `contacts.ts`. Types, request schemas,
 * columns, merging, files, printing and the preview follow from these tables. A new field also needs a migration in the
 * service's `schema.ts`, and an input in the form.
 */

export interface Field {
  type: FieldType;
  /** In characters. The default depends on the type. */
  maxLength?: number;
}

/** A field that also appears in files and on paper. */
export interface FileField extends Field {
  /** The name that people see in imports, on paper and in notes. */
  title: string;
  /** Column headers in files of other programs that mean this field. Null if such files have no column for it. */
  headers: string | null;
  /** Whether a printed record shows it among the details. */
  printed: boolean;
}

type FieldType =
  /** One line that is never empty. */
  | "name"
  | "line"
  /** Several lines. */
  | "text"
  | "phone"
  /** YYYY-MM-DD. */
  | "day"
  | "time"
  | "day or time"
  /** A whole number from 0, never null. */
  | "count"
  /** Like "count", in cents. */
  | "money"
  /** The id of another record. */
  | "link"
  /** One of these texts. */
  | readonly string[];

export type FieldTable = Readonly<Record<string, Field>>;
export type FileTable = Readonly<Record<string, FileField>>;

export type Value<Type> = Type extends "name"
  ? string
  : Type extends "count" | "money"
    ? number
    : Type extends readonly (infer Choice)[]
      ? Choice | null
      : string | null;

/** The values of a stored record. */
export type Values<T extends FieldTable> = { -readonly [K in keyof T]: Value<T[K]["type"]> };

/** The keys of the fields that have a column in files. */
export type FileKey<T extends FileTable> = {
  [K in keyof T]: T[K]["headers"] extends string ? K : never;
}[keyof T];

/**
 * Gives each of these fields a value, such as a column of a list, and may have more entries between them. It doesn't
 * compile if a new field is missing. Null leaves a field out.
 */
export type ForEachField<T extends FileTable, Place> = Record<FileKey<T>, Place | null> &
  Record<string, Place | null>;

export function keysOf<T extends FieldTable>(table: T): (keyof T & string)[] {
  return Object.keys(table);
}

export function fileKeys<T extends FileTable>(table: T): (FileKey<T> & string)[] {
  return keysOf(table).filter((key) => table[key]?.headers != null) as (FileKey<T> & string)[];
}

/** Builds an object with a value for each field that has a column in files. */
export function mapFields<T extends FileTable, Found>(
  table: T,
  of: (key: FileKey<T> & string) => Found,
): Record<FileKey<T>, Found> {
  const entries = fileKeys(table).map((key) => [key, of(key)]);
  return Object.fromEntries(entries) as Record<FileKey<T>, Found>;
}

const BLANK_VALUES: Record<string, string | number> = { name: "", count: 0, money: 0 };

/** Returns a record with empty fields. */
export function blankRecord<T extends FieldTable>(table: T): Values<T> {
  const entries = Object.entries(table).map(([key, { type }]) => [
    key,
    BLANK_VALUES[String(type)] ?? null,
  ]);
  return Object.fromEntries(entries);
}
