/** Whom a campaign goes to. Who that is is worked out when it is sent. */

export type AudienceRule =
  | { type: "all_contacts" }
  /** In any of them, by their ids. */
  | { type: "status"; op?: "is" | "is_not"; value: string[] }
  /** By its name. */
  | { type: "tag"; op?: "has" | "has_not"; value: string }
  /** Got the campaign of this id, which could tell who opens it, and didn't. */
  | { type: "campaign"; op: "not_opened"; value: string };

/** Both lists count where both are filled; neither is nobody. */
export interface AudienceFilter {
  all?: AudienceRule[];
  /** At least one of them. */
  any?: AudienceRule[];
  /** Contacts by name, on top of the rules. */
  include_contacts?: string[];
}

export interface AudiencePerson {
  first_name: string | null;
  last_name: string | null;
  email: string | null;
  phone: string | null;
}

export interface AudiencePreview {
  /** Without those who can't be reached that way or don't want to be. */
  count: number;
  /** Three of them. */
  sample: AudiencePerson[];
}

export interface RecipientsAdded {
  added: number;
  /** Contacts that are gone. */
  skipped: number;
}
