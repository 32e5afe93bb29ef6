import type { DatabaseSync } from "node:sqlite";
import { FIRST_TEMPLATES, FIRST_VIEWS } from "../../domain/first-records.ts";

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
  for (const { name, body } of FIRST_TEMPLATES) template.run(name, body);
}

export function seedSavedViews(db: DatabaseSync): void {
  const view = db.prepare(
    "INSERT OR IGNORE INTO saved_views (entity, name, color, filter_json, position) VALUES ('contacts', ?, ?, ?, ?)",
  );
  for (const { name, color, filter_json, position } of FIRST_VIEWS) {
    view.run(name, color, filter_json, position);
  }
}

/** Pins the first tags of older installations, which couldn't pin tags. */
export function pinSeededTags(db: DatabaseSync): void {
  const pin = db.prepare(
    "UPDATE tags SET is_pinned = 1, position = ? WHERE name = ? AND is_pinned = 0",
  );
  PINNED_TAGS.forEach(([name], i) => void pin.run(i + 1, name));
}
