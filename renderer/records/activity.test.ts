import { expect, test } from "vitest";
import { activityPage, describeActivity } from "./activity.ts";

const entry = (key: string, details?: object | string) => {
  const [entity_type = "", action = ""] = key.split(":");
  const metadata = typeof details === "string" ? details : JSON.stringify(details ?? null);
  return { entity_type, action, entity_id: "e1", metadata };
};

test.each([
  ["task:time_logged", { duration_sec: 3570 }, "Logged 1h"],
  ["task:time_logged", { duration_sec: 90 }, "Logged 2m"],
  ["task:time_logged", {}, "Logged 0m"],
  [
    "deal:time_logged",
    { duration_sec: 3900, description: "x".repeat(70) },
    `Logged 1h 5m — ${"x".repeat(59)}…`,
  ],
  ["contact:tag_removed", { source: "workflow" }, "Tag removed (automatically)"],
  ["contact:tag_applied", { tag_name: "VIP", source: "user" }, "Tag applied: VIP"],
  [
    "contact:campaign_sent",
    { newsletter: true, step_index: 2, campaign_name: "May", preview: "y".repeat(100) },
    `Newsletter sent (step 3) — May — "${"y".repeat(70)}…"`,
  ],
  ["contact:campaign_sent", { channel: "sms", step_index: 0 }, "Campaign text sent"],
  [
    "campaign:campaign_started",
    { newsletter: true, recipients: 20_000, campaign_name: "May" },
    "Newsletter sent off to 20,000 people — May",
  ],
  ["contact:campaign_scheduled", {}, "contact campaign_scheduled"],
  ["contact:merged", { name: "Ada", merged: ["Ben", "Cleo"] }, "Merged with Ben, Cleo"],
  ["contact:merged", {}, "Merged"],
  ["deal:stage_moved", {}, "Deal moved"],
  ["deal:lost", { title: "Stairs", reason: "Price" }, "Deal lost: Stairs — Price"],
  ["deal:stage_moved", { to_stage: "Won", title: "Stairs" }, "Deal moved → Won: Stairs"],
  [
    "call:received",
    { from: "+19055550172", duration: 75 },
    "Call received from +19055550172 · 1:15",
  ],
  ["invoice:reminder_sent", { days_overdue: -1 }, "Payment reminder sent · due in 1 day"],
  ["invoice:reminder_sent", { days_overdue: 0 }, "Payment reminder sent"],
  [
    "invoice:payment_recorded",
    { currency: "CAD", amount: "2,400.00", number: "INV-0088", settled: true },
    "Payment recorded · CAD 2,400.00 on INV-0088 — paid in full",
  ],
  ["document:document_signed", { signer_name: "Liam", title: "Lease" }, 'Liam signed "Lease"'],
  ["document:document_signed", {}, 'Signed "a document"'],
  ["contact:created", "no JSON", "Contact created"],
])("%s with %j reads %j", (key, details, sentence) => {
  expect(describeActivity(entry(key, details))).toBe(sentence);
});

test("reminders that were stopped say how to resume them", () => {
  const stopped = describeActivity(entry("invoice:reminder_stopped", { failures: 0 }));
  expect(stopped).toContain("stopped after repeated failed sends.");
});

test("an entry links to the contact or campaign it is about", () => {
  expect(activityPage(entry("contact:created"))).toBe("/contacts/e1");
  expect(activityPage(entry("deal:won", { contact_id: "c1" }))).toBe("/contacts/c1");
  expect(activityPage(entry("campaign:campaign_started"))).toBe("/campaigns/e1");
  expect(activityPage(entry("company:created", "no JSON"))).toBeNull();
});
