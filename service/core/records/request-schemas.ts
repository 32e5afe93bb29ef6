/** Creates the schemas for requests that add or change a record, from the table of its fields. */
import { z } from "zod";
import type { Field, FieldTable, Values } from "../../../domain/fields/table.ts";
import { MAX_CENTS } from "../../../domain/money.ts";
import { line, name, prose, text } from "../http/read.ts";

/** The values of custom fields, by field key. */
const fieldValues = z.record(z.string(), text().nullable());

interface OwnFields {
  /** Values by field key. Null deletes a value. */
  custom_fields?: Record<string, string | null>;
}

/** The new values, and in `before` those that the user saw when they began to edit. */
type Patch<T extends FieldTable> = Partial<Values<T>> &
  OwnFields & { before?: Partial<Values<T>> & OwnFields };

type Names<T extends FieldTable> = {
  [K in keyof T]: T[K]["type"] extends "name" ? K : never;
}[keyof T];

/** A new record must have a name. */
type NewRecord<T extends FieldTable> = Pick<Values<T>, Names<T>> & Partial<Values<T>> & OwnFields;

export function requestSchemas<T extends FieldTable>(table: T) {
  const fields = z.object({ ...fieldSchemas(table), custom_fields: fieldValues.optional() });
  const partialFields = fields.partial();
  // TypeScript can't derive the types of a schema that is built from a table, so they are given here.
  return {
    created: fields as unknown as z.ZodType<NewRecord<T>>,
    patch: partialFields.extend({ before: partialFields.optional() }) as unknown as z.ZodType<
      Patch<T>
    >,
  };
}

export function fieldSchemas(table: FieldTable): Record<string, z.ZodType> {
  const entries = Object.entries(table).map(([key, field]) => [key, schemaOf(field)]);
  return Object.fromEntries(entries);
}

/** Returns the checks for `values` in an area's `schema.ts`, for the columns whose type alone isn't enough. */
export function columnValues(table: FieldTable): Record<string, z.ZodType> {
  const isChecked = ({ type }: Field) => typeof type !== "string" || CHECKED.includes(type);
  return fieldSchemas(Object.fromEntries(Object.entries(table).filter(([, it]) => isChecked(it))));
}

const CHECKED = ["count", "money", "day", "day or time"];

function schemaOf({ type, maxLength }: Field): z.ZodType {
  if (typeof type !== "string") return z.enum(type, `is none of ${type.join(", ")}`).nullish();
  return SCHEMAS[type](maxLength);
}

const SCHEMAS: Record<Extract<Field["type"], string>, (longest?: number) => z.ZodType> = {
  name: (longest = 500) => name(longest),
  line,
  text: prose,
  phone: (longest = 100) => line(longest),
  day: () => z.iso.date("is not a date such as 2027-03-08").nullish(),
  time: () => time.nullish(),
  "day or time": () => line(40).refine(beginsWithDay, "is not a date such as 2027-03-08"),
  count: whole,
  money: whole,
  link: () => line(100),
};

/** Converts times to one form, so that they can be compared as texts. */
export const time = text(60).transform((value, context) => {
  try {
    const { epochMilliseconds } = Temporal.Instant.from(value);
    const iso = new Date(epochMilliseconds).toISOString();
    if (iso >= "1900" && iso < "2200") return iso;
  } catch {}
  context.addIssue("is not a date and time such as 2027-03-08T14:00:00Z");
  return z.NEVER;
});

function whole(): z.ZodType {
  return z.number().int().min(0, "is below 0").max(MAX_CENTS, "is too much").optional();
}

function beginsWithDay(value: string | null | undefined): boolean {
  return !value || z.iso.date().safeParse(value.slice(0, 10)).success;
}
