/** Time that was worked. */
import type {
  TimeEntriesReply,
  TimeEntryFields,
  TimeEntryFilter,
  TimeEntryReply,
  TimeLine,
  TimeRunningReply,
  TimeStartReply,
  TimeStopReply,
  TimeSummary,
} from "../../domain/api/time.ts";
import { group, later, passed } from "../operation.ts";

export const timeEntries = group("time-entries", {
  list: passed<(filter?: TimeEntryFilter) => TimeEntriesReply>("GET /time-entries"),
  running: passed<() => TimeRunningReply>("GET /time-entries/running"),
  summary: passed<(period?: Pick<TimeEntryFilter, "from" | "to">) => TimeSummary>(
    "GET /time-entries/summary",
  ),
  create: passed<(fields: TimeEntryFields) => TimeEntryReply>("POST /time-entries"),
  start: passed<(fields?: TimeEntryFields) => TimeStartReply>("POST /time-entries/start"),
  stop: passed<() => TimeStopReply>("POST /time-entries/stop"),
  bill: later<(invoiceId: string, entryIds: string[]) => unknown>(),
  /** The invoice lines that the entries would become. */
  lines: later<(entryIds: string[], currency: string) => { lines: TimeLine[] }>(),
  unbill: later<(id: string) => TimeEntryReply>(),
  update:
    passed<(id: string, fields: TimeEntryFields) => TimeEntryReply>("PATCH /time-entries/:id"),
  delete: passed<(id: string) => unknown>("DELETE /time-entries/:id"),
});
