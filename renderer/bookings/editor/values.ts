/** The values of the meeting type editor, and the fields that it sends to the service. */
import { addDays } from "date-fns";
import type {
  Availability,
  DateOverride,
  IntakeQuestion,
  MeetingLocation,
  MeetingType,
  MeetingTypeFields,
} from "../../../domain/api/calendar.ts";
import {
  createsLink,
  validateDateOverrides,
  validateExtraHours,
  validateIntakeQuestions,
} from "../../../domain/meetings.ts";
import { foldText } from "../../../domain/text.ts";
import { shopZone } from "../../api/whole-days.ts";
import { formatLocalDate } from "../../ui/durations.ts";

export const DURATIONS = [15, 30, 45, 60, 75, 90, 120];

export interface EditorValues {
  name: string;
  slug: string;
  /** True once the user has changed the slug. Until then it follows the name. */
  slugIsOwn: boolean;
  description: string;
  duration_min: number;
  /** The typed text, if the length isn't one of `DURATIONS`. */
  customLength: string | null;
  buffer_min: number;
  min_notice_hours: number;
  max_advance_days: number;
  availability: Required<Availability>;
  location_type: MeetingLocation;
  location: string;
  reminder_sms_hours: number[];
  status_id: string | null;
  intake_questions: IntakeQuestion[];
}

export function valuesOf(type: MeetingType | null): EditorValues {
  const length = type?.duration_min ?? 30;
  return {
    name: type?.name ?? "",
    slug: type?.slug ?? "",
    slugIsOwn: type !== null,
    description: type?.description ?? "",
    duration_min: length,
    customLength: DURATIONS.includes(length) ? null : String(length),
    buffer_min: type?.buffer_min ?? 0,
    min_notice_hours: type?.min_notice_hours ?? 2,
    max_advance_days: type?.max_advance_days ?? 60,
    availability: {
      days: [1, 2, 3, 4, 5],
      start: "09:00",
      end: "17:00",
      timezone: shopZone(),
      extra_windows: [],
      overrides: [],
      ...type?.availability,
    },
    location_type: type?.location_type ?? "video",
    location: type?.location ?? "",
    reminder_sms_hours: type?.reminder_sms_hours ?? [24, 1],
    status_id: type?.status_id ?? null,
    intake_questions: type?.intake_questions ?? [],
  };
}

export function withName(values: EditorValues, name: string): EditorValues {
  return { ...values, name, ...(!values.slugIsOwn && { slug: slugFrom(name) }) };
}

const slugFrom = (name: string): string =>
  foldText(name)
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 32);

/** Rounds the typed minutes and keeps them within the limits. Returns `fallback` for anything else. */
export function parseLength(text: string, fallback: number): number {
  const minutes = Math.round(Number(text));
  if (!text.trim() || !Number.isFinite(minutes) || minutes <= 0) return fallback;
  return Math.min(480, Math.max(5, minutes));
}

/** Returns the first problem that keeps the form from being saved. */
export function problemOf(values: EditorValues): string | undefined {
  const { name, slug, availability, intake_questions } = values;
  if (!name.trim()) return "Name is required.";
  if (!slug.trim()) return "Slug is required.";
  if (!/^[a-z0-9][a-z0-9-]{0,31}$/.test(slug)) {
    return "Slug must be 1-32 lowercase letters/numbers/dashes.";
  }
  if (availability.days.length === 0) return "Pick at least one available day.";
  return (
    validateExtraHours(availability.extra_windows) ??
    validateDateOverrides(availability.overrides) ??
    validateIntakeQuestions(intake_questions)
  );
}

export function fieldsOf(values: EditorValues): MeetingTypeFields {
  const { slugIsOwn: _, customLength, duration_min, location_type, ...fields } = values;
  return {
    ...fields,
    name: fields.name.trim(),
    slug: fields.slug.trim(),
    description: fields.description.trim() || null,
    duration_min: customLength === null ? duration_min : parseLength(customLength, duration_min),
    location_type,
    location: createsLink(location_type) ? null : fields.location.trim() || null,
    intake_questions: fields.intake_questions.map((question) => ({
      ...question,
      label: question.label.trim(),
    })),
  };
}

/** Returns the day after the last one in the list, or tomorrow. */
export function nextOverride(overrides: readonly DateOverride[], today: string): DateOverride {
  const last = [today, ...overrides.map(({ date }) => date)].sort().at(-1);
  return { date: formatLocalDate(addDays(`${last}T12:00`, 1)) };
}
