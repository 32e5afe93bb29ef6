/** Computes the figures of the home screen. */

import {
  type DashboardFigures,
  type DashboardSummary,
  type DaySeries,
  STALE_DEAL_DAYS,
  type StageFigures,
} from "../../domain/api/dashboard.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { DEAL_CLOSED } from "../../domain/rows/deals.ts";
import type { Account } from "../core/store/account.ts";
import { dayCounts, firstDate, type MinuteCount } from "./day-counts.ts";
import { callerMessages, hasUnreadEmails, unreadTexts, waitingReplies } from "./replies.ts";
import { findStopped } from "./stopped.ts";

interface StageRow extends Omit<StageFigures, "id"> {
  id: string | null;
  is_closed: number;
  is_won: number;
  quiet: number;
}

export function dashboardFigures(account: Account, zone: string): DashboardFigures {
  const stages = stageRows(account);
  const open = stages.filter((stage) => !stage.is_closed);
  const won = stages.filter((stage) => stage.is_won);
  const sum = (rows: StageRow[], name: "count" | "quiet" | "value_cents") =>
    rows.reduce((total, row) => total + row[name], 0);
  const contacts = account.get<{ n: number }>(
    "SELECT count(*) AS n FROM contacts WHERE deleted_at IS NULL",
  );
  return {
    stopped: findStopped(account),
    contact_count: contacts?.n ?? 0,
    open_stages: open.flatMap(({ id, name, pipeline, color, count, value_cents }) =>
      id === null ? [] : { id, name, pipeline, color, count, value_cents },
    ),
    open_count: sum(open, "count"),
    quiet_count: sum(open, "quiet"),
    won_count: sum(won, "count"),
    won_cents: sum(won, "value_cents"),
    replies: waitingReplies(account),
    caller_messages: callerMessages(account),
    unread_texts: unreadTexts(account),
    has_unread_emails: hasUnreadEmails(account),
    summary: summary(account, zone),
  };
}

/** Returns a row for each stage, and one without an id for deals whose stage was deleted. */
function stageRows(account: Account): StageRow[] {
  const quietSince = account.now().getTime() - STALE_DEAL_DAYS * DAY_MS;
  return account.all<StageRow>(
    `WITH sums AS (
       SELECT stage_id, count(*) AS count, sum(value_cents) AS value_cents, sum(updated_at < ?) AS quiet
       FROM deals WHERE deleted_at IS NULL GROUP BY stage_id),
     stages AS (SELECT * FROM deal_stages WHERE deleted_at IS NULL)
     SELECT s.id, s.name, coalesce(p.name, '') AS pipeline, s.color, coalesce(s.is_won, 0) AS is_won,
       coalesce(s.is_won OR s.is_lost, 0) AS is_closed, coalesce(d.count, 0) AS count,
       coalesce(d.value_cents, 0) AS value_cents, coalesce(d.quiet, 0) AS quiet
     FROM stages s FULL JOIN sums d ON d.stage_id = s.id
     LEFT JOIN pipelines p ON p.id = s.pipeline_id
     ORDER BY p.is_default DESC, p.created_at, p.id, s.position`,
    new Date(quietSince).toISOString(),
  );
}

const DEALS = "deals d JOIN deal_stages s ON s.id = d.stage_id AND s.deleted_at IS NULL";
const SERIES: Record<keyof DashboardSummary, { from: string; time: string; only?: string }> = {
  contacts: { from: "contacts d", time: "d.created_at" },
  open_deals: { from: DEALS, time: "d.created_at", only: "NOT (s.is_won OR s.is_lost)" },
  // Closing a deal sets `updated_at`, too. Its condition lets SQLite use the index.
  won_deals: { from: DEALS, time: DEAL_CLOSED, only: "s.is_won AND d.updated_at >= ?2" },
  messages: {
    from: "sms_messages d",
    time: "d.sent_at",
    // Leaves out texts that the provider hasn't accepted.
    only: "d.direction = 'outbound' AND d.twilio_sid IS NOT NULL",
  },
};

function summary(account: Account, zone: string): DashboardSummary {
  const now = Temporal.Instant.fromEpochMilliseconds(account.now().getTime());
  const localNow = now.toZonedDateTimeISO(zone);
  const series = (name: keyof DashboardSummary): DaySeries => {
    const { from, time, only = "true" } = SERIES[name];
    const rows = account.all<MinuteCount>(
      `SELECT substr(${time}, 1, 16) AS m, count(*) AS n FROM ${from}
       WHERE d.user_id = ? AND d.deleted_at IS NULL AND ${time} >= ? AND ${only} GROUP BY m`,
      account.id,
      firstDate(localNow),
    );
    return dayCounts(rows, localNow);
  };
  return {
    contacts: series("contacts"),
    open_deals: series("open_deals"),
    won_deals: series("won_deals"),
    messages: series("messages"),
  };
}
