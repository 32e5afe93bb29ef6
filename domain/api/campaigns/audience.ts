/** Describes who receives a campaign. The recipients are chosen when the campaign is sent. */

export type AudienceRule =
  | { type: "all_contacts" }
  /** Ids of statuses. One of them is enough. */
  | { type: "status"; op?: "is" | "is_not"; value: string[] }
  /** The name of a tag. */
  | { type: "tag"; op?: "has" | "has_not"; value: string }
  /** The id of an earlier campaign. Finds people who received it and didn't open it, if opens were tracked. */
  | { type: "campaign"; op: "not_opened"; value: string };

/** If both lists are filled, both must match. If both are empty, nobody is chosen. */
export interface AudienceFilter {
  all?: AudienceRule[];
  any?: AudienceRule[];
  /** Ids of contacts who are added, even if they match no rule. */
  include_contacts?: string[];
}

/** Returns the rules without the contacts that were added by name, or by a workflow. */
export const rulesOf = (filter: AudienceFilter | null | undefined) => ({
  all: filter?.all ?? [],
  any: filter?.any ?? [],
});

export interface AudiencePerson {
  first_name: string | null;
  last_name: string | null;
  email: string | null;
  phone: string | null;
}

export interface AudiencePreview {
  /** Leaves out people who can't be reached on the channel or have opted out. */
  count: number;
  /** Three of the people. */
  sample: AudiencePerson[];
}

export interface RecipientsAdded {
  added: number;
  /** Contacts that no longer exist. */
  skipped: number;
}
