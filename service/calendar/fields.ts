/** The fields of a meeting type that a request may write. */
import { z } from "zod";
import { ANSWER_TYPES, type Hours, type MeetingTypeFields } from "../../domain/api/calendar.ts";
import {
  MAX_EXTRA_HOURS,
  MAX_OVERRIDES,
  MAX_QUESTIONS,
  MEETING_LOCATIONS,
  validateDateOverrides,
  validateExtraHours,
  validateIntakeQuestions,
} from "../../domain/meetings.ts";
import { isZone } from "../../domain/zones.ts";
import { line, name, prose, text } from "../core/http/read.ts";
import { withBefore } from "../core/records/changes.ts";

/** The editor sends an empty text for a missing time. */
const clock = z
  .string()
  .regex(/^([01]\d|2[0-3]):[0-5]\d$|^$/, "is not a time such as 09:00")
  .optional();

const hours = z.object({ start: clock.default(""), end: clock.default("") });

const week = z.object({
  days: z
    .array(z.number().int().min(0).max(6))
    .min(1, "needs at least one day")
    .transform((days) => [...new Set(days)].sort()),
  start: clock.pipe(z.string().min(1, "is missing")),
  end: clock.pipe(z.string().min(1, "is missing")),
  timezone: text(100).trim().refine(isZone, "is not a time zone such as America/Toronto"),
  extra_windows: checked(z.array(hours).max(MAX_EXTRA_HOURS), validateExtraHours).default([]),
  overrides: checked(
    z
      .array(z.object({ date: z.iso.date("is not a date"), start: clock, end: clock }))
      .max(MAX_OVERRIDES, `holds more than ${MAX_OVERRIDES} dates`),
    validateDateOverrides,
  ).default([]),
});

export const availability = checked(week, ({ start, end }: Hours) =>
  start === end ? "The hours start and end at the same time." : undefined,
);

// Further fields of a question are kept.
export const questions = checked(
  z
    .array(
      z.looseObject({ label: text(200).trim(), type: z.enum(ANSWER_TYPES), required: z.boolean() }),
    )
    .max(MAX_QUESTIONS, `holds more than ${MAX_QUESTIONS} questions`),
  validateIntakeQuestions,
);

export const reminderHours = z.array(z.number().int().min(1).max(8_760)).max(10);

const fields = z.object({
  name: name(200),
  slug: text(100)
    .trim()
    .toLowerCase()
    .regex(/^[a-z0-9][a-z0-9-]{0,31}$/, "must be 1-32 lowercase letters/numbers/dashes"),
  description: prose(5_000),
  duration_min: z.number().int().min(5).max(480),
  buffer_min: z.number().int().min(0).max(480),
  min_notice_hours: z.number().int().min(0).max(8_760),
  max_advance_days: z.number().int().min(1).max(365),
  availability,
  location_type: z.enum(Object.keys(MEETING_LOCATIONS)).nullable(),
  location: line(),
  reminder_sms_hours: reminderHours,
  status_id: text(100).nullable(),
  intake_questions: questions,
  is_active: z.union([z.boolean(), z.literal([0, 1]).transform(Boolean)]),
});

/** Open times are computed from these, so they are checked in backups, too. */
export const { duration_min, buffer_min, min_notice_hours, max_advance_days } = fields.shape;

// TypeScript loses the types within `checked`, so they are named here.
export const newMeetingType = fields.partial().required({
  name: true,
  slug: true,
  availability: true,
}) as unknown as z.ZodType<NewMeetingType>;
export const meetingTypePatch = withBefore(fields.partial()) as unknown as z.ZodType<
  MeetingTypeFields & { before?: MeetingTypeFields }
>;

export type NewMeetingType = MeetingTypeFields &
  Required<Pick<MeetingTypeFields, "name" | "slug" | "availability">>;

/** Refuses with the same words as the editor. */
function checked<S extends z.ZodType>(
  schema: S,
  validate: (value: never) => string | undefined,
): S {
  return schema.superRefine((value, context) => {
    const fault = validate(value as never);
    if (fault) context.addIssue(fault.replace(/\.$/, ""));
  }) as S;
}
