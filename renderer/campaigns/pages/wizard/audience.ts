/** Whom a new campaign goes to: by rules, or exactly those who were picked. */
import type { AudienceFilter } from "../../../../domain/api/campaigns/audience.ts";
import type { CampaignTemplate } from "../../../../domain/api/campaigns/campaigns.ts";
import {
  type AudienceChoice,
  type AudienceMode,
  filterOf,
  missingIn,
} from "../../editor/audience/filter.ts";

export interface Wanted extends Omit<AudienceChoice, "mode"> {
  mode: AudienceMode | "contacts";
  /** By id. */
  contacts: string[];
}

export const EVERYBODY: Wanted = { mode: "all", tags: [], statuses: [], contacts: [] };

/** Of a template, only one tag or the statuses are taken over. */
export function wantedBy({ audience_filter }: CampaignTemplate, before: Wanted): Wanted {
  for (const rule of audience_filter?.all ?? []) {
    if (rule.type === "tag" && rule.value) return { ...before, mode: "tag", tags: [rule.value] };
    if (rule.type === "status") return { ...before, mode: "status", statuses: rule.value };
  }
  return { ...before, mode: "all" };
}

export function filterFor({ mode, contacts, ...chosen }: Wanted): AudienceFilter {
  if (mode === "contacts") return { all: [], include_contacts: contacts };
  return filterOf({ ...chosen, mode });
}

export function missingFor(wanted: Wanted): string | null {
  const { mode, contacts } = wanted;
  if (mode !== "contacts") return missingIn({ ...wanted, mode });
  return contacts.length === 0 ? "Pick at least one contact." : null;
}
