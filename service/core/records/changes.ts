/** Compares an update with the stored record: finds the real changes, and conflicts with the changes of other people. */
import { z } from "zod";
import { isSame, mergeChanges } from "../../../domain/changes.ts";
import { refuse } from "../refusal.ts";

/**
 * Returns the fields of a patch that differ from the stored ones, or null if none does. Then don't record a change: a request
 * that is repeated after a lost reply must not start webhooks and workflows twice.
 */
export function changesOf<Patch extends object>(before: object, patch: Patch): Patch | null {
  const stored = before as Record<string, unknown>;
  const changes = Object.entries(patch).filter(
    ([name, value]) => value !== undefined && value !== stored[name],
  );
  return changes.length > 0 ? (Object.fromEntries(changes) as Patch) : null;
}

type Values = Record<string, unknown>;

type Fields = object & { custom_fields?: Record<string, string | null> };

/**
 * Throws if two people have changed the same field of a record. `before` has the values that the user saw when they began to
 * edit, for the changed fields. If the new value is stored already, that is no conflict, because the same request may come
 * twice.
 */
export function assertNoConflict(
  record: object & { custom_field_values?: string },
  { custom_fields = {}, ...patch }: Fields,
  { custom_fields: valuesBefore = {}, ...before }: Fields = {},
): void {
  const values = JSON.parse(record.custom_field_values ?? "{}");
  const present = {
    ...findConflicts({ ...record }, patch, before),
    ...nested("custom_fields", findConflicts(values, custom_fields, valuesBefore)),
  };
  if (Object.keys(present).length === 0) return;
  throw conflictError(present);
}

/**
 * Merges the changes of two people also within a field, such as a list, and returns the fields to store. Throws if both have
 * changed the same part. `before` has the values that the user saw when they began to edit.
 */
export function mergeWithStored<Fields extends object>(
  stored: object,
  { before = {}, ...fields }: Fields & { before?: object },
): Omit<Fields, "before"> {
  const [present, next, began] = [stored, fields, before] as [Values, Values, Values];
  const names = Object.keys(began).filter((name) => next[name] !== undefined);
  const changed = names.map(
    (name) => [name, mergeChanges(present[name], next[name], began[name])] as const,
  );
  const clashes = changed.filter(([, { clashes }]) => clashes);
  if (clashes.length > 0) {
    throw conflictError(Object.fromEntries(clashes.map(([name]) => [name, plain(present[name])])));
  }
  return { ...fields, ...Object.fromEntries(changed.map(([name, { value }]) => [name, value])) };
}

/** Returns a schema that also accepts `before`, the values that the user saw when they began to edit. */
export const withBefore = <Shape extends z.ZodRawShape>(fields: z.ZodObject<Shape>) =>
  fields.safeExtend({ before: beforeSchema(fields) } as never) as unknown as z.ZodType<
    z.output<typeof fields> & { before?: Partial<z.output<typeof fields>> }
  >;

/** Returns the schema for `before`. Unknown fields are ignored. */
export function beforeSchema<Shape extends z.ZodRawShape>(fields: z.ZodObject<Shape>) {
  const partialFields = z.object(fields.shape).partial();
  return z
    .looseObject({})
    .optional()
    .transform((given, context) => {
      if (!given) return undefined;
      const { data, error } = partialFields.safeParse(given);
      if (error) context.addIssue({ code: "custom", message: error.issues[0]?.message });
      // Removes the defaults that the schema has filled in, because the user didn't see these.
      return Object.fromEntries(Object.entries(data ?? {}).filter(([name]) => name in given));
    });
}

const conflictError = (present: Values) =>
  refuse("CHANGED", "Somebody else has changed the same in the meantime.", { present });

/** Returns the present values of the fields that somebody else has changed to something other than the new value. */
function findConflicts(now: Values, next: Values, before: Values): Values {
  const names = Object.keys(before).filter(
    (name) =>
      Object.hasOwn(next, name) &&
      !isSame(now[name], before[name]) &&
      !isSame(now[name], next[name]),
  );
  return Object.fromEntries(names.map((name) => [name, plain(now[name])]));
}

/** Treats an empty text as null. */
const plain = (value: unknown) => (value === "" ? null : (value ?? null));

function nested(name: string, fields: Values): Values {
  return Object.keys(fields).length > 0 ? { [name]: fields } : {};
}
