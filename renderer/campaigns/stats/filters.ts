/** The results that a recipient can have. The statistics and the list of recipients use the same filters. */
import type {
  CampaignCounts,
  CampaignRecipient,
  RecipientFilter,
} from "../../../domain/api/campaigns/recipients.ts";
import { parseTimestamp } from "../../ui/dates.ts";
import type { Tone } from "../../ui/pill.tsx";

export type RecipientKey = RecipientFilter | "all";

interface Filter {
  key: RecipientKey;
  label: string;
  count: (counts: CampaignCounts) => number;
  /** Whether the percentage of recipients is shown, too. */
  isShare?: boolean;
}

export const RECIPIENT_FILTERS: readonly Filter[] = [
  { key: "all", label: "Recipients", count: ({ recipients }) => recipients },
  { key: "sent", label: "Sent", count: ({ sent, delivered }) => sent + delivered },
  { key: "opened", label: "Opened", count: (of) => of.opened_unique, isShare: true },
  { key: "clicked", label: "Clicked", count: (of) => of.clicked_unique, isShare: true },
  { key: "bounced", label: "Bounced", count: ({ bounced }) => bounced },
  { key: "unsubscribed", label: "Unsubscribed", count: ({ unsubscribed }) => unsubscribed },
  { key: "replied", label: "Replied", count: ({ replied }) => replied },
  { key: "failed", label: "Failed", count: ({ failed }) => failed },
];

/** A recipient shows the first of these that has happened. */
const OUTCOMES = [
  ["failed", "danger"],
  ["bounced", "danger"],
  ["unsubscribed", "warning"],
  ["clicked", "success"],
  ["opened", "success"],
  ["replied", "success"],
  ["delivered", "info"],
  ["sent", "info"],
] as const satisfies [string, Tone][];

export function outcomeOf(recipient: CampaignRecipient): [word: string, tone: Tone] {
  const outcome = OUTCOMES.find(([what]) => recipient[`${what}_at`]);
  return outcome ?? [recipient.status, "neutral"];
}

const SPANS = [
  [60, 1, "s"],
  [3_600, 60, "m"],
  [86_400, 3_600, "h"],
  [7 * 86_400, 86_400, "d"],
] as const;

/** "5m ago". Returns null if there is no time. */
export function shortTimeAgo(stored: string | null, now = Date.now()): string | null {
  const time = parseTimestamp(stored);
  if (time === null) return null;
  const seconds = Math.floor((now - time) / 1_000);
  if (seconds < 0) return "just now";
  const span = SPANS.find(([below]) => seconds < below);
  if (!span) return new Date(time).toLocaleDateString();
  return `${Math.floor(seconds / span[1])}${span[2]} ago`;
}
