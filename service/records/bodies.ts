/** What requests may write to a record, by the table of its fields. */
import { z } from "zod";
import { type Field, type FieldTable, keysOf, type Values } from "../../domain/fields/table.ts";
import { line, name, prose } from "../http/read.ts";
import { fieldValues } from "../tags/custom-fields.ts";

interface OwnFields {
  /** By field key; null clears a value. */
  custom_fields?: Record<string, string | null>;
}

/** What a change may hold: the new values, and those that its user began from. */
export type Patch<T extends FieldTable> = Partial<Values<T>> &
  OwnFields & { before?: Partial<Values<T>> & OwnFields };

type Names<T extends FieldTable> = {
  [K in keyof T]: T[K]["type"] extends "name" ? K : never;
}[keyof T];

/** A new record has to have its name. */
export type NewRecord<T extends FieldTable> = Pick<Values<T>, Names<T>> &
  Partial<Values<T>> &
  OwnFields;

export function bodiesOf<T extends FieldTable>(table: T) {
  const fields = z.object({
    ...Object.fromEntries(keysOf(table).map((key) => [key, schemaOf(table[key] as Field)])),
    custom_fields: fieldValues.optional(),
  });
  const some = fields.partial();
  // The types of a schema that is put together from a table can't be worked out, so they are told here.
  return {
    created: fields as unknown as z.ZodType<NewRecord<T>>,
    patch: some.extend({ before: some.optional() }) as unknown as z.ZodType<Patch<T>>,
  };
}

function schemaOf({ type, longest }: Field): z.ZodType {
  if (typeof type !== "string") return z.enum(type).nullish();
  return SCHEMAS[type](longest);
}

const SCHEMAS: Record<Extract<Field["type"], string>, (longest?: number) => z.ZodType> = {
  name: (longest = 500) => name(longest),
  line,
  text: prose,
  phone: (longest = 100) => line(longest),
  day: () => line(40).refine(isDay, "is not a date such as 2027-03-08"),
  count: whole,
  money: whole,
  link: () => line(100),
};

function whole(): z.ZodType {
  return z.number().int().min(0).max(Number.MAX_SAFE_INTEGER).optional();
}

/** A time counts too: its day stands first. */
function isDay(value: string | null | undefined): boolean {
  return !value || z.iso.date().safeParse(value.slice(0, 10)).success;
}
