/** What the home screen shows, read in one pass. A part that fails is left empty and named. */
import { startOfToday, startOfTomorrow } from "date-fns";
import type { DashboardSummary } from "../../bridge/contract/dashboard.ts";
import type { ListedDeal } from "../../bridge/contract/deals.ts";
import type { ActivityEntry } from "../../bridge/contract/tags.ts";
import type { DealStageRecord } from "../../domain/api/deals.ts";
import { apiClient } from "../api/client.ts";
import type { ShownTask } from "../calendar/projected.ts";
import { loadOrFallback } from "../records/partial-load.ts";

/** As the notice about a failed load names them, in its order. */
const PARTS = ["recent activity", "the contact count", "tasks", "deals"] as const;
export type DashboardPart = (typeof PARTS)[number];

export interface DashboardData {
  activity: ActivityEntry[];
  contactCount: number;
  summary: DashboardSummary | null;
  /** Open and due before tomorrow; those ticked off since stay. */
  tasks: ShownTask[];
  deals: ListedDeal[];
  stages: DealStageRecord[];
  failed: DashboardPart[];
}

export const NO_DATA: DashboardData = {
  activity: [],
  contactCount: 0,
  summary: null,
  tasks: [],
  deals: [],
  stages: [],
  failed: [],
};

/** Those that were stored, and today's dates of series that nobody has touched yet. */
async function openTasks(): Promise<ShownTask[]> {
  const [from, to] = [startOfToday().toISOString(), startOfTomorrow().toISOString()];
  const [stored, projected] = await Promise.all([
    apiClient.tasks.list({ openDueBefore: to }),
    apiClient.tasks.projectOccurrences({ from, to }),
  ]);
  return [...stored, ...projected];
}

export async function loadDashboard(): Promise<DashboardData> {
  const failures: string[] = [];
  const part = <T>(load: () => Promise<T>, fallback: T, label: DashboardPart) =>
    loadOrFallback(Promise.try(load), fallback, label, failures);
  const [activity, contactCount, summary, tasks, deals, stages] = await Promise.all([
    part(() => apiClient.activity.list({ limit: 12 }), [], "recent activity"),
    part(apiClient.contacts.count, 0, "the contact count"),
    Promise.try(apiClient.dashboard.summary).catch(() => null),
    part(openTasks, [], "tasks"),
    part(() => apiClient.deals.list({ customFields: false }), [], "deals"),
    part(() => apiClient.deals.stages.list(), [], "deals"),
  ]);
  const failed = PARTS.filter((label) => failures.includes(label));
  return { activity, contactCount, summary, tasks, deals, stages, failed };
}
