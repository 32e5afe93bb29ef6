/**
 * Turns the data that an inbound webhook receives into fields. The preview in the editor uses the same code as the
 * service. Strangers choose the property names, so only an object's own properties are read.
 */
import type { InboundAction, InboundMapping, Json, MappingAction } from "../api/connections.ts";

export const EMPTY_MAPPING: InboundMapping = { actions: [] };

const CONTACT =
  "first_name last_name email phone phone_secondary company_id position city source notes tags";
const COMPANY = "name website industry notes";
const TAG = "tag_name entity_type entity_id email phone";

const FIELDS: Record<InboundAction, string> = {
  "contact.create": CONTACT,
  "contact.update":
    "id email phone first_name last_name company_id position city source notes tags",
  "contact.find_or_create": CONTACT,
  "company.create": COMPANY,
  "company.find_or_create": COMPANY,
  "deal.create": "title value value_cents contact_id company_id stage_id pipeline_id notes",
  "note.create": "body contact_id company_id deal_id entity_type entity_id",
  "task.create": "title description due_at end_at kind location contact_id company_id deal_id",
  "tag.apply": TAG,
  "tag.remove": TAG,
};

/** The fields that the editor suggests for an action. */
export const inboundActionFields = (action: InboundAction): string[] => FIELDS[action].split(" ");

export interface PathOptions {
  /** Also reads `answers[type=email].text`, and ignores `payload.` at the start. */
  filters?: boolean;
}

/** Returns the value at a path such as `lead.phones[0]`, or undefined. */
export function readPayloadPath(
  payload: unknown,
  path: string,
  { filters = false }: PathOptions = {},
): unknown {
  const found = walk(payload, segmentsOf(path, filters), filters);
  if (found !== undefined || !filters || !path.startsWith("payload.")) return found;
  return walk(payload, segmentsOf(path.slice("payload.".length), filters), filters);
}

/** Splits a path at its dots, except for those within `[field.type=email]`. */
function segmentsOf(path: string, filters: boolean): string[] {
  const plain = path.replace(/\[(\d+)\]/g, ".$1");
  const segments = filters ? plain.match(/(?:\[[^[\]]*\]|[^.])+/g) : plain.split(".");
  return (segments ?? []).filter(Boolean);
}

/** More than the answers of any form. */
const MAX_SEARCHED_ITEMS = 1_000;

function walk(payload: unknown, segments: string[], filters: boolean): unknown {
  let current = payload;
  for (const segment of segments) {
    const [, name, key, wanted] = (filters && /^(.*)\[([^=]+)=(.*)\]$/.exec(segment)) || [];
    if (key === undefined) {
      current = memberOf(current, segment);
      continue;
    }
    const list = name ? memberOf(current, name) : current;
    if (!Array.isArray(list)) return undefined;
    const within = segmentsOf(key, false);
    current = list
      .slice(0, MAX_SEARCHED_ITEMS)
      .find((item) => textOf(walk(item, within, false)) === wanted);
  }
  return current;
}

function memberOf(value: unknown, name: string): unknown {
  if (typeof value !== "object" || value === null) return undefined;
  if (Array.isArray(value)) return /^\d+$/.test(name) ? value[Number(name)] : undefined;
  return Object.hasOwn(value, name) ? (value as Record<string, unknown>)[name] : undefined;
}

/** Converts a value to text. `String` would fail if a stranger's object has a property "toString". */
export function textOf(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (Array.isArray(value)) return value.map(textOf).join(", ");
  if (typeof value !== "object") return String(value);
  // An amount of an invoice or quote.
  return "minor" in value && "display" in value ? textOf(value.display) : JSON.stringify(value);
}

/** Builds the data of an action from the posted data. */
export function evaluateMapping(
  action: Pick<MappingAction, "fields" | "static">,
  payload: unknown,
  options?: PathOptions,
): Record<string, Json> {
  const data = new Map(Object.entries(action.static));
  for (const [target, path] of Object.entries(action.fields)) {
    const value = path ? readPayloadPath(payload, path, options) : undefined;
    if (value !== undefined) data.set(target, value as Json);
  }
  return Object.fromEntries(data);
}

const MAX_PATHS = 200;
/** The first items of a list show what the others look like. */
const MAX_ITEMS = 3;

/** Returns the paths to all values of an example, sorted. */
export function listPayloadPaths(sample: unknown): string[] {
  const paths: string[] = [];
  const visit = (value: unknown, path: string) => {
    if (paths.length >= MAX_PATHS) return;
    const members = membersOf(value, path);
    for (const [place, member] of members) visit(member, place);
    if (members.length === 0 && path) paths.push(path);
  };
  visit(sample, "");
  return [...new Set(paths)].sort();
}

function membersOf(value: unknown, path: string): [path: string, member: unknown][] {
  if (typeof value !== "object" || value === null) return [];
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ITEMS).map((item, i) => [`${path}[${i}]`, item]);
  }
  return Object.entries(value).map(([key, member]) => [path ? `${path}.${key}` : key, member]);
}
