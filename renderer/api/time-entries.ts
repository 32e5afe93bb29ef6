/** Time tracking over the bridge. A failure carries the text to show. */
import type { TimeEntryFields, TimeEntryFilter } from "../../domain/api/time.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { bridge } from "./forward.ts";

const { timeEntries: time } = bridge;

export const timeEntries = {
  list: (filter: TimeEntryFilter = {}) => told(time.list(filter)),
  running: async () => (await told(time.running())).running,
  summary: (period: Pick<TimeEntryFilter, "from" | "to"> = {}) => told(time.summary(period)),
  start: (fields: TimeEntryFields = {}) => told(time.start(fields)),
  stop: async () => (await told(time.stop())).stopped,
  create: async (fields: TimeEntryFields) => (await told(time.create(fields))).entry,
  update: async (id: string, fields: TimeEntryFields) =>
    (await told(time.update(id, fields))).entry,
  remove: (id: string) => told(time.delete(id)),
  unbill: async (id: string) => (await told(time.unbill(id))).entry,
  bill: (invoiceId: string, entryIds: string[]) => told(time.bill(invoiceId, entryIds)),
  /** The invoice lines that the entries would become. */
  lines: async (entryIds: string[], currency: string) =>
    (await told(time.lines(entryIds, currency))).lines,
};

function told<Reply>(reply: Promise<Reply>): Promise<Reply> {
  return reply.catch((failure) => {
    throw new Error(cleanErrorMessage(failure, "Something went wrong"));
  });
}
