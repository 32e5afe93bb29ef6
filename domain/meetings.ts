/** Rules for meeting types, which the editor and the service both check. */
import type {
  Availability,
  DateOverride,
  Hours,
  IntakeQuestion,
  MeetingLocation,
} from "./api/calendar.ts";

export const MEETING_LOCATIONS = {
  video: { label: "Video call", placeholder: "Meeting link (Zoom, Google Meet…)" },
  "google-meet": { label: "Google Meet" },
  zoom: { label: "Zoom" },
  teams: { label: "Microsoft Teams" },
  phone: { label: "Phone call", placeholder: "Who calls whom (optional)" },
  "in-person": { label: "In person", placeholder: "Address" },
  custom: { label: "Other", placeholder: "Details" },
} satisfies Record<MeetingLocation, { label: string; placeholder?: string }>;

/** Whether each booking gets its own link, so that the user enters no details. */
export const createsLink = (location: MeetingLocation | null): boolean =>
  location === "google-meet" || location === "zoom" || location === "teams";

export const MEETING_REMINDERS: readonly { hours: number[]; label: string }[] = [
  { hours: [], label: "No reminders" },
  { hours: [1], label: "1 hour before" },
  { hours: [24], label: "24 hours before" },
  { hours: [24, 1], label: "24 hours + 1 hour" },
  { hours: [48, 24, 1], label: "2 days + 24h + 1h" },
];

export const MAX_EXTRA_HOURS = 4;
export const MAX_OVERRIDES = 200;
export const MAX_QUESTIONS = 10;

/** Returns the hours on a date: those that were set for it, or the usual ones of its weekday. */
export function hoursOn(availability: Availability, date: string): Hours[] {
  const { days, start, end, extra_windows = [], overrides = [] } = availability;
  const override = overrides.find((other) => other.date === date);
  if (override) {
    return override.start && override.end ? [{ start: override.start, end: override.end }] : [];
  }
  const isOpen = days.includes(Temporal.PlainDate.from(date).dayOfWeek % 7);
  return isOpen ? [{ start, end }, ...extra_windows] : [];
}

/** The three functions return a message about the first invalid entry, or undefined. */
export function validateExtraHours(blocks: readonly Hours[]): string | undefined {
  for (const { start, end } of blocks) {
    if (!start || !end) return "Give each extra block of hours a start and an end.";
    if (start === end) return "An extra block of hours starts and ends at the same time.";
  }
  return undefined;
}

export function validateDateOverrides(overrides: readonly DateOverride[]): string | undefined {
  const seen = new Set<string>();
  for (const { date, start, end } of overrides) {
    if (!/^\d{4}-\d\d-\d\d$/.test(date)) return "Every date override needs a date.";
    if (seen.has(date)) return `${date} is listed twice.`;
    seen.add(date);
    if (!start !== !end) return `Give ${date} both a start and an end time.`;
    if (start && start === end) return `The hours on ${date} start and end at the same time.`;
  }
  return undefined;
}

export function validateIntakeQuestions(questions: readonly IntakeQuestion[]): string | undefined {
  const seen = new Set<string>();
  for (const question of questions) {
    const label = question.label.trim();
    if (!label) return "Every question needs some wording.";
    if (seen.has(label.toLowerCase())) {
      return `Two questions say "${label}". Answers are filed under the question, so each needs different wording.`;
    }
    seen.add(label.toLowerCase());
  }
  return undefined;
}
