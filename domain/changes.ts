/**
 * Merges changes that several people make to one thing. Each save says what it changes and what the values were before.
 * The service merges when it stores, and the page when somebody else has saved first.
 */

/** The new values. `before` has the values with which the user began. */
export type Change<Fields extends object> = Fields & { before: Partial<Fields> };

/** Picks the stored values of the fields that are changed. */
export function storedValuesOf<Fields extends object>(
  stored: { [Name in keyof Fields]?: unknown },
  fields: Fields,
): Partial<Fields> {
  const names = Object.keys(fields) as (keyof Fields)[];
  return Object.fromEntries(names.map((name) => [name, stored[name]])) as Partial<Fields>;
}

/** Builds a change that is saved at once, such as that of a switch. */
export const changeFrom = <Fields extends object>(
  stored: { [Name in keyof Fields]?: unknown },
  fields: Fields,
): Change<Fields> => ({ ...fields, before: storedValuesOf(stored, fields) });

/** Leaves out fields that stay the same. */
export function onlyChanges<Fields extends object>({
  before,
  ...fields
}: Change<Fields>): Change<Partial<Fields>> {
  const former = before as PlainObject;
  const names = Object.keys(fields).filter(
    (name) => !isSame((fields as PlainObject)[name], former[name]),
  );
  const changed = (from: object) =>
    Object.fromEntries(names.map((name) => [name, (from as PlainObject)[name]])) as Partial<Fields>;
  return { ...changed(fields), before: changed(before) };
}

export interface Merged<Value> {
  /** If both have changed the same part, it is the value from `next`. */
  value: Value;
  clashes: boolean;
}

/**
 * Applies the changes between `before` and `next` to the stored value `now`. Each part of an object is merged by
 * itself, and so is each entry of a list: if two people each add an entry, both are kept.
 */
export function mergeChanges<Value>(now: Value, next: Value, before: Value): Merged<Value> {
  if (isSame(next, before)) return { value: now, clashes: false };
  if (isSame(now, before) || isSame(now, next)) return { value: next, clashes: false };
  if (Array.isArray(now) && Array.isArray(next) && Array.isArray(before)) {
    return mergeLists(now, next, before) as Merged<never>;
  }
  if (!isPlainObject(now) || !isPlainObject(next) || !isPlainObject(before))
    return { value: next, clashes: true };
  const names = new Set([...Object.keys(now), ...Object.keys(next)]);
  const parts = [...names].map(
    (name) => [name, mergeChanges(now[name], next[name], before[name])] as const,
  );
  return {
    value: Object.fromEntries(
      parts.flatMap(([name, { value }]) => (value === undefined ? [] : [[name, value]])),
    ) as Value,
    clashes: parts.some(([, part]) => part.clashes),
  };
}

type PlainObject = Record<string, unknown>;

const isPlainObject = (value: unknown): value is PlainObject =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** Treats an empty text like null. */
export const isSame = (a: unknown, b: unknown): boolean => textOf(a) === textOf(b);
const textOf = (value: unknown) => JSON.stringify(value === "" ? null : (value ?? null));

function mergeLists(now: unknown[], next: unknown[], before: unknown[]): Merged<unknown[]> {
  const [theirs, ours, former] = [entriesOf(now), entriesOf(next), entriesOf(before)];
  const order = mergeOrder([...theirs.keys()], [...ours.keys()], [...former.keys()]);
  let clashes = false;
  const value = order.flatMap((name) => {
    const entry = mergeChanges(theirs.get(name), ours.get(name), former.get(name));
    clashes ||= entry.clashes;
    return entry.value === undefined ? [] : [entry.value];
  });
  return { value, clashes };
}

/**
 * Keeps our order if we have moved an entry, otherwise theirs. Entries that only the other list has go behind the same
 * neighbour as there.
 */
function mergeOrder(theirs: string[], ours: string[], former: string[]): string[] {
  const common = new Set(former).intersection(new Set(theirs)).intersection(new Set(ours));
  const orderIn = (names: string[]) => names.filter((name) => common.has(name)).join("\n");
  const isMoved = orderIn(ours) !== orderIn(former);
  const [order, others] = isMoved ? [[...ours], theirs] : [[...theirs], ours];
  const first = common.size > 0 ? 0 : order.length;
  others.forEach((name, at) => {
    if (order.includes(name)) return;
    order.splice(at === 0 ? first : order.indexOf(others[at - 1] as string) + 1, 0, name);
  });
  return order;
}

/** Names each entry, so that it can be found in the other lists. If several have the same name, they get a number. */
function entriesOf(list: unknown[]): Map<string, unknown> {
  const entries = new Map<string, unknown>();
  for (const entry of list) {
    const name = nameOf(entry);
    let free = name;
    for (let n = 2; entries.has(free); n++) free = `${name} ${n}`;
    entries.set(free, entry);
  }
  return entries;
}

const NAMES = ["id", "currency", "key", "date", "topic", "label", "name"];

function nameOf(entry: unknown): string {
  if (!isPlainObject(entry)) return JSON.stringify(entry);
  const name = NAMES.find((name) => typeof entry[name] === "string" && entry[name] !== "");
  return name ? `${entry[name]}` : JSON.stringify(entry);
}
