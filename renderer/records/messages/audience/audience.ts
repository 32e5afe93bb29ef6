/** Labels for the audiences of a bulk message. */
import type { Audience, Channel } from "../../../../domain/audience.ts";

interface PresetWords {
  id: string;
  name: string;
  description: (channel: Channel) => string;
}

export const audiencePresets: readonly PresetWords[] = [
  {
    id: "all",
    name: "All contacts",
    description: (channel) =>
      channel === "phone" ? "Everyone with a phone number" : "Everyone with an email address",
  },
  { id: "priority", name: "Priority contacts", description: () => 'Tagged "priority"' },
  { id: "leads", name: "Active leads", description: () => 'Tagged "lead"' },
  {
    id: "cold",
    name: "Cold leads · 30d",
    description: () => 'Tagged "lead", no contact in 30+ days',
  },
];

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

/** The tag filter of the page behind the dialog. */
export function currentTagFilter(search: string): string | null {
  const tag = new URLSearchParams(search).get("tag");
  return tag && tag !== "all" ? tag : null;
}
