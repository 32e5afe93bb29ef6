/** What an update really changes, and whether it may. */
import { z } from "zod";
import { isSame, mergeChanges } from "../../../domain/changes.ts";
import { refuse } from "../refusal.ts";

/**
 * The fields by which a patch differs from what is stored, or null when it changes nothing: a request that is repeated
 * after a lost reply must not tell the log, webhooks and workflows twice.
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
 * Two people may have the same record open: what each changes is kept, unless both changed the same field. `before` is
 * what the user began from, as far as it was changed. What is stored already counts as changed by this very request,
 * which may come a second time.
 */
export function assertNoConflict(
  record: object & { custom_field_values?: string },
  { custom_fields = {}, ...patch }: Fields,
  { custom_fields: valuesBefore = {}, ...before }: Fields = {},
): void {
  const values = JSON.parse(record.custom_field_values ?? "{}");
  const present = {
    ...changedTwice({ ...record }, patch, before),
    ...nested("custom_fields", changedTwice(values, custom_fields, valuesBefore)),
  };
  if (Object.keys(present).length === 0) return;
  throw changedSince(present);
}

/**
 * The same where a field has parts that count by themselves, as lists and tables have: what is to be stored, with what
 * others have changed in other parts since `before`.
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
    throw changedSince(Object.fromEntries(clashes.map(([name]) => [name, plain(present[name])])));
  }
  return { ...fields, ...Object.fromEntries(changed.map(([name, { value }]) => [name, value])) };
}

/** A body that also tells from what its user began. */
export const changing = <Shape extends z.ZodRawShape>(fields: z.ZodObject<Shape>) =>
  fields.safeExtend({ before: beganFrom(fields) } as never) as unknown as z.ZodType<
    z.output<typeof fields> & { before?: Partial<z.output<typeof fields>> }
  >;

/** Of what is told there, the fields that count. */
export function beganFrom<Shape extends z.ZodRawShape>(fields: z.ZodObject<Shape>) {
  const some = z.object(fields.shape).partial();
  return z
    .looseObject({})
    .optional()
    .transform((given, context) => {
      if (!given) return undefined;
      const { data, error } = some.safeParse(given);
      if (error) context.addIssue({ code: "custom", message: error.issues[0]?.message });
      // What a schema fills in wasn't there for anybody to begin from.
      return Object.fromEntries(Object.entries(data ?? {}).filter(([name]) => name in given));
    });
}

const changedSince = (present: Values) =>
  refuse("CHANGED", "Somebody else has changed the same in the meantime.", { present });

/** The present values of the fields that are neither what the user began from nor what they are to be. */
function changedTwice(now: Values, next: Values, before: Values): Values {
  const names = Object.keys(before).filter(
    (name) =>
      Object.hasOwn(next, name) &&
      !isSame(now[name], before[name]) &&
      !isSame(now[name], next[name]),
  );
  return Object.fromEntries(names.map((name) => [name, plain(now[name])]));
}

/** An empty text is none. */
const plain = (value: unknown) => (value === "" ? null : (value ?? null));

function nested(name: string, fields: Values): Values {
  return Object.keys(fields).length > 0 ? { [name]: fields } : {};
}
