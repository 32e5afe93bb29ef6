/** The endpoints of time entries and their timer. */
import { z } from "zod";
import type {
  TimeEntriesReply,
  TimeEntry,
  TimeEntryReply,
  TimeRateReply,
  TimeRunningReply,
  TimeStartReply,
  TimeStopReply,
  TimeSummary,
} from "../../domain/api/time.ts";
import { fromMinorPreview } from "../../domain/money.ts";
import type { Area } from "../core/area.ts";
import { count, line, readBody, readQuery, text } from "../core/http/read.ts";
import { assertNoConflict, withBefore } from "../core/records/changes.ts";
import { time } from "../core/records/request-schemas.ts";
import { changeEntry, deleteEntry, logTime } from "./entries.ts";
import { withLinksOf } from "./links.ts";
import { loadTimeEntries, loadTimeEntry } from "./list.ts";
import { defaultRate, lastRate } from "./rates.ts";
import { timeMigrations, timeTables } from "./schema.ts";
import { summarize } from "./summary.ts";
import { refreshTimer, resolveAbsence, startTimer, stopTimer } from "./timer.ts";

const id = text(100).nullable().optional();
const work = z.object({
  contact_id: id,
  company_id: id,
  deal_id: id,
  description: line(),
  billable: z.boolean().optional(),
  rate: text(40).nullable().optional(),
});
const started = time.refine((at) => at >= "1990" && at < "2100", "has a year that can't be meant");
const entry = work.extend({ duration: text(40).optional(), started_at: started.optional() });

/** `to` itself is left out. */
const period = z.object({ from: time.optional(), to: time.optional() });
const linked = z.object({
  contact_id: text(100).optional(),
  company_id: text(100).optional(),
  deal_id: text(100).optional(),
});
const query = period.extend({
  ...linked.shape,
  invoice_id: text(100).optional(),
  status: z.literal("unbilled", "is not unbilled").optional(),
  limit: count(50_000, 50_000),
});

const CONDITIONS: Record<string, string> = {
  from: "e.started_at >= ?",
  to: "e.started_at < ?",
  contact_id: "e.contact_id = ?",
  company_id: "e.company_id = ?",
  deal_id: "e.deal_id = ?",
  invoice_id: "e.invoice_id = ?",
};

const UNBILLED = "e.is_billable = 1 AND e.duration_sec IS NOT NULL AND e.invoice_id IS NULL";

function conditionOf(filter: Record<string, string | undefined>): [sql: string, ...args: string[]] {
  const given = Object.entries(filter).flatMap(([name, value]) => (value ? [{ name, value }] : []));
  const conditions = given.map(({ name }) => CONDITIONS[name]);
  return [["TRUE", ...conditions].join(" AND "), ...given.map(({ value }) => value)];
}

/** Returns the entry as the edit dialog sends it back, with the duration in seconds. */
const toSentFields = ({ duration_sec, ...entry }: TimeEntry): object => ({
  ...entry,
  duration: String(duration_sec),
});

export const timeTracking: Area = {
  migrations: timeMigrations,
  tables: timeTables,
  routes(app) {
    app.get("/time-entries", (c) => {
      const { account } = c.var;
      const { status, limit, ...filter } = readQuery(c, query);
      const [given, ...args] = conditionOf(filter);
      const condition = status ? `${given} AND ${UNBILLED}` : given;
      const latest = `${condition} ORDER BY e.started_at DESC LIMIT ?`;
      const entries = loadTimeEntries(account, latest, ...args, limit);
      const counted = account.get<{ total: number }>(
        `SELECT count(*) AS total FROM time_entries e WHERE e.deleted_at IS NULL AND ${condition}`,
        ...args,
      );
      return c.json({ entries, total: counted?.total ?? 0 } satisfies TimeEntriesReply);
    });

    app.post("/time-entries", async (c) => {
      const fields = await readBody(c, entry);
      const id = c.var.account.write((tx) => logTime(tx, fields));
      return c.json({ entry: loadTimeEntry(c.var.account, id) } satisfies TimeEntryReply, 201);
    });

    app.get("/time-entries/running", (c) => {
      const id = refreshTimer(c.var.account);
      const running = id ? loadTimeEntry(c.var.account, id) : null;
      return c.json({ running } satisfies TimeRunningReply);
    });

    app.get("/time-entries/rate", (c) => {
      const { account } = c.var;
      const { contact_id = null, company_id = null, deal_id = null } = readQuery(c, linked);
      const links = withLinksOf(account, { contact_id, company_id, deal_id });
      const last = lastRate(account, links);
      const { rate_minor, currency } = last ?? defaultRate(account);
      const rate = rate_minor === null ? null : fromMinorPreview(rate_minor, currency);
      return c.json({ rate, currency, is_last: last !== undefined } satisfies TimeRateReply);
    });

    app.get("/time-entries/summary", (c) => {
      const summary = summarize(c.var.account, ...conditionOf(readQuery(c, period)));
      return c.json(summary satisfies TimeSummary);
    });

    app.post("/time-entries/start", async (c) => {
      const fields = await readBody(c, work);
      const { account } = c.var;
      const { running, stopped } = account.write((tx) => startTimer(tx, fields));
      return c.json({
        running: loadTimeEntry(account, running),
        stopped: stopped ? loadTimeEntry(account, stopped) : null,
      } satisfies TimeStartReply);
    });

    app.post("/time-entries/stop", async (c) => {
      const { id } = await readBody(c, z.object({ id: text(100).optional() }));
      const { account } = c.var;
      const stopped = account.write((tx) => stopTimer(tx, id));
      const running = refreshTimer(account);
      return c.json({
        stopped: stopped ? loadTimeEntry(account, stopped) : null,
        running: running ? loadTimeEntry(account, running) : null,
      } satisfies TimeStopReply);
    });

    app.post("/time-entries/:id/away", async (c) => {
      const { was_work } = await readBody(c, z.object({ was_work: z.boolean() }));
      const { account } = c.var;
      account.write((tx) => resolveAbsence(tx, c.req.param("id"), was_work));
      const running = refreshTimer(account);
      return c.json({
        running: running ? loadTimeEntry(account, running) : null,
      } satisfies TimeRunningReply);
    });

    app.patch("/time-entries/:id", async (c) => {
      const { before, ...patch } = await readBody(c, withBefore(entry));
      const id = c.req.param("id");
      if (before) assertNoConflict(toSentFields(loadTimeEntry(c.var.account, id)), patch, before);
      c.var.account.write((tx) => changeEntry(tx, id, patch));
      return c.json({ entry: loadTimeEntry(c.var.account, id) } satisfies TimeEntryReply);
    });

    app.delete("/time-entries/:id", (c) => {
      const id = c.req.param("id");
      c.var.account.write((tx) => {
        // Stops the timer first: a deleted entry that still runs would keep the next one from starting.
        stopTimer(tx, id);
        deleteEntry(tx, id);
      });
      return c.json({ ok: true });
    });
  },
};
