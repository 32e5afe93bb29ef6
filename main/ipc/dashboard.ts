/** The home screen's figures and the account's layouts, look and setup list. */
import {
  appearance,
  type DashboardSummary,
  dashboard,
  nav,
  type StoredLayout,
} from "../../bridge/contract/home.ts";
import type { Appearance, LayoutReply, SetupChecklist } from "../../domain/api/home.ts";
import { cloudDb } from "../account/cloud-db.ts";
import { loadSessionToken } from "../account/session.ts";
import { workerApi } from "../account/worker-api.ts";
import { dayCounts, firstDate, type MinuteCount } from "./day-counts.ts";
import { type Endpoint, serve } from "./endpoint.ts";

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
  serve(endpoint, nav, layoutHandlers("/nav-layout"), { logFailures: false });
  serve(
    endpoint,
    appearance,
    {
      get: () => workerApi("/appearance"),
      async save({ theme, accent }) {
        const body: Partial<Appearance> = {};
        if (typeof theme === "string") body.theme = theme;
        if (typeof accent === "string") body.accent = accent;
        if (Object.keys(body).length === 0) throw new Error("Nothing to save.");
        return workerApi("/appearance", { method: "PUT", body });
      },
    },
    { logFailures: false },
  );
}

function layoutHandlers<Layout>(path: string) {
  return {
    layoutGet: (): Promise<StoredLayout<Layout>> =>
      workerApi<LayoutReply<Layout>>(path).catch(() => ({ layout: null, unreadable: true })),
    layoutSave: (layout: Layout) => workerApi(path, { method: "PUT", body: { layout } }),
    layoutReset: () => workerApi(path, { method: "DELETE" }),
  };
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
