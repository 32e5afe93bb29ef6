/** Loads the data of the home screen. If a part fails, it is empty, and `failed` names it. */
import { startOfToday, startOfTomorrow } from "date-fns";
import type { ActivityEntry } from "../../bridge/contract/tags.ts";
import type { InvoicesReply } from "../../domain/api/billing/invoices.ts";
import type { DashboardFigures, StageFigures } from "../../domain/api/dashboard.ts";
import { apiClient } from "../api/client.ts";
import { preloadable } from "../api/preloadable.ts";
import { loadOrFallback } from "../records/partial-load.ts";
import type { ShownTask } from "../records/projected-task.ts";

/** The names and the order that the notice about failed parts uses. */
const PARTS = [
  "recent activity",
  "the contact count",
  "tasks",
  "deals",
  "unpaid invoices",
  "texts",
  "emails",
] as const;
export type DashboardPart = (typeof PARTS)[number];

export interface DashboardData {
  activity: ActivityEntry[];
  figures: DashboardFigures;
  /** Tasks that were open when loaded, and are due before tomorrow. Completed ones stay until the next load. */
  tasks: ShownTask[];
  /** The most overdue invoices, and the totals of all. */
  unpaid: InvoicesReply;
  failed: DashboardPart[];
}

const NO_SERIES = { series_30d: [], delta_7d: 0 };
const NO_FIGURES: DashboardFigures = {
  stopped: [],
  contact_count: 0,
  open_stages: [],
  open_count: 0,
  quiet_count: 0,
  won_count: 0,
  won_cents: 0,
  replies: [],
  unread_texts: 0,
  summary: {
    contacts: NO_SERIES,
    open_deals: NO_SERIES,
    won_deals: NO_SERIES,
    messages: NO_SERIES,
  },
};
const NO_INVOICES: InvoicesReply = {
  invoices: [],
  total: 0,
  outstanding: {},
  overdue_by_currency: {},
  status_totals: { outstanding: 0, all: 0, draft: 0, paid: 0 },
};
export const NO_DATA: DashboardData = {
  activity: [],
  figures: NO_FIGURES,
  tasks: [],
  unpaid: NO_INVOICES,
  failed: [],
};

const MAX_UNPAID_ROWS = 8;

export const lateInvoices = ({ overdue_by_currency }: InvoicesReply): number =>
  Object.values(overdue_by_currency).reduce((sum, count) => sum + count, 0);

export const openCents = (stages: readonly StageFigures[]): number =>
  stages.reduce((sum, { value_cents }) => sum + value_cents, 0);

/** Loads the stored tasks, and today's dates of repeating tasks, which aren't stored yet. */
async function loadOpenTasks(): Promise<ShownTask[]> {
  const [from, to] = [startOfToday().toISOString(), startOfTomorrow().toISOString()];
  const [stored, projected] = await Promise.all([
    apiClient.tasks.list({ openDueBefore: to }),
    apiClient.tasks.projectOccurrences({ from, to }),
  ]);
  return [...stored, ...projected];
}

export const dashboardRequest = preloadable(loadDashboard);

async function loadDashboard(): Promise<DashboardData> {
  const failures: string[] = [];
  const loadPart = <T>(load: () => Promise<T>, fallback: T, label: DashboardPart) =>
    loadOrFallback(Promise.try(load), fallback, label, failures);
  const [activity, figures, tasks, unpaid] = await Promise.all([
    loadPart(() => apiClient.activity.list({ limit: 12 }), [], "recent activity"),
    loadPart(apiClient.dashboard.figures, NO_FIGURES, "deals"),
    loadPart(loadOpenTasks, [], "tasks"),
    loadPart(
      () => apiClient.invoices.list({ outstanding: true, due_first: true, limit: MAX_UNPAID_ROWS }),
      NO_INVOICES,
      "unpaid invoices",
    ),
  ]);
  // One request loads all of these.
  if (figures === NO_FIGURES) failures.push("the contact count", "texts", "emails");
  const failed = PARTS.filter((label) => failures.includes(label));
  return { activity, figures, tasks, unpaid, failed };
}
