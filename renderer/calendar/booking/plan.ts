/** The user's choices so far for the meeting to book. */
import type { BookingFields, MeetingLocation, MeetingType } from "../../../domain/api/calendar.ts";
import { createsLink } from "../../../domain/meetings.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import { formatLocalTime } from "../../ui/durations.ts";

export interface Person {
  id: string;
  label: string;
  detail?: string | null;
}

export interface NewPerson {
  name: string;
  email: string;
  phone: string;
}

export interface BookingPlan {
  type: MeetingType | null;
  /** `YYYY-MM-DD` in the type's time zone. */
  day: string;
  /** ISO text. */
  start: string | null;
  /** The date and time that the user picks outside the open times, in the time zone of this computer. */
  anyTime: { date: string; time: string } | null;
  locationType: MeetingLocation;
  location: string;
  contact: Person | null;
  /** A new person, if the meeting is not for a contact. */
  person: NewPerson | null;
}

const localZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

export const zoneOf = (type: MeetingType | null): string =>
  type?.availability.timezone || localZone();

export function planFor(type: MeetingType | null, contact: Person | null): BookingPlan {
  return {
    type,
    day: dateKeyInZone(Date.now(), zoneOf(type)),
    start: null,
    anyTime: null,
    locationType: type?.location_type ?? "video",
    location: type?.location ?? "",
    contact,
    person: null,
  };
}

const STRIP_DAYS = 21;

/** Counts calendar days instead of adding 24 hours, so that no day is missing or doubled when the clocks change. */
export function daysToBook(type: MeetingType | null, now = Date.now()): string[] {
  const first = Temporal.PlainDate.from(dateKeyInZone(now, zoneOf(type)));
  return Array.from({ length: STRIP_DAYS }, (_, days) => first.add({ days }).toString());
}

/** Returns the start, or a sentence that tells the user what is wrong. */
export function pickedStart(
  { date, time }: { date: string; time: string },
  now = Date.now(),
): { start: string } | { problem: string } {
  if (!date) return { problem: "Pick a date (finish typing it, or use the calendar)." };
  if (!time) return { problem: "Pick a time." };
  const start = zonedTimeToInstant(date, time, localZone());
  if (Number.isNaN(start)) return { problem: "That date or time is not valid." };
  if (formatLocalTime(new Date(start)) !== time) {
    return { problem: "The clocks skip that time on this day. Pick another one." };
  }
  if (start < now) return { problem: "That time has already passed." };
  return { start: new Date(start).toISOString() };
}

export const hasGuest = ({ contact, person }: BookingPlan): boolean =>
  Boolean(contact || (person?.name.trim() && (person.email.trim() || person.phone.trim())));

export function bookingFields(plan: BookingPlan, allowOverlap: boolean): BookingFields {
  const { start, contact, person, locationType, location } = plan;
  return {
    start_at: start ?? "",
    ...(contact
      ? { contact_id: contact.id }
      : {
          name: person?.name.trim(),
          email: person?.email.trim(),
          phone: person?.phone.trim(),
        }),
    allow_overlap: allowOverlap,
    location_type: locationType,
    location: createsLink(locationType) ? "" : location.trim(),
  };
}
