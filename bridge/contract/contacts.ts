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
import type { Audience, AudienceCounts, Channel } from "../../domain/audience.ts";
import type { BulkDeleteResult } from "../bulk-delete.ts";
import { forward, group, request } from "../operation.ts";
import { addressGroup } from "./records.ts";

export type { Contact };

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

export type OfferedContact = FoundContact & Pick<Contact, "company_name">;

/** The default limit of `list`. The search finds the others, too. */
export const MAX_LISTED = 50_000;

export interface ContactListOptions {
  /** With an id, the name is ignored. */
  tagId?: string;
  tagName?: string;
  companyId?: string;
  /** Each word must be in a name, the email, the position, an address or a phone number. */
  query?: string;
  /** A column such as "city", or "company", "tags" or "value"; any other text sorts by name. */
  orderBy?: string;
  /** Ascending, unless it is "desc". Empty values always come last. */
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
  create: forward<(fields: ContactFields) => Contact>("POST /contacts", "contact"),
  /**
   * `before` has the values before the user's change. If somebody else has changed the same fields since, nothing is
   * saved: the error has the code "CHANGED", and the present values in `present`.
   */
  update: request<(id: string, patch: ContactFields, before: ContactFields) => Contact | null>(),
  delete: forward<(id: string) => void>("DELETE /contacts/:id"),
  bulkDelete: request<(ids: string[]) => BulkDeleteResult>(),
  /** At most 20, by name. */
  search: request<(text: string) => FoundContact[]>(),
  /** The 50 best matches. Without a text, the first ones by name. */
  pick: request<(text?: string, reachedBy?: Channel) => OfferedContact[]>(),
  pickerList: request<() => PickedContact[]>(),
  /** In the order of the list, without contacts whom the channel can't reach. */
  audience: request<(channel: Channel, audience: Audience) => string[]>(),
  /** Counts whom each preset reaches. */
  audienceReach: request<(channel: Channel) => AudienceCounts>(),
  tagReach: request<(channel: Channel) => AudienceCounts>(),
  count: request<() => number>(),
  /** At most 25. */
  findDuplicates: request<(probe: DuplicateProbe) => Contact[]>(),
  duplicateGroups: forward<() => DuplicateGroup[]>("GET /contacts/duplicate-groups", "groups"),
  bulkUpdate: request<(ids: string[], change: BulkChange) => { ok: true } & BulkUpdateReply>(),
  /** Merges the others into the first. This can't be undone. */
  merge: forward<(keepId: string, mergeIds: string[]) => MergeReply>(
    "POST /contacts/merge {keep_id, merge_ids}",
  ),
});

export const contactConsent = group("contact-consent", {
  get: forward<(contactId: string) => ConsentMap>("GET /contacts/:id/consent", "consent"),
  set: forward<(contactId: string, record: ConsentBody) => ConsentMap>(
    "PUT /contacts/:id/consent",
    "consent",
  ),
  clear: forward<(contactId: string, channel: ConsentChannel) => ConsentMap>(
    "DELETE /contacts/:id/consent?channel",
    "consent",
  ),
});

export const contactAddresses = addressGroup("contact-addresses");
