/** Time that was worked. */
import type {
  TimeEntry,
  TimeEntryFields,
  TimeEntryFilter,
  TimeLine,
  TimeStartReply,
  TimeSummary,
} from "../../domain/api/time.ts";
import { group, later } from "../operation.ts";

interface EntryReply {
  entry: TimeEntry;
}

export const timeEntries = group("time-entries", {
  list: later<(filter?: TimeEntryFilter) => { entries: TimeEntry[] }>(),
  running: later<() => { running: TimeEntry | null }>(),
  summary: later<(period?: Pick<TimeEntryFilter, "from" | "to">) => TimeSummary>(),
  create: later<(fields: TimeEntryFields) => EntryReply>(),
  start: later<(fields?: TimeEntryFields) => TimeStartReply>(),
  stop: later<() => { stopped: TimeEntry | null }>(),
  bill: later<(invoiceId: string, entryIds: string[]) => unknown>(),
  /** The invoice lines that the entries would become. */
  lines: later<(entryIds: string[], currency: string) => { lines: TimeLine[] }>(),
  unbill: later<(id: string) => EntryReply>(),
  update: later<(id: string, fields: TimeEntryFields) => EntryReply>(),
  delete: later<(id: string) => unknown>(),
});
