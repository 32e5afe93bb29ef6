/** Time tracking over the bridge. A failure carries the text to show. */
import type {
  TimeEntry,
  TimeEntryFields,
  TimeEntryFilter,
  TimeStartReply,
} from "../../domain/api/time.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { coming } from "./coming.ts";

type Entry = { entry: TimeEntry };

export const timeEntries = {
  list: (filters: TimeEntryFilter = {}) => ask((api) => api.list(filters)),
  running: async () => (await ask<{ running: TimeEntry | null }>((api) => api.running())).running,
  summary: (filters: Pick<TimeEntryFilter, "from" | "to"> = {}) =>
    ask((api) => api.summary(filters)),
  start: (fields: TimeEntryFields = {}) => ask<TimeStartReply>((api) => api.start(fields)),
  stop: async () => (await ask<{ stopped: TimeEntry | null }>((api) => api.stop())).stopped,
  create: async (fields: TimeEntryFields) => (await ask<Entry>((api) => api.create(fields))).entry,
  update: async (id: string, fields: TimeEntryFields) =>
    (await ask<Entry>((api) => api.update(id, fields))).entry,
  remove: (id: string) => ask((api) => api.delete(id)),
  unbill: async (id: string) => (await ask<Entry>((api) => api.unbill(id))).entry,
  bill: (invoiceId: string, entryIds: string[]) => ask((api) => api.bill(invoiceId, entryIds)),
  /** The invoice lines that the entries would become. */
  lines: async (entryIds: string[], currency: string) =>
    (await ask<{ lines: unknown[] }>((api) => api.lines(entryIds, currency))).lines,
};

type TimeApi = (typeof coming)["timeEntries"];

async function ask<Reply>(call: (api: TimeApi) => Promise<unknown>): Promise<Reply> {
  try {
    return (await call(coming.timeEntries)) as Reply;
  } catch (failure) {
    throw new Error(cleanErrorMessage(failure, "Something went wrong"));
  }
}
