/** Reads requests and checks them against a schema. Errors name the faulty field. */
import type { Context } from "hono";
import { z } from "zod";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { refuse, refuseField } from "../refusal.ts";
import { DEFAULT_MAX_BYTES, MEGABYTE, readRequestBytes } from "./read-bytes.ts";
import { unknownField } from "./unknown-field.ts";

/** For requests without a sign-in. */
export const SMALL_BODY = { limit: 0.1 * MEGABYTE };
/** The most lists and objects in JSON of the default size. Millions of them would take half a second to read. */
const MAX_PARTS = 50_000;
const [LIST, OBJECT] = Buffer.from("[{");
/** The most fields in a form, for the same reason. */
export const MAX_FIELDS = 1_000;

/** A text field: 20,000 characters unless the field needs more. */
export const text = (maxLength = 20_000) =>
  z.string().max(maxLength, {
    error: () => `is longer than ${maxLength.toLocaleString("en")} characters`,
  });

export const name = (maxLength = 200) => text(maxLength).trim().min(1, "is missing");

export const emailAddress = text(320).trim().refine(isEmailAddress, "is not an email address");

export const idList = z.array(text(100)).max(1_000, "holds more than 1,000 ids");

export const color = z.string().regex(/^#[0-9a-f]{6}$/i, "is not a colour like #2563EB");

/** A yes or no in a query, such as "1" or "true". */
export const flag = z.stringbool().optional();

/** An optional line of text. It is trimmed, and a blank one becomes null. */
export const line = (maxLength = 2_000) =>
  text(maxLength)
    .transform((typed) => typed.trim() || null)
    .nullish();

/** A field that nobody needs any more. Older desktops still send it, and their requests must not be refused. */
export const unused = z
  .unknown()
  .transform(() => undefined)
  .optional();

/** An optional text of several lines. It is kept as typed, but a blank one becomes null. */
export const prose = (maxLength = 20_000) =>
  text(maxLength)
    .transform((typed) => (typed.trim() ? typed : null))
    .nullish();

/**
 * Reads a JSON body. If the user is signed in, unknown fields are refused, because they would be dropped without
 * notice.
 */
export async function readBody<S extends z.ZodType>(
  c: Context,
  schema: S,
  { limit = DEFAULT_MAX_BYTES } = {},
): Promise<z.output<S>> {
  const bytes = await readJson(c, limit);
  if (limit <= DEFAULT_MAX_BYTES && hasManyParts(bytes)) {
    throw refuse("INVALID_JSON", "The request holds too many lists.");
  }
  const value = contentOf(bytes);
  const body = check(schema, value, "INVALID_BODY");
  const unknown = c.get("session") && unknownField(schema, value);
  if (unknown) {
    const what = `This version of the service doesn't know the field "${unknown}".`;
    throw refuse("INVALID_BODY", what, { field: unknown });
  }
  return body;
}

export async function readJson(c: Context, limit: number): Promise<Buffer> {
  const bytes = await readRequestBytes(c, limit);
  // Any website can make a browser send plain text here. For JSON, the browser asks this service for permission
  // first.
  if (bytes.length > 0 && !/^application\/json\b/i.test(c.req.header("content-type") ?? "")) {
    throw refuse("INVALID_JSON", "The request is not marked as JSON.");
  }
  return bytes;
}

export const parseBody = <S extends z.ZodType>(bytes: Buffer, schema: S): z.output<S> =>
  check(schema, contentOf(bytes), "INVALID_BODY");

function contentOf(bytes: Buffer): unknown {
  try {
    return bytes.length === 0 ? {} : JSON.parse(bytes.toString("utf8"));
  } catch {
    throw refuse("INVALID_JSON", "The request is not valid JSON.");
  }
}

export async function readForm<S extends z.ZodType>(c: Context, schema: S): Promise<z.output<S>> {
  const form = (await readRequestBytes(c, MEGABYTE)).toString();
  if (form.split("&", MAX_FIELDS + 1).length > MAX_FIELDS) {
    throw refuse("INVALID_BODY", "The form holds too many fields.");
  }
  return check(schema, Object.fromEntries(new URLSearchParams(form)), "INVALID_BODY");
}

export function readQuery<S extends z.ZodType>(c: Context, schema: S): z.output<S> {
  return check(schema, c.req.query(), "INVALID_QUERY");
}

export const count = (max: number, fallback: number) =>
  z.coerce.number().int().min(0).max(max).default(fallback);

export function check<S extends z.ZodType>(
  schema: S,
  value: unknown,
  code: "INVALID_BODY" | "INVALID_QUERY",
): z.output<S> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  const [issue] = result.error.issues;
  const fault = issue?.message ?? "Not readable";
  throw issue?.path.length
    ? refuseField(issue.path.join("."), fault, code)
    : refuse(code, `${fault}.`);
}

function hasManyParts(bytes: Buffer): boolean {
  let count = 0;
  for (const byte of bytes) {
    if ((byte === LIST || byte === OBJECT) && ++count > MAX_PARTS) return true;
  }
  return false;
}
