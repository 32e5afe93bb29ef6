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
import { group, later, request } from "../operation.ts";

export const timeEntries = group("time-entries", {
  list: request<(filter?: TimeEntryFilter) => TimeEntriesReply>(),
  running: request<() => TimeRunningReply>(),
  summary: request<(period?: Pick<TimeEntryFilter, "from" | "to">) => TimeSummary>(),
  create: request<(fields: TimeEntryFields) => TimeEntryReply>(),
  start: request<(fields?: TimeEntryFields) => TimeStartReply>(),
  stop: request<() => TimeStopReply>(),
  bill: later<(invoiceId: string, entryIds: string[]) => unknown>(),
  /** The invoice lines that the entries would become. */
  lines: later<(entryIds: string[], currency: string) => { lines: TimeLine[] }>(),
  unbill: later<(id: string) => TimeEntryReply>(),
  update: request<(id: string, fields: TimeEntryFields) => TimeEntryReply>(),
  delete: request<(id: string) => unknown>(),
});
