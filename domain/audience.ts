/** Whom a message to many goes to. */

/** How it travels: who has no number or no address isn't reached. */
export type Channel = "phone" | "email";

export type Audience =
  /** Ticked in the list of contacts. */
  | { kind: "selected"; contactIds: readonly string[] }
  | { kind: "preset"; id: string }
  /** Who carries at least one of them. */
  | { kind: "tags"; tagIds: readonly string[] }
  /** Whom the list of contacts shows just now. */
  | { kind: "filter"; tagName: string }
  | { kind: "manual"; contactIds: readonly string[] };

/** How many each preset or tag reaches, by its id. */
export type Reach = Record<string, number>;

interface Preset {
  /** By its exact name. */
  tag?: string;
  /** Only whom nobody has contacted for so many days. */
  coldFor?: number;
}

export const AUDIENCE_PRESETS: Readonly<Record<string, Preset>> = {
  all: {},
  priority: { tag: "priority" },
  leads: { tag: "lead" },
  cold: { tag: "lead", coldFor: 30 },
};
