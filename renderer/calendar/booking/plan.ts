/** What the user has settled so far of a meeting to book, and what it still lacks. */
import type { BookingFields, MeetingLocation, MeetingType } from "../../../domain/api/calendar.ts";
import { makesOwnLink } from "../../../domain/meetings.ts";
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
  /** Set while the user picks a time outside the open ones, by this computer's clock. */
  anyTime: { date: string; time: string } | null;
  locationType: MeetingLocation;
  location: string;
  contact: Person | null;
  /** Instead of a contact. */
  person: NewPerson | null;
}

const ownZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

export const zoneOf = (type: MeetingType | null): string =>
  type?.availability.timezone || ownZone();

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

/** The next three weeks by the calendar of the type's zone, whatever its clocks do meanwhile. */
export function daysToBook(type: MeetingType | null, now = Date.now()): string[] {
  const first = Temporal.PlainDate.from(dateKeyInZone(now, zoneOf(type)));
  return Array.from({ length: STRIP_DAYS }, (_, days) => first.add({ days }).toString());
}

/** The time picked outside the open ones, or what is wrong with it. */
export function pickedStart(
  { date, time }: { date: string; time: string },
  now = Date.now(),
): { start: string } | { problem: string } {
  if (!date) return { problem: "Pick a date (finish typing it, or use the calendar)." };
  if (!time) return { problem: "Pick a time." };
  const start = zonedTimeToInstant(date, time, ownZone());
  if (Number.isNaN(start)) return { problem: "That date or time is not valid." };
  if (formatLocalTime(new Date(start)) !== time) {
    return { problem: "The clocks skip that time on this day. Pick another one." };
  }
  if (start < now) return { problem: "That time has already passed." };
  return { start: new Date(start).toISOString() };
}

export const isKnown = ({ contact, person }: BookingPlan): boolean =>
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
    location: makesOwnLink(locationType) ? "" : location.trim(),
  };
}
