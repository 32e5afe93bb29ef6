import { expect, test } from "vitest";
import type { CampaignRecipient } from "../../../domain/api/campaigns/recipients.ts";
import { outcomeOf, shortTimeAgo } from "./filters.ts";

test("a recipient shows only the most important event", () => {
  const shownEvent = (fields: Partial<CampaignRecipient>) =>
    outcomeOf({ status: "queued", ...fields } as CampaignRecipient)[0];
  const at = "2026-01-01T00:00:00Z";
  expect(shownEvent({ failed_at: at, opened_at: at })).toBe("failed");
  expect(shownEvent({ clicked_at: at, opened_at: at, sent_at: at })).toBe("clicked");
  expect(shownEvent({ status: "delivered" })).toBe("delivered");
});

test("times are shown in their largest unit, and as a date after a week", () => {
  const now = Date.parse("2024-05-09T10:00:00Z");
  const ago = (seconds: number) => shortTimeAgo(new Date(now - seconds * 1_000).toISOString(), now);
  expect([-5, 59, 60, 3_600, 86_400].map(ago)).toEqual([
    "just now",
    "59s ago",
    "1m ago",
    "1h ago",
    "1d ago",
  ]);
  expect(ago(7 * 86_400)).toBe(new Date("2024-05-02T10:00:00Z").toLocaleDateString());
  expect(shortTimeAgo(null)).toBeNull();
});
