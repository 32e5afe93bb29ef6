/** Lists tasks for GET /tasks. For a period, adds the dates of series that aren't stored. */

import { z } from "zod";
import type { Task } from "../../domain/api/tasks.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { TASK_ORDER } from "../../domain/rows/tasks.ts";
import { foldText } from "../../domain/text.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../domain/zones.ts";
import { count, text } from "../core/http/read.ts";
import { time } from "../core/records/request-schemas.ts";
import { refuseField } from "../core/refusal.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Account } from "../core/store/account.ts";
import { projectWithPauses } from "./projection.ts";
import { loadTasks } from "./rows.ts";
import { dayAfter } from "./series.ts";

const MAX_PERIOD_MS = 400 * DAY_MS;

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
  if (isWindow && Date.parse(to) - Date.parse(from) > MAX_PERIOD_MS) {
    throw refuseField("to", "is more than 400 days after from", "INVALID_QUERY");
  }
  const stored = query.expand ? [] : storedTasks(account, { ...query, from, to });
  const hasProjected = isWindow && query.status !== "done" && !query.search;
  if (!hasProjected) return stored;
  const projected = await projectWithPauses(account, { ...query, from, to });
  return [...stored, ...projected]
    .sort((a, b) => Date.parse(a.due_at ?? "") - Date.parse(b.due_at ?? ""))
    .slice(0, query.expand ? undefined : query.limit);
}

function storedTasks(account: Account, query: TaskQuery): Task[] {
  const conditions = ["true"];
  const args: (string | number)[] = [];
  const addCondition = (condition: string, ...values: string[]) => {
    conditions.push(condition);
    args.push(...values);
  };
  if (query.search) addCondition("instr(t.searchable_text, ?) > 0", foldText(query.search));
  if (query.status === "open") addCondition("t.completed_at IS NULL");
  if (query.status === "done") addCondition("t.completed_at IS NOT NULL");
  if (query.from) addCondition("t.due_at >= ?", query.from);
  if (query.to) addCondition("t.due_at <= ?", query.to);
  if (query.due === "overdue") {
    // A task that is due at midnight has the whole day, and events are never overdue.
    addCondition(
      "t.kind = 'task' AND t.due_at < ? AND t.due_at <> ?",
      account.now().toISOString(),
      today(account).from,
    );
  }
  for (const link of ["contact_id", "company_id", "deal_id"] as const) {
    const id = query[link];
    if (id) addCondition(`t.${link} = ?`, id);
  }
  // Past events come last, because people mostly search for coming ones.
  const pastLast = query.search
    ? "(t.kind <> 'task' AND coalesce(t.end_at, t.due_at) < ?) IS TRUE, "
    : "";
  if (query.search) args.push(account.now().toISOString());
  const rest = `${conditions.join(" AND ")} ORDER BY ${pastLast}${TASK_ORDER} LIMIT ?`;
  return loadTasks(account, rest, [...args, query.limit]);
}

/** Today's first and last moment in the account's time zone. */
function today(account: Account): { from: string; to: string } {
  const zone = accountZone(account);
  const date = dateKeyInZone(account.now().getTime(), zone);
  const midnight = (day: string) => zonedTimeToInstant(day, "00:00", zone);
  return {
    from: new Date(midnight(date)).toISOString(),
    to: new Date(midnight(dayAfter(date)) - 1).toISOString(),
  };
}
