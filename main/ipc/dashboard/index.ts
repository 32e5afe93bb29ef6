/** The home screen: its figures, its layout and the setup list. */
import { type DashboardSummary, dashboard } from "../../../bridge/contract/dashboard.ts";
import type { SetupChecklist } from "../../../domain/api/onboarding.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { loadSessionToken } from "../../account/session.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { layoutHandlers } from "../settings.ts";
import { dayCounts, firstDate, type MinuteCount } from "./day-counts.ts";

export function registerDashboardHandlers(endpoint: Endpoint): void {
  serve(
    endpoint,
    dashboard,
    {
      summary,
      setupChecklist: () =>
        workerApi<SetupChecklist>("/setup-checklist").catch(() => ({
          items: [],
          remaining: 0,
          complete: false,
        })),
      setupChecklistCheck: (key, checked) =>
        workerApi("/setup-checklist/check", { method: "POST", body: { key, checked } }),
      setupChecklistGoals: (goals) =>
        workerApi("/setup-checklist/goals", { method: "POST", body: { goals } }),
      ...layoutHandlers("/dashboard-layout"),
    },
    { logFailures: false },
  );
}

const DEALS = "deals d JOIN deal_stages s ON s.id = d.stage_id AND s.deleted_at IS NULL";
const COUNTED = {
  contacts: { from: "contacts d", time: "d.created_at", only: "" },
  open_deals: { from: DEALS, time: "d.created_at", only: "AND NOT (s.is_won OR s.is_lost)" },
  won_deals: { from: DEALS, time: "d.updated_at", only: "AND s.is_won" },
  messages: { from: "sms_messages d", time: "d.sent_at", only: "" },
};

async function summary(): Promise<DashboardSummary> {
  const now = Temporal.Now.zonedDateTimeISO();
  const userId = loadSessionToken() && (await cloudDb.getUserId());
  const entries = Object.entries(COUNTED).map(async ([name, { from, time, only }]) => {
    const rows = userId
      ? await cloudDb.raw<MinuteCount>(
          `SELECT substr(${time}, 1, 16) AS m, count(*) AS n FROM ${from}
           WHERE d.user_id = ? AND d.deleted_at IS NULL AND ${time} >= ? ${only} GROUP BY m`,
          [userId, firstDate(now)],
        )
      : [];
    return [name, dayCounts(rows, now)];
  });
  return Object.fromEntries(await Promise.all(entries));
}
