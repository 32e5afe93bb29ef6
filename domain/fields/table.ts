/**
 * The fields of a record that its user fills in stand in one table, `contacts.ts` for one, each in one line. Types,
 * what a request may hold, columns, rows, merging, files, print and the preview follow from it. A new field takes
 * besides that line a step in the service's `schema.ts`, and its place in the form.
 */

export interface Field {
  type: FieldType;
  /** In characters, where it isn't what its type takes by itself. */
  longest?: number;
}

/** A field that people meet outside the program, too. */
export interface FileField extends Field {
  /** What they know it by: in the choices of an import, on paper, in notes. */
  title: string;
  /** Tables of people's own programs have a column for it; these are the headers that mean it. Null: they have none. */
  headers: string | null;
  /** Stands among the details of a printed record. */
  printed: boolean;
}

type FieldType =
  /** One line that is never blank. */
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
  /** The same, in cents. */
  | "money"
  /** The id of another record. */
  | "link"
  /** One of these. */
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

/** The keys of the fields that files have a column for. */
export type FileKey<T extends FileTable> = {
  [K in keyof T]: T[K]["headers"] extends string ? K : never;
}[keyof T];

/**
 * Something for each of these fields, and for others, in their order: a list's columns for one. Where a new field is
 * forgotten, it fails to compile; null leaves one out.
 */
export type Placed<T extends FileTable, Place> = Record<FileKey<T>, Place | null> &
  Record<string, Place | null>;

export function keysOf<T extends FieldTable>(table: T): (keyof T & string)[] {
  return Object.keys(table);
}

export function fileKeys<T extends FileTable>(table: T): (FileKey<T> & string)[] {
  return keysOf(table).filter((key) => table[key]?.headers != null) as (FileKey<T> & string)[];
}

/** A value for each field that files have a column for. */
export function eachOf<T extends FileTable, Found>(
  table: T,
  of: (key: FileKey<T> & string) => Found,
): Record<FileKey<T>, Found> {
  const entries = fileKeys(table).map((key) => [key, of(key)]);
  return Object.fromEntries(entries) as Record<FileKey<T>, Found>;
}

const NOTHING: Record<string, string | number> = { name: "", count: 0, money: 0 };

/** A record that says nothing. */
export function blank<T extends FieldTable>(table: T): Values<T> {
  const entries = Object.entries(table).map(([key, { type }]) => [
    key,
    NOTHING[String(type)] ?? null,
  ]);
  return Object.fromEntries(entries);
}
