/** Time entries: work that was entered afterwards, or measured by the timer. */
import type { TimeEntryFields } from "../../domain/api/time.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../domain/zones.ts";
import { refuse } from "../core/refusal.ts";
import { accountZone } from "../core/settings/zone.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db, Value } from "../core/store/sqlite.ts";
import { parseDuration } from "./duration.ts";
import { type Links, resolveLinks } from "./links.ts";
import { type Rate, readRate, usualRate } from "./rates.ts";

export interface EntryRow extends Links, Rate {
  id: string;
  started_at: string;
  /** Null while its timer runs. */
  duration_sec: number | null;
  description: string | null;
  is_billable: 0 | 1;
  /** The draft or the issued invoice that bills it. */
  invoice_id: string | null;
  seen_at: string | null;
  away_from: string | null;
  away_to: string | null;
}

export function entryById(db: Db, id: string): EntryRow {
  const entry = db.get<EntryRow>(
    "SELECT * FROM time_entries WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!entry) throw entryGone();
  return entry;
}

export const entryGone = () => refuse("NOT_FOUND", "This time entry is no longer there.");

/** Without `started_at`, the work ends now, and began today. */
export function logTime(tx: Tx, { duration, started_at, ...fields }: TimeEntryFields): string {
  const duration_sec = readDuration(duration);
  const id = addEntry(tx, fields, {
    duration_sec,
    started_at: started_at ?? latestStart(tx, duration_sec),
  });
  addToHistory(tx, id);
  return id;
}

/** Timers that were started by mistake stay out of the activity log. */
const isLongEnoughToLog = ({ duration_sec }: EntryRow) => (duration_sec ?? 0) >= 30;

/** Writes the line that the history of the contact, company and deal shows. */
export function addToHistory(tx: Tx, id: string): void {
  const entry = entryById(tx, id);
  if (!isLongEnoughToLog(entry)) return;
  recordChange(tx, {
    entity: "time_entry",
    id,
    action: "time_logged",
    metadata: historyDetails(entry),
  });
}

const HISTORY_LINE = "entity_type = 'time_entry' AND entity_id = ?";

const historyDetails = ({
  duration_sec,
  description,
  contact_id,
  company_id,
  deal_id,
}: EntryRow) => ({
  duration_sec,
  description,
  contact_id,
  company_id,
  deal_id,
});

export function addEntry(
  tx: Tx,
  { description = null, billable = true, rate, ...given }: TimeEntryFields,
  time: Record<string, Value>,
): string {
  const links = resolveLinks(tx, given);
  const price = rate === undefined ? usualRate(tx, links) : readRate(tx, rate);
  return insert(tx, "time_entries", {
    ...time,
    ...links,
    ...price,
    description,
    is_billable: Number(billable),
  });
}

export function changeEntry(tx: Tx, id: string, patch: TimeEntryFields): void {
  const before = entryById(tx, id);
  const { description, billable, rate, duration, started_at, ...links } = patch;
  if (before.duration_sec === null && (duration !== undefined || started_at !== undefined)) {
    throw refuse("CONFLICT", "This timer is still running. Stop it to change its time.");
  }
  if ([rate, duration, started_at].some((value) => value !== undefined)) assertUnbilled(before);
  const { contact_id, company_id, deal_id, currency } = before;
  update(tx, "time_entries", id, {
    ...resolveLinks(tx, links, { contact_id, company_id, deal_id }),
    ...(rate !== undefined && readRate(tx, rate, currency ?? undefined)),
    ...(description !== undefined && { description }),
    ...(billable !== undefined && { is_billable: Number(billable) }),
    ...(duration !== undefined && { duration_sec: readDuration(duration) }),
    ...(started_at !== undefined && { started_at }),
  });
  const isInHistory = tx.run(
    `UPDATE activity SET metadata = json_patch(metadata, ?), updated_at = ? WHERE ${HISTORY_LINE}`,
    JSON.stringify(historyDetails(entryById(tx, id))),
    tx.now,
    id,
  );
  if (!isInHistory && !isLongEnoughToLog(before)) addToHistory(tx, id);
}

export function deleteEntry(tx: Tx, id: string): void {
  const entry = tx.get<EntryRow>(
    "SELECT * FROM time_entries WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!entry) return;
  assertUnbilled(entry);
  softDelete(tx, "time_entries", id);
  tx.run(`DELETE FROM activity WHERE ${HISTORY_LINE}`, id);
}

function assertUnbilled({ invoice_id }: EntryRow): void {
  if (!invoice_id) return;
  throw refuse("CONFLICT", "This time is on an invoice. Take it off there to change it.");
}

function readDuration(typed = ""): number {
  const seconds = parseDuration(typed);
  if (seconds === null) throw refuse("INVALID_BODY", "How long? e.g. 1:30, 45m or 1.5h");
  return seconds;
}

function latestStart(tx: Tx, seconds: number): string {
  const now = Date.parse(tx.now);
  const zone = accountZone(tx);
  const midnight = zonedTimeToInstant(dateKeyInZone(now, zone), "00:00", zone);
  return new Date(Math.max(now - seconds * 1000, midnight)).toISOString();
}

export const secondsBetween = (from: string, to: string): number =>
  Math.max(0, Math.round((Date.parse(to) - Date.parse(from)) / 1000));
