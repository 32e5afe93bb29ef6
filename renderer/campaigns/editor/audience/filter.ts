/** The simple audiences that the editor and the wizard offer. */
import type { AudienceFilter } from "../../../../domain/api/campaigns/audience.ts";

export type AudienceMode = "all" | "tag" | "status";

export interface AudienceChoice {
  mode: AudienceMode;
  /** The names of the tags. */
  tags: string[];
  /** The ids of the statuses. */
  statuses: string[];
}

export interface ReadAudience extends Omit<AudienceChoice, "mode"> {
  /** "named" means only contacts that were added by name. "custom" means rules that the editor doesn't offer. */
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
  // A single rule means the same in both lists.
  if (rules.length === 1 || all.length === 0) {
    const [rule] = rules;
    if (rules.length === 1 && rule?.type === "all_contacts") return read("all");
    if (rules.length === 1 && rule?.type === "status" && rule.op !== "is_not") {
      return read("status", { statuses: rule.value });
    }
    const tags = rules.flatMap((entry) =>
      entry.type === "tag" && entry.op !== "has_not" ? entry.value : [],
    );
    if (tags.length === rules.length) return read("tag", { tags });
  }
  return read("custom");
}

/** Keeps contacts that were added by name. */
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

export function missingIn({ mode, tags, statuses }: AudienceChoice): string | null {
  if (mode === "tag" && tags.length === 0) return "Pick at least one tag.";
  if (mode === "status" && statuses.length === 0) return "Pick at least one status.";
  return null;
}

export const toggled = (chosen: readonly string[], value: string): string[] =>
  chosen.includes(value) ? chosen.filter((other) => other !== value) : [...chosen, value];
