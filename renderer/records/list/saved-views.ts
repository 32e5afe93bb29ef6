/** The saved views of a list, as the page loads them and reads their filters. */
import type { ListedView } from "../../../bridge/contract/tags.ts";
import { apiClient } from "../../api/client.ts";
import { useAppStore } from "../../stores/app.ts";
import { useLoad } from "../../ui/use-load.ts";
import { type FilterCondition, GONE } from "../filter/model.ts";

const NONE: ListedView[] = [];

/** `entity` in the plural that pages use. Without an answer there are none. */
export function useSavedViews(entity: string): { views: ListedView[]; reload: () => void } {
  const load = useLoad(async () => {
    try {
      return await apiClient.savedViews.list(entity);
    } finally {
      void useAppStore.getState().refreshSavedViews();
    }
  }, [entity]);
  return { views: load.state === "loaded" ? load.value : NONE, reload: load.reload };
}

/** What any list may keep in a view; whatever isn't of its type counts as not there. */
export interface ViewFilter {
  query: string;
  tagName?: string;
  status?: string;
  conditions?: FilterCondition[];
}

/** One that asks for what was deleted shows nothing, and says so, until somebody takes that condition away. */
export function parseViewFilter({
  filter_json,
  problem,
}: Pick<ListedView, "filter_json" | "problem">): ViewFilter {
  const stored = objectOf(filter_json);
  const text = (value: unknown) => (typeof value === "string" && value ? value : undefined);
  const conditions = Array.isArray(stored.conditions) ? [...stored.conditions] : [];
  if (problem) conditions.push({ id: GONE, fieldKey: GONE, operator: "eq", value: problem });
  return {
    query: text(stored.query) ?? "",
    tagName: text(stored.tagName),
    status: text(stored.status),
    ...(conditions.length > 0 && { conditions }),
  };
}

function objectOf(stored: unknown): Record<string, unknown> {
  try {
    const value = typeof stored === "string" ? JSON.parse(stored) : stored;
    return typeof value === "object" && value !== null ? value : {};
  } catch {
    return {};
  }
}
