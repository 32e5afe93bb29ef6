/** Labels for the triggers of workflows. `events.ts` has the events. */
import type { TriggerType } from "../api/workflows.ts";

interface Trigger {
  type: TriggerType;
  label: string;
  tone: "accent" | "info" | "red" | "stone";
}

export const triggerTypeCatalog: readonly Trigger[] = [
  { type: "entity_event", label: "When something happens", tone: "accent" },
  { type: "scheduled", label: "On a schedule", tone: "info" },
  { type: "inbound_webhook", label: "Inbound webhook arrives", tone: "red" },
  { type: "manual", label: "I run it manually", tone: "stone" },
];

export const TRIGGER_TYPE_LABELS: Readonly<Record<TriggerType, string>> = {
  entity_event: "When something happens",
  scheduled: "On a schedule",
  inbound_webhook: "When an inbound webhook arrives",
  manual: "When I run it manually",
};

/** A workflow starts for at most this many contacts at once, because 500 texts fill the daily limit for three days. */
export const MAX_CONTACTS_TOGETHER = 500;

/** Turns "deal.stage_changed" into "Deal stage changed". */
export function formatEventName(name: string): string {
  const [what = "", happened = ""] = name.split(".");
  const first = what === "sms" ? "SMS" : what.charAt(0).toUpperCase() + what.slice(1);
  return `${first} ${happened.replaceAll("_", " ")}`.trim();
}

/** Prepares an event's name for the middle of a sentence. */
export const lowerFirstUnlessSms = (text: string): string =>
  text.startsWith("SMS") ? text : text.charAt(0).toLowerCase() + text.slice(1);
