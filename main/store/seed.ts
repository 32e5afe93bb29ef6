/** What a new installation starts with. The templates and views reach the account with their first listing. */
import type { DatabaseSync } from "node:sqlite";

const STAGES = [
  ["New", 1, "#94A3B8", 0, 0],
  ["Qualified", 2, "#0EA5E9", 0, 0],
  ["Proposal sent", 3, "#8B5CF6", 0, 0],
  ["Negotiation", 4, "#F59E0B", 0, 0],
  ["Won", 5, "#10B981", 1, 0],
] as const;

const PINNED_TAGS = [
  ["client", "green"],
  ["lead", "blue"],
  ["prospect", "neutral"],
  ["priority", "accent"],
  ["referral", "neutral"],
] as const;

const SMS_TEMPLATES = [
  [
    "Initial outreach",
    "Hi {{first_name}}, my name's {{my_name}}. We don't know each other but I've been working hard on a project I think you might be interested in. Mind if I share?",
  ],
  [
    "Follow-up · 3 days",
    "Hey {{first_name}}, just wanted to bump my last message in case it got buried. No pressure either way.",
  ],
  [
    "Warm check-in",
    "Hi {{first_name}}, hope things are going well. Just thinking of you — let me know if there's anything I can help with.",
  ],
  ["Thank you", "Thanks {{first_name}}, really appreciate it. Talk soon."],
] as const;

const SAVED_VIEWS = [
  ["Priority clients", "#F59E0B", "seed-priority", ["High Priority"]],
  ["Active leads", "#0EA5E9", "seed-leads", ["Lead", "Hot", "Warm"]],
] as const;

export function seed(db: DatabaseSync): void {
  const stage = db.prepare(
    "INSERT OR IGNORE INTO deal_stages (name, position, color, is_won, is_lost) VALUES (?, ?, ?, ?, ?)",
  );
  for (const row of STAGES) stage.run(...row);

  const tag = db.prepare(
    "INSERT OR IGNORE INTO tags (name, color, is_pinned, position) VALUES (?, ?, 1, ?)",
  );
  PINNED_TAGS.forEach(([name, color], i) => void tag.run(name, color, i + 1));

  const template = db.prepare("INSERT OR IGNORE INTO sms_templates (name, body) VALUES (?, ?)");
  for (const row of SMS_TEMPLATES) template.run(...row);
}

export function seedSavedViews(db: DatabaseSync): void {
  const view = db.prepare(
    "INSERT OR IGNORE INTO saved_views (entity, name, color, filter_json, position) VALUES ('contacts', ?, ?, ?, ?)",
  );
  SAVED_VIEWS.forEach(([name, color, id, value], i) => {
    const conditions = [{ id, fieldKey: "tags", operator: "in", value }];
    view.run(name, color, JSON.stringify({ conditions }), i + 1);
  });
}

/** Pins the seeded tags of installations that are older than pinning. */
export function pinSeededTags(db: DatabaseSync): void {
  const pin = db.prepare(
    "UPDATE tags SET is_pinned = 1, position = ? WHERE name = ? AND is_pinned = 0",
  );
  PINNED_TAGS.forEach(([name], i) => void pin.run(i + 1, name));
}
