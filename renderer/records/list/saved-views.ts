/** Loads saved views, and reads their filters. */
import type { ListedView } from "../../../bridge/contract/tags.ts";
import { apiClient } from "../../api/client.ts";
import { useAppStore } from "../../stores/app.ts";
import { useLoad } from "../../ui/use-load.ts";
import { type FilterCondition, GONE } from "../filter/model.ts";

const NONE: ListedView[] = [];

/** `entity` is a plural, such as "contacts". Returns no views if loading fails. */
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

/** The parts of a view's filter. Values of a wrong type are ignored. */
export interface ViewFilter {
  query: string;
  tagName?: string;
  status?: string;
  conditions?: FilterCondition[];
}

/**
 * If the view uses something that was deleted, it matches nothing and says why, until the user removes that condition.
 */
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
