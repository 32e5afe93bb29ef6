/** The fields of a task that a request may write. */
import { z } from "zod";
import type { TaskBefore, TaskFields } from "../../domain/api/tasks.ts";
import { TASK_FIELDS } from "../../domain/fields/tasks.ts";
import { isZone } from "../../domain/zones.ts";
import { prose, text } from "../core/http/read.ts";
import { beforeSchema } from "../core/records/changes.ts";
import { fieldSchemas } from "../core/records/request-schemas.ts";

const flag = z.union([z.boolean(), z.number()]).nullish();

const fields = z.object({
  ...fieldSchemas(TASK_FIELDS),
  description: prose(TASK_FIELDS.notes.maxLength),
  kind: z.enum(["task", "event", "meeting"]).nullish(),
  is_done: flag,
  is_priority: flag,
  priority: z.literal([0, 1]).nullish(),
  timezone: text(100).refine(isZone, "is not a time zone").optional(),
});
const hours = z.array(z.number().int().min(1).max(8_760)).max(10);

// `fieldSchemas` loses the exact types, so they are named here.
export const newTask = fields.extend({
  reminder_sms_hours: hours.optional(),
}) as unknown as z.ZodType<TaskFields & { title: string }>;

const { title, notes, location, due_at, end_at, color_id, contact_id, company_id } = TASK_FIELDS;
const texts = { title, notes, location, due_at, end_at };
const began = z.object(fieldSchemas({ ...texts, color_id, contact_id, company_id }));
export const taskPatch = fields
  .partial()
  .extend({ before: beforeSchema(began) }) as unknown as z.ZodType<
  TaskFields & { before?: TaskBefore }
>;
