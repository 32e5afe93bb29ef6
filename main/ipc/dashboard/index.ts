/** The home screen: its figures, its layout and the setup list. */
import { dashboard } from "../../../bridge/contract/dashboard.ts";
import type { DashboardFigures, DashboardSummary } from "../../../domain/api/dashboard.ts";
import type { SetupChecklist } from "../../../domain/api/onboarding.ts";
import { loadSessionToken } from "../../account/session.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { readLayout } from "../settings.ts";

export function registerDashboardHandlers(endpoint: Endpoint): void {
  serve(
    endpoint,
    dashboard,
    {
      figures,
      summary,
      setupChecklist: () =>
        workerApi<SetupChecklist>("/setup-checklist").catch(() => ({
          items: [],
          remaining: 0,
          complete: false,
        })),
      layoutGet: () => readLayout("/dashboard-layout"),
    },
    { logFailures: false },
  );
}

/** The days begin at midnight in the time zone of this computer. */
const figures = () =>
  workerApi<DashboardFigures>("/dashboard-figures", {
    query: { zone: Temporal.Now.timeZoneId() },
  });

async function summary(): Promise<DashboardSummary> {
  if (loadSessionToken()) return (await figures()).summary;
  const none = { series_30d: new Array<number>(30).fill(0), delta_7d: 0 };
  return { contacts: none, open_deals: none, won_deals: none, messages: none };
}
