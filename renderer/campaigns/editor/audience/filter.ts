/** The simple forms of an audience, which the editor and the wizard offer. */
import type { AudienceFilter } from "../../../../domain/api/campaigns/audience.ts";

export type AudienceMode = "all" | "tag" | "status";

export interface AudienceChoice {
  mode: AudienceMode;
  /** By name. */
  tags: string[];
  /** By id. */
  statuses: string[];
}

export interface ReadAudience extends Omit<AudienceChoice, "mode"> {
  /** "named" are only those that were added by name; "custom" was put together elsewhere. */
  mode: AudienceMode | "named" | "none" | "custom";
}

export function readAudience(filter: AudienceFilter | null): ReadAudience {
  const { all = [], any = [], include_contacts = [] } = filter ?? {};
  const read = (mode: ReadAudience["mode"], chosen: Partial<AudienceChoice> = {}) => ({
    tags: [],
    statuses: [],
    ...chosen,
    mode,
  });
  const rules = [...all, ...any];
  if (rules.length === 0) return read(include_contacts.length > 0 ? "named" : "none");
  // A single rule says the same in either list.
  if (rules.length === 1 || all.length === 0) {
    const [rule] = rules;
    if (rules.length === 1 && rule?.type === "all_contacts") return read("all");
    if (rules.length === 1 && rule?.type === "status" && rule.op !== "is_not") {
      return read("status", { statuses: rule.value });
    }
    const tags = rules.flatMap((one) =>
      one.type === "tag" && one.op !== "has_not" ? one.value : [],
    );
    if (tags.length === rules.length) return read("tag", { tags });
  }
  return read("custom");
}

/** Keeps who was added by name. */
export function filterOf(
  { mode, tags, statuses }: AudienceChoice,
  before?: AudienceFilter | null,
): AudienceFilter {
  const named = before?.include_contacts ?? [];
  const rules: Record<AudienceMode, AudienceFilter> = {
    all: { all: [{ type: "all_contacts" }] },
    tag: { any: tags.map((value) => ({ type: "tag", op: "has", value })) },
    status: { all: [{ type: "status", op: "is", value: statuses }] },
  };
  return { ...rules[mode], ...(named.length > 0 && { include_contacts: named }) };
}

/** What is still to be chosen, in words. */
export function missingIn({ mode, tags, statuses }: AudienceChoice): string | null {
  if (mode === "tag" && tags.length === 0) return "Pick at least one tag.";
  if (mode === "status" && statuses.length === 0) return "Pick at least one status.";
  return null;
}

export const toggled = (chosen: readonly string[], one: string): string[] =>
  chosen.includes(one) ? chosen.filter((other) => other !== one) : [...chosen, one];
