import type { AudienceFilter } from "../../../../domain/api/campaigns/audience.ts";
import type { CampaignTemplate } from "../../../../domain/api/campaigns/campaigns.ts";
import {
  type AudienceChoice,
  type AudienceMode,
  filterOf,
  missingIn,
} from "../../editor/audience/filter.ts";

export interface NewAudience extends Omit<AudienceChoice, "mode"> {
  mode: AudienceMode | "contacts";
  /** The ids of the contacts. */
  contacts: string[];
}

export const EVERYBODY: NewAudience = { mode: "all", tags: [], statuses: [], contacts: [] };

/** Takes only one tag or the statuses from a template. */
export function audienceFrom(
  { audience_filter }: CampaignTemplate,
  before: NewAudience,
): NewAudience {
  for (const rule of audience_filter?.all ?? []) {
    if (rule.type === "tag" && rule.value) return { ...before, mode: "tag", tags: [rule.value] };
    if (rule.type === "status") return { ...before, mode: "status", statuses: rule.value };
  }
  return { ...before, mode: "all" };
}

export function filterFor({ mode, contacts, ...chosen }: NewAudience): AudienceFilter {
  if (mode === "contacts") return { all: [], include_contacts: contacts };
  return filterOf({ ...chosen, mode });
}

export function missingFor(audience: NewAudience): string | null {
  const { mode, contacts } = audience;
  if (mode !== "contacts") return missingIn({ ...audience, mode });
  return contacts.length === 0 ? "Pick at least one contact." : null;
}
