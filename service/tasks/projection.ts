/** Computes the dates of series that aren't stored as tasks, for a period. */
import { setImmediate } from "node:timers/promises";
import type { ProjectedOccurrence } from "../../domain/api/tasks.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { TASK_JOINS } from "../../domain/rows/tasks.ts";
import { dateKeyInZone } from "../../domain/zones.ts";
import { MAX_TURN_MS } from "../core/http/limit-per-caller.ts";
import { refuse } from "../core/refusal.ts";
import type { Db } from "../core/store/sqlite.ts";
import { nameOfDate } from "./copies.ts";
import { datesFrom, dayAfter, dayBefore, type Stretch, timesOf } from "./series.ts";

interface Period {
  from: string;
  to: string;
  contact_id?: string;
  company_id?: string;
  deal_id?: string;
  /** Only this series, or only series with this title. */
  root_id?: string;
  title?: string;
}

/** A part of a series in which all dates have the same rule and content (`series.ts`). */
interface StretchRow extends Omit<Stretch, "skipped"> {
  root_id: string;
  created_at: string;
  skipped: string;
  contact_name: string | null;
  deal_title: string | null;
}

/** Returns the dates that begin in the period, or still go on when it begins. */
export const projectDates = (db: Db, window: Period): ProjectedOccurrence[] => [
  ...projectedDates(db, window),
];

const MAX_DATES = 50_000;

/**
 * Does the same for long periods, with pauses for other requests, because a year of a hundred daily series takes half a
 * second.
 */
export async function projectWithPauses(db: Db, window: Period): Promise<ProjectedOccurrence[]> {
  const found: ProjectedOccurrence[] = [];
  let pausedAt = performance.now();
  for (const date of projectedDates(db, window)) {
    if (found.push(date) > MAX_DATES) {
      throw refuse("STOPPED", "There are too many dates in this time. Ask for fewer days.");
    }
    if (performance.now() - pausedAt < MAX_TURN_MS) continue;
    await setImmediate();
    pausedAt = performance.now();
  }
  return found;
}

/** Reads the database only before the first date, so that callers may pause in between. */
function* projectedDates(db: Db, window: Period): Generator<ProjectedOccurrence> {
  // One more day on both sides, because each series has its own time zone.
  const last = dayAfter(window.to.slice(0, 10));
  const series = stretchesIn(db, window, dayBefore(window.from.slice(0, 10)), last);
  const firstOf = ({ seconds, zone }: StretchRow) =>
    dateKeyInZone(Date.parse(window.from) - (seconds ?? 0) * 1000, zone);
  const first = series.map(firstOf).sort()[0];
  if (!first) return;
  const stored = new Set(
    db
      .all<{ date: string }>(
        `SELECT recurrence_root || series_date AS date FROM tasks
         WHERE series_date BETWEEN ? AND ? AND recurrence_root IS NOT NULL`,
        first,
        last,
      )
      .map((row) => row.date),
  );
  for (const row of series) {
    const stretch = { ...row, skipped: JSON.parse(row.skipped) };
    for (const [date] of datesFrom([stretch], firstOf(row))) {
      const times = timesOf(stretch, date);
      if (times.due_at > window.to) break;
      const isOver = times.due_at < window.from && !(times.end_at && times.end_at > window.from);
      if (isOver || stored.has(row.root_id + date)) continue;
      yield { ...toOccurrence(row), ...times, id: nameOfDate(row.root_id, date) };
    }
  }
}

function stretchesIn(db: Db, window: Period, first: string, last: string): StretchRow[] {
  const links = (["contact_id", "company_id", "deal_id", "root_id", "title"] as const).filter(
    (name) => window[name],
  );
  return db.all<StretchRow>(
    `SELECT t.*, d.title AS deal_title,
       CASE WHEN c.id IS NOT NULL THEN ${contactName("c")} END AS contact_name
     FROM task_series t ${TASK_JOINS}
     WHERE t.deleted_at IS NULL AND t.start_date <= ?
       AND (t.until_date IS NULL OR date(t.until_date, coalesce(t.seconds, 0) || ' seconds') >= ?)
       ${links.map((name) => `AND t.${name} = ?`).join(" ")}`,
    last,
    first,
    ...links.map((name) => window[name]),
  );
}

function toOccurrence(row: StretchRow): Omit<ProjectedOccurrence, "id" | "due_at" | "end_at"> {
  return {
    title: row.title,
    notes: row.description,
    kind: row.kind as ProjectedOccurrence["kind"],
    location: row.location,
    is_done: 0,
    completed_at: null,
    is_priority: row.priority ? 1 : 0,
    color_id: row.color_id,
    contact_id: row.contact_id,
    company_id: row.company_id,
    deal_id: row.deal_id,
    contact_name: row.contact_name,
    deal_title: row.deal_title,
    recurrence: row.recurrence,
    recurrence_root: row.root_id,
    recurrence_end_date: row.until_date,
    recurrence_exceptions: null,
    notified_at: null,
    created_at: row.created_at,
    ...(row.kind === "meeting" ? { rsvp_status: null, rsvp_at: null } : {}),
    is_virtual: true,
    root_id: row.root_id,
  };
}
