/** Time that was worked. */
import type { InvoiceReply } from "../../domain/api/billing/invoices.ts";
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
import type { Change } from "../../domain/changes.ts";
import { group, passed } from "../operation.ts";

export const timeEntries = group("time-entries", {
  list: passed<(filter?: TimeEntryFilter) => TimeEntriesReply>("GET /time-entries"),
  running: passed<() => TimeRunningReply>("GET /time-entries/running"),
  summary: passed<(period?: Pick<TimeEntryFilter, "from" | "to">) => TimeSummary>(
    "GET /time-entries/summary",
  ),
  create: passed<(fields: TimeEntryFields) => TimeEntryReply>("POST /time-entries"),
  start: passed<(fields?: TimeEntryFields) => TimeStartReply>("POST /time-entries/start"),
  /** A timer that somebody else has started since goes on. */
  stop: passed<(id: string) => TimeStopReply>("POST /time-entries/stop {id}"),
  /** Whether the hours away were work. If not, the timer has run anew since they ended. */
  away: passed<(id: string, wasWork: boolean) => TimeRunningReply>(
    "POST /time-entries/:id/away {was_work}",
  ),
  /** Puts them on a draft, a line for each. */
  bill: passed<(invoiceId: string, entryIds: string[]) => InvoiceReply>(
    "POST /time-entries/bill {invoice_id, entry_ids}",
  ),
  /** The invoice lines that the entries would become. Refused where one is on an invoice already. */
  lines: passed<(entryIds: string[], currency: string) => { lines: TimeLine[] }>(
    "POST /time-entries/lines {entry_ids, currency}",
  ),
  /** Takes it off its draft. */
  unbill: passed<(id: string) => TimeEntryReply>("POST /time-entries/:id/unbill"),
  update:
    passed<(id: string, fields: Change<TimeEntryFields>) => TimeEntryReply>(
      "PATCH /time-entries/:id",
    ),
  delete: passed<(id: string) => unknown>("DELETE /time-entries/:id"),
});
