/** What GET /tasks answers: stored tasks, and in a window of time the dates of series that aren't stored. */

import { z } from "zod";
import type { Task } from "../../domain/api/tasks.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { TASK_ORDER } from "../../domain/rows/tasks.ts";
import { foldText } from "../../domain/text.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../domain/zones.ts";
import { count, text } from "../ground/http/read.ts";
import { time } from "../ground/records/bodies.ts";
import { faulty } from "../ground/refusal.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { Account } from "../ground/store/account.ts";
import { projectInTurns } from "./projection.ts";
import { shownTasks } from "./rows.ts";
import { dayAfter } from "./series.ts";

const LONGEST_WINDOW = 400 * DAY_MS;

const id = text(100).optional();

export const taskQuery = z.object({
  search: text(1_000).trim().optional(),
  status: z.enum(["open", "done", "all"]).default("all"),
  due: z.enum(["overdue", "today"]).optional(),
  from: time.optional(),
  to: time.optional(),
  /** Only the dates that aren't stored. */
  expand: z.literal("only").optional(),
  contact_id: id,
  company_id: id,
  deal_id: id,
  limit: count(50_000, 1_000),
});

type TaskQuery = z.output<typeof taskQuery>;

export async function listTasks(account: Account, query: TaskQuery): Promise<Task[]> {
  const { from, to } = query.due === "today" ? today(account) : query;
  const isWindow = from !== undefined && to !== undefined;
  if (isWindow && Date.parse(to) - Date.parse(from) > LONGEST_WINDOW) {
    throw faulty("to", "is more than 400 days after from", "INVALID_QUERY");
  }
  const stored = query.expand ? [] : storedTasks(account, { ...query, from, to });
  const hasProjected = isWindow && query.status !== "done" && !query.search;
  if (!hasProjected) return stored;
  const projected = await projectInTurns(account, { ...query, from, to });
  return [...stored, ...projected]
    .sort((a, b) => Date.parse(a.due_at ?? "") - Date.parse(b.due_at ?? ""))
    .slice(0, query.expand ? undefined : query.limit);
}

function storedTasks(account: Account, query: TaskQuery): Task[] {
  const conditions = ["true"];
  const args: (string | number)[] = [];
  const only = (condition: string, ...values: string[]) => {
    conditions.push(condition);
    args.push(...values);
  };
  if (query.search) only("instr(t.searchable_text, ?) > 0", foldText(query.search));
  if (query.status === "open") only("t.completed_at IS NULL");
  if (query.status === "done") only("t.completed_at IS NOT NULL");
  if (query.from) only("t.due_at >= ?", query.from);
  if (query.to) only("t.due_at <= ?", query.to);
  if (query.due === "overdue") {
    // What is due at midnight is due all day, and an appointment that is over is no longer due.
    only(
      "t.kind = 'task' AND t.due_at < ? AND t.due_at <> ?",
      account.now().toISOString(),
      today(account).from,
    );
  }
  for (const link of ["contact_id", "company_id", "deal_id"] as const) {
    const id = query[link];
    if (id) only(`t.${link} = ?`, id);
  }
  // Who searches wants what is still to come before the appointments of the last years.
  const overLast = query.search
    ? "(t.kind <> 'task' AND coalesce(t.end_at, t.due_at) < ?) IS TRUE, "
    : "";
  if (query.search) args.push(account.now().toISOString());
  const rest = `${conditions.join(" AND ")} ORDER BY ${overLast}${TASK_ORDER} LIMIT ?`;
  return shownTasks(account, rest, [...args, query.limit]);
}

/** The first and the last moment of the day it is in the account's time zone. */
function today(account: Account): { from: string; to: string } {
  const zone = accountZone(account);
  const date = dateKeyInZone(account.now().getTime(), zone);
  const midnight = (day: string) => zonedTimeToInstant(day, "00:00", zone);
  return {
    from: new Date(midnight(date)).toISOString(),
    to: new Date(midnight(dayAfter(date)) - 1).toISOString(),
  };
}
