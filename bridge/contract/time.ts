/** Time tracking, and billing the time. */
import type { InvoiceReply } from "../../domain/api/billing/invoices.ts";
import type {
  TimeEntriesReply,
  TimeEntryFields,
  TimeEntryFilter,
  TimeEntryReply,
  TimeLine,
  TimeRateReply,
  TimeRunningReply,
  TimeStartReply,
  TimeStopReply,
  TimeSummary,
} from "../../domain/api/time.ts";
import type { Change } from "../../domain/changes.ts";
import { forward, group } from "../operation.ts";

export const timeEntries = group("time-entries", {
  list: forward<(filter?: TimeEntryFilter) => TimeEntriesReply>("GET /time-entries"),
  running: forward<() => TimeRunningReply>("GET /time-entries/running"),
  summary: forward<(period?: Pick<TimeEntryFilter, "from" | "to">) => TimeSummary>(
    "GET /time-entries/summary",
  ),
  /** Returns the rate that a new entry for these records gets. */
  rate: forward<
    (links: Pick<TimeEntryFilter, "contact_id" | "company_id" | "deal_id">) => TimeRateReply
  >("GET /time-entries/rate"),
  create: forward<(fields: TimeEntryFields) => TimeEntryReply>("POST /time-entries"),
  start: forward<(fields?: TimeEntryFields) => TimeStartReply>("POST /time-entries/start"),
  /** Stops only this timer, not one that somebody else has started since. */
  stop: forward<(id: string) => TimeStopReply>("POST /time-entries/stop {id}"),
  /** If the time away from the computer wasn't work, the timer starts again after it. */
  away: forward<(id: string, wasWork: boolean) => TimeRunningReply>(
    "POST /time-entries/:id/away {was_work}",
  ),
  /** Adds them to a draft, with a line for each. */
  bill: forward<(invoiceId: string, entryIds: string[]) => InvoiceReply>(
    "POST /time-entries/bill {invoice_id, entry_ids}",
  ),
  /** Returns the lines without storing them. Refused if an entry is on an invoice already. */
  lines: forward<(entryIds: string[], currency: string) => { lines: TimeLine[] }>(
    "POST /time-entries/lines {entry_ids, currency}",
  ),
  unbill: forward<(id: string) => TimeEntryReply>("POST /time-entries/:id/unbill"),
  update:
    forward<(id: string, fields: Change<TimeEntryFields>) => TimeEntryReply>(
      "PATCH /time-entries/:id",
    ),
  delete: forward<(id: string) => unknown>("DELETE /time-entries/:id"),
});
