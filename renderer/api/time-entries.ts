/** Operations of time tracking. Their errors have a text that can be shown. */
import type { TimeEntryFields, TimeEntryFilter } from "../../domain/api/time.ts";
import type { Change } from "../../domain/changes.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { bridge } from "./forward.ts";

const { timeEntries: time } = bridge;

export const timeEntries = {
  list: (filter: TimeEntryFilter = {}) => withReadableError(time.list(filter)),
  running: async () => (await withReadableError(time.running())).running,
  summary: (period: Pick<TimeEntryFilter, "from" | "to"> = {}) =>
    withReadableError(time.summary(period)),
  rate: (links: Pick<TimeEntryFilter, "contact_id" | "company_id" | "deal_id">) =>
    withReadableError(time.rate(links)),
  start: (fields: TimeEntryFields = {}) => withReadableError(time.start(fields)),
  stop: (id: string) => withReadableError(time.stop(id)),
  away: async (id: string, wasWork: boolean) =>
    (await withReadableError(time.away(id, wasWork))).running,
  create: async (fields: TimeEntryFields) => (await withReadableError(time.create(fields))).entry,
  update: async (id: string, fields: Change<TimeEntryFields>) =>
    (await withReadableError(time.update(id, fields))).entry,
  remove: (id: string) => withReadableError(time.delete(id)),
  unbill: async (id: string) => (await withReadableError(time.unbill(id))).entry,
  bill: (invoiceId: string, entryIds: string[]) =>
    withReadableError(time.bill(invoiceId, entryIds)),
  /** Returns the invoice lines for these entries. */
  lines: async (entryIds: string[], currency: string) =>
    (await withReadableError(time.lines(entryIds, currency))).lines,
};

function withReadableError<Reply>(reply: Promise<Reply>): Promise<Reply> {
  return reply.catch((failure) => {
    const { code, present } = Object(failure);
    const words = cleanErrorMessage(failure, "Something went wrong");
    throw Object.assign(new Error(words), { code, present });
  });
}
