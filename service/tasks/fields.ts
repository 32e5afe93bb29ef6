/** What a request may write to a task, field by field. */
import { z } from "zod";
import { REPEAT_PRESETS } from "../../domain/recurrence.ts";
import { text } from "../http/read.ts";

/** Kept in one form, so that times compare as texts. */
export const time = text(60).transform((value, context) => {
  try {
    const { epochMilliseconds } = Temporal.Instant.from(value);
    const iso = new Date(epochMilliseconds).toISOString();
    if (iso >= "1900" && iso < "2200") return iso;
  } catch {}
  context.addIssue("is not a date and time such as 2027-03-08T14:00:00Z");
  return z.NEVER;
});
const when = time.nullish();

const date = z.iso.date("is not a date such as 2027-03-08").nullish();
const flag = z.union([z.boolean(), z.number()]).nullish();
const id = text(100).nullish();

const fields = z.object({
  title: text(1_000).trim().min(1, "must not be empty"),
  notes: text(200_000).nullish(),
  description: text(200_000).nullish(),
  kind: z.enum(["task", "event", "meeting"]).nullish(),
  due_at: when,
  end_at: when,
  location: text(2_000).nullish(),
  is_done: flag,
  completed_at: when,
  is_priority: flag,
  priority: z.literal([0, 1]).nullish(),
  color_id: text(2)
    .regex(/^([1-9]|1[01])$/, "is not one of the colours 1 to 11")
    .nullish(),
  contact_id: id,
  company_id: id,
  deal_id: id,
  recurrence: z.enum(REPEAT_PRESETS).nullish(),
  recurrence_root: id,
  recurrence_end_date: date,
  recurrence_exceptions: text(1_000_000).nullish(),
  notified_at: when,
});

export const newTask = fields.extend({
  reminder_sms_hours: z.array(z.number().int().min(1).max(8_760)).max(10).optional(),
});
export const taskPatch = fields.partial();
