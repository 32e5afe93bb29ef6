/** Whom a message to many goes to. The service is given the contacts; how they were chosen stays here. */
import type { PickedContact } from "../../../../bridge/contract/contacts.ts";
import { smsPhoneOf } from "../../../../domain/phone.ts";
import { parseTimestamp } from "../../../ui/dates.ts";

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

export interface AudiencePreset {
  id: string;
  name: string;
  description: (channel: Channel) => string;
  holds: (contact: PickedContact) => boolean;
}

const COLD_AFTER_MS = 30 * 24 * 60 * 60 * 1000;

export const hasTagNamed = (contact: PickedContact, name: string): boolean =>
  contact.tags.some((tag) => tag.name === name);

const isCold = ({ last_contacted_at }: PickedContact) => {
  const last = parseTimestamp(last_contacted_at);
  return last === null || Date.now() - last >= COLD_AFTER_MS;
};

export const audiencePresets: readonly AudiencePreset[] = [
  {
    id: "all",
    name: "All contacts",
    description: (channel) =>
      channel === "phone" ? "Everyone with a phone number" : "Everyone with an email address",
    holds: () => true,
  },
  {
    id: "priority",
    name: "Priority contacts",
    description: () => 'Tagged "priority"',
    holds: (contact) => hasTagNamed(contact, "priority"),
  },
  {
    id: "leads",
    name: "Active leads",
    description: () => 'Tagged "lead"',
    holds: (contact) => hasTagNamed(contact, "lead"),
  },
  {
    id: "cold",
    name: "Cold leads · 30d",
    description: () => 'Tagged "lead", no contact in 30+ days',
    holds: (contact) => hasTagNamed(contact, "lead") && isCold(contact),
  },
];

export const isReachableOn = (contact: PickedContact, channel: Channel): boolean =>
  Boolean(channel === "phone" ? smsPhoneOf(contact) : contact.email);

/** In the order of the contacts, without those whom the channel can't reach. */
export function resolveAudience(
  audience: Audience,
  contacts: readonly PickedContact[],
  channel: Channel,
): PickedContact[] {
  const holds = membershipOf(audience);
  return contacts.filter((contact) => isReachableOn(contact, channel) && holds(contact));
}

function membershipOf(audience: Audience): (contact: PickedContact) => boolean {
  switch (audience.kind) {
    case "preset":
      return audiencePresets.find(({ id }) => id === audience.id)?.holds ?? (() => false);
    case "tags": {
      const wanted = new Set(audience.tagIds);
      return ({ tags }) => tags.some(({ id }) => wanted.has(id));
    }
    case "filter":
      return (contact) => hasTagNamed(contact, audience.tagName);
    default: {
      const wanted = new Set(audience.contactIds);
      return ({ id }) => wanted.has(id);
    }
  }
}

export function audienceLabel(audience: Audience): string {
  switch (audience.kind) {
    case "selected":
      return "Selected contacts";
    case "preset":
      return audiencePresets.find(({ id }) => id === audience.id)?.name ?? "Audience";
    case "tags":
      return audience.tagIds.length === 1 ? "By tag" : `By ${audience.tagIds.length} tags`;
    case "filter":
      return "From current filter";
    case "manual":
      return "Manual selection";
  }
}

/** The tag by which the page under the dialog is filtered. */
export function currentTagFilter(search: string): string | null {
  const tag = new URLSearchParams(search).get("tag");
  return tag && tag !== "all" ? tag : null;
}
