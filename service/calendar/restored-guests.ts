/** Guests remember what they were told since a backup was made, also after it has replaced their meetings. */
import { HOUR_MS } from "../../domain/durations.ts";
import { accountZone } from "../core/settings/zone.ts";
import { type Tx, update } from "../core/store/account.ts";
import type { Db, Value } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { createOwnerTask } from "../tasks/owner-tasks.ts";
import { MAX_DATES } from "./changed-dates.ts";
import { withPresentContact } from "./guests.ts";
import { differencesIn, holdNews } from "./held-news.ts";
import { type KnownDates, toldDates } from "./known-dates.ts";
import { type News, newsFor } from "./news.ts";
import { toldRule } from "./repeat-rule.ts";
import { type Booking, bookingById, comingBookings, upcomingBookings } from "./rows.ts";
import { nextDate } from "./series-dates.ts";
import { dayInWords, describeStart } from "./times.ts";

interface KnownRow extends KnownDates {
  id: string;
  told: string;
  [column: string]: Value;
}

/**
 * Call this before a backup is restored, and the returned function after it. A task lists all guests who expect something
 * else than the calendar has now. If the owner doesn't correct it, they are told a day later. A merge changes only
 * appointments that the calendar doesn't have, such as cancelled ones.
 */
export function keepKnownDates(tx: Tx, mode: "merge" | "replace"): (backupMadeAt?: string) => void {
  const isNewComputer = !tx.get("SELECT id FROM bookings LIMIT 1");
  const staying = new Set(mode === "merge" ? presentBookings(tx) : []);
  const known = tx.all<KnownRow>(
    "SELECT id, told, told_dates, told_places, told_repeat FROM bookings WHERE told IS NOT NULL",
  );
  const expected = mode === "replace" ? expectedMeetings(tx) : [];
  return (backupMadeAt) => {
    for (const { id, ...told } of known) {
      if (!staying.has(id)) update(tx, "bookings", id, told);
    }
    const changed = holdAllNews(tx, staying);
    const lost = expected.filter(
      ({ id }) => !changed.some((line) => line.id === id) && !bookingById(tx, id)?.start_at,
    );
    if (changed.length + lost.length === 0) {
      if (isNewComputer && backupMadeAt) askToCheckAppointments(tx, backupMadeAt);
      return;
    }
    createOwnerTask(
      tx,
      {},
      {
        title: "Correct your calendar: guests expect other times than the backup has",
        notes: [
          ...listUnder(
            "These appointments are as they were when the backup was made, but their guests were told something else since. Correct them today: tomorrow, the guests are told what your calendar says then, and sooner if the appointment is near.",
            changed,
          ),
          ...listUnder(
            "The backup doesn't have these appointments. Enter them again, or let the guests know:",
            lost,
          ),
        ].join("\n\n"),
      },
    );
  };
}

const presentBookings = (db: Db): string[] =>
  db
    .all<{ id: string }>(
      `SELECT b.id FROM bookings b JOIN tasks t ON t.id = b.task_id
       WHERE b.deleted_at IS NULL AND t.deleted_at IS NULL`,
    )
    .map(({ id }) => id);

/** Nothing here knows what guests were told since the backup was made. Their texts and emails may. */
function askToCheckAppointments(tx: Tx, backupMadeAt: string): void {
  const isFresh = timeAfter(backupMadeAt, HOUR_MS) > tx.now;
  if (isFresh || !tx.get("SELECT id FROM bookings WHERE deleted_at IS NULL LIMIT 1")) return;
  const day = dayInWords(tx, backupMadeAt, accountZone(tx));
  createOwnerTask(
    tx,
    {},
    {
      title: `Check your appointments: the backup is from ${day}`,
      notes:
        "Appointments that were booked since then are missing. Those that were moved or cancelled are back at their old time, and their guests are reminded of that one. Look through your texts and emails since then, and correct your calendar today.",
    },
  );
}

interface Line {
  /** The id of the booking. */
  id: string;
  line: string;
}

const listUnder = (heading: string, lines: Line[]): string[] =>
  lines.length > 0 ? [heading, ...lines.map(({ line }) => line)] : [];

/** Returns a line for each guest who expects a meeting, because the restore deletes their names and numbers, too. */
function expectedMeetings(tx: Tx): Line[] {
  return comingBookings(tx, tx.now).map((booking) => {
    const starts = [booking.told ?? "", ...toldDates(booking).map(([, start]) => start)];
    const [next = ""] = starts.filter((start) => start > tx.now).sort();
    return { id: booking.id, line: `${describeGuest(tx, booking)}, ${startIn(tx, booking, next)}` };
  });
}

/** Returns a line for each guest who was told something else than the backup has. */
function holdAllNews(tx: Tx, staying: ReadonlySet<string>): Line[] {
  return upcomingBookings(tx, tx.now).flatMap((booking) => {
    const news = staying.has(booking.id) ? undefined : newsFor(tx, booking, tx.now);
    if (!news) return [];
    holdNews(tx, booking, news);
    if (!booking.told) return [];
    const words = differencesInWords(tx, booking, news);
    return { id: booking.id, line: [`${describeGuest(tx, booking)}.`, ...words].join(" ") };
  });
}

function describeGuest(db: Db, booking: Booking): string {
  const { name, phone, email, subject } = withPresentContact(db, booking);
  return `${[name, phone, email].filter(Boolean).join(", ")}: ${subject}`;
}

function differencesInWords(tx: Tx, booking: Booking, news: News): string[] {
  if (news.kind === "repeat") {
    return [`The guest expects other dates${toldRule(tx, booking, tx.now)}.`];
  }
  const differences = differencesIn(booking, news);
  const more = differences.length - MAX_DATES;
  return [
    ...differences.slice(0, MAX_DATES).map(({ from, to }) => {
      if (!from) {
        const next = nextDate(tx, booking, tx.now)?.start ?? booking.due_at;
        return `The guest thinks it is cancelled. The calendar has ${startIn(tx, booking, next)}.`;
      }
      const expected = `The guest expects ${startIn(tx, booking, from)}`;
      if (from === to) return `${expected}, at another place.`;
      return `${expected}. The calendar has ${to ? startIn(tx, booking, to) : "nothing then"}.`;
    }),
    ...(more > 0 ? [`${more} more dates differ.`] : []),
  ];
}

/** Gives times as the owner's calendar does. */
const startIn = (db: Db, booking: Booking, start: string): string =>
  describeStart(db, { ...booking, timezone: accountZone(db) }, start);
