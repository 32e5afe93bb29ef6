/** Contacts, their consent and addresses. */
import type {
  BulkChange,
  BulkUpdateReply,
  ConsentBody,
  ConsentChannel,
  ConsentMap,
  Contact,
  ContactFields,
  DuplicateGroup,
  MergeReply,
} from "../../domain/api/contacts.ts";
import type { Audience, Channel, Reach } from "../../domain/audience.ts";
import type { BulkDeleteResult } from "../bulk-delete.ts";
import { group, passed, request } from "../operation.ts";
import { addressGroup } from "./records.ts";

export type { Contact };

/** A contact as pickers and audiences need it. */
export type PickedContact = Pick<
  Contact,
  | "id"
  | "first_name"
  | "last_name"
  | "email"
  | "phone"
  | "phone_secondary"
  | "primary_phone"
  | "company_id"
  | "company_name"
  | "city"
  | "avatar_color"
  | "last_contacted_at"
  | "deal_value_cents"
  | "tags"
  | "status"
  | "status_id"
>;

export type FoundContact = Pick<
  Contact,
  | "id"
  | "first_name"
  | "last_name"
  | "phone"
  | "phone_secondary"
  | "primary_phone"
  | "email"
  | "avatar_color"
  | "company_id"
>;

/** A contact as a picker offers it. */
export type OfferedContact = FoundContact & Pick<Contact, "company_name">;

/** Where no limit is asked for. The search finds the others, too. */
export const MOST_LISTED = 50_000;

export interface ContactListOptions {
  /** Only contacts with this tag; the id goes before the name. */
  tagId?: string;
  tagName?: string;
  companyId?: string;
  /** Each of its words must be found in a name, the e-mail, the position, an address or a phone number. */
  query?: string;
  /** A column such as "city", or "company", "tags" or "value"; any other text sorts by name. */
  orderBy?: string;
  /** Ascending, unless it is "desc". Blanks stand last either way. */
  orderDir?: string;
  limit?: number;
  offset?: number;
}

export interface DuplicateProbe {
  email?: string | null;
  phone?: string | null;
  excludeId?: string | null;
}

export const contacts = group("contacts", {
  list: request<(options?: ContactListOptions) => Contact[]>(),
  get: request<(id: string) => Contact | null>(),
  create: passed<(fields: ContactFields) => Contact>("POST /contacts", "contact"),
  /**
   * `before` has what the user began from. Fields that somebody else has changed since are refused with the code
   * "CHANGED", and the error's `present` has what stands there now; nothing is saved then.
   */
  update: request<(id: string, patch: ContactFields, before: ContactFields) => Contact | null>(),
  delete: passed<(id: string) => void>("DELETE /contacts/:id"),
  bulkDelete: request<(ids: string[]) => BulkDeleteResult>(),
  /** At most 20, by name. */
  search: request<(text: string) => FoundContact[]>(),
  /** For choosing one while typing: the best 50. Without a text, the first by name. */
  pick: request<(text?: string, reachedBy?: Channel) => OfferedContact[]>(),
  pickerList: request<() => PickedContact[]>(),
  /** The ids of an audience, without those whom the channel can't reach, in the order of the list. */
  audience: request<(channel: Channel, audience: Audience) => string[]>(),
  /** Of the presets. */
  audienceReach: request<(channel: Channel) => Reach>(),
  tagReach: request<(channel: Channel) => Reach>(),
  count: request<() => number>(),
  /** Contacts with this e-mail address or phone number, at most 25. */
  findDuplicates: request<(probe: DuplicateProbe) => Contact[]>(),
  duplicateGroups: passed<() => DuplicateGroup[]>("GET /contacts/duplicate-groups", "groups"),
  bulkUpdate: request<(ids: string[], change: BulkChange) => { ok: true } & BulkUpdateReply>(),
  /** Merges the others into the first, for good. */
  merge: passed<(keepId: string, mergeIds: string[]) => MergeReply>(
    "POST /contacts/merge {keep_id, merge_ids}",
  ),
});

/** Each answers the contact's records by channel. */
export const contactConsent = group("contact-consent", {
  get: passed<(contactId: string) => ConsentMap>("GET /contacts/:id/consent", "consent"),
  set: passed<(contactId: string, record: ConsentBody) => ConsentMap>(
    "PUT /contacts/:id/consent",
    "consent",
  ),
  clear: passed<(contactId: string, channel: ConsentChannel) => ConsentMap>(
    "DELETE /contacts/:id/consent?channel",
    "consent",
  ),
});

export const contactAddresses = addressGroup("contact-addresses");
