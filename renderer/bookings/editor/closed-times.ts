/**
 * Finds customers who are booked at times that the user has just closed. Their appointments stay, so they would come in
 * vain.
 */
import type { Availability, Hours } from "../../../domain/api/calendar.ts";
import { listNames } from "../../../domain/list-names.ts";
import { hoursOn } from "../../../domain/meetings.ts";
import { apiClient } from "../../api/client.ts";
import { guestFirstTitle, guestOf, type ShownTask } from "../../records/projected-task.ts";
import { dateInWords } from "../../ui/dates.ts";

interface Opening {
  name: string;
  availability: Availability;
}

/** Bookings are rarely made further ahead. */
const SEARCHED_DAYS = 180;
const MAX_NAMES = 5;

/** Returns a sentence that names them, or null. */
export async function stillBooked(before: Opening, after: Opening): Promise<string | null> {
  if (JSON.stringify(before.availability) === JSON.stringify(after.availability)) return null;
  const now = Temporal.Now.instant();
  const span = { from: `${now}`, to: `${now.add({ hours: 24 * SEARCHED_DAYS })}` };
  const { list, projectOccurrences } = apiClient.tasks;
  const tasks = (await Promise.all([list(span), projectOccurrences(span)])).flat();
  const booked = bookedWhileClosed(tasks, before, after).map(
    (task) => `${guestFirstTitle(task)} (${dateInWords(task.due_at ?? "", DATE)})`,
  );
  if (booked.length === 0) return null;
  return `Still booked while you're closed: ${listNames(booked, MAX_NAMES)}. Move or cancel in the calendar, so that nobody comes in vain.`;
}

const DATE = { weekday: "short", month: "short", day: "numeric" } as const;

/** A date that was closed concerns everybody. Other weekly hours only concern meetings of this type. */
export function bookedWhileClosed<T extends ShownTask>(
  tasks: readonly T[],
  before: Opening,
  after: Opening,
): T[] {
  const { overrides = [], timezone } = after.availability;
  return tasks
    .filter((task) => {
      if (task.kind !== "meeting" || task.is_done || !task.due_at || !guestOf(task)) return false;
      const start = Temporal.Instant.from(task.due_at).toZonedDateTimeISO(timezone);
      const time = `${start.toPlainTime()}`;
      const dayBefore = `${start.toPlainDate().subtract({ days: 1 })}`;
      // At half past midnight, a bar still has the hours of the evening before.
      const isAfterMidnight = hoursOn(before.availability, dayBefore).some((hours) =>
        isWithin(hours, time, true),
      );
      const date = isAfterMidnight ? dayBefore : `${start.toPlainDate()}`;
      const [was, is] = [before, after].map(({ availability }) => hoursOn(availability, date));
      if (!is || JSON.stringify(was) === JSON.stringify(is)) return false;
      const isAffected =
        overrides.some((override) => override.date === date) ||
        [before, after].some(({ name }) => task.title.startsWith(`${name} — `));
      return isAffected && !is.some((hours) => isWithin(hours, time, isAfterMidnight));
    })
    .sort((a, b) => `${a.due_at}`.localeCompare(`${b.due_at}`));
}

/** Hours may end after midnight. `isNextDay` says that the time is on the day after the one on which they start. */
function isWithin({ start, end }: Hours, time: string, isNextDay: boolean): boolean {
  const endsNextDay = end <= start;
  return isNextDay ? endsNextDay && time < end : time >= start && (endsNextDay || time < end);
}
