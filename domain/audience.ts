/** Describes who receives a message to many people. */

/** People without a phone number, or without an email address, can't be reached on that channel. */
export type Channel = "phone" | "email";

export type Audience =
  /** Contacts that the user has selected in the list. */
  | { kind: "selected"; contactIds: readonly string[] }
  | { kind: "preset"; id: string }
  /** Contacts with at least one of these tags. */
  | { kind: "tags"; tagIds: readonly string[] }
  /** The contacts that the list shows at present. */
  | { kind: "filter"; tagName: string }
  | { kind: "manual"; contactIds: readonly string[] };

/** How many people a preset or tag reaches, by its id. */
export type AudienceCounts = Record<string, number>;

interface Preset {
  /** The exact name of a tag. */
  tag?: string;
  /** Finds only people whom nobody has contacted for this many days. */
  coldFor?: number;
}

export const AUDIENCE_PRESETS: Readonly<Record<string, Preset>> = {
  all: {},
  priority: { tag: "priority" },
  leads: { tag: "lead" },
  cold: { tag: "lead", coldFor: 30 },
};
