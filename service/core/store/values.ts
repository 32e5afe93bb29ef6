/**
 * Checks for the values of columns, used by `values` in `tables.ts`. The messages continue a sentence that begins with the
 * column's name.
 */
import { z } from "zod";

/** Checks a text that contains JSON. `what` is for the message: "a list of texts". */
export function jsonOf(schema: z.ZodType, what: string): z.ZodType {
  return z.string().refine((text) => {
    try {
      return schema.safeParse(JSON.parse(text)).success;
    } catch {
      return false;
    }
  }, `is not ${what}`);
}

export const json = jsonOf(z.unknown(), "readable");
export const listOfTexts = jsonOf(z.array(z.string()), "a list of texts");
export const listOfDays = jsonOf(z.array(z.iso.date()), "a list of dates");

export const day = z.iso.date("is not a date such as 2027-03-08");

/** Checks a time, or a date, which counts as the time at which it begins. */
export const time = z
  .string()
  .regex(
    /^\d{4}-\d\d-\d\d(T\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d)?)?$/,
    "is not a date and time such as 2027-03-08T14:00:00Z",
  )
  .refine((text) => !Number.isNaN(Date.parse(text)), "is a time that there never was");

/** Checks for the one form in which times can be compared as texts. */
export const instant = z.string().refine((text) => {
  const time = Date.parse(text);
  return !Number.isNaN(time) && new Date(time).toISOString() === text;
}, "is not a time such as 2027-03-08T14:00:00.000Z");

export const oneOf = (known: readonly string[]): z.ZodType =>
  z.enum(known, `is none of ${known.join(", ")}`);
