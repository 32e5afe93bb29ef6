/** Loads the fields of a list filter, with custom fields, statuses and stages. */
import { useMemo } from "react";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";
import { type FilterEntity, type FilterField, filterFieldsFor } from "./model.ts";

export interface FilterFields {
  fields: FilterField[];
  customFields: CustomField[];
  /** Loads statuses and stages again, which may have changed elsewhere. */
  refresh: () => void;
}

const NONE: never[] = [];
const NO_OPTIONS = {};

/** If loading fails, select fields have no options, but the other conditions work. */
export function useFilterFields(
  entity: FilterEntity,
  extraOptions: Readonly<Record<string, readonly string[]>> = NO_OPTIONS,
): FilterFields {
  const custom = useLoad(
    async () => (entity === "task" ? NONE : apiClient.customFields.list(entity)),
    [entity],
  );
  const choices = useLoad(() => choicesFor(entity), [entity]);
  const customFields = custom.state === "loaded" ? custom.value : NONE;
  const loaded = choices.state === "loaded" ? choices.value : NO_OPTIONS;
  const fields = useMemo(
    () => filterFieldsFor(entity, customFields, { ...loaded, ...extraOptions }),
    [entity, customFields, loaded, extraOptions],
  );
  return { fields, customFields, refresh: choices.reload };
}

async function choicesFor(entity: FilterEntity): Promise<Record<string, string[]>> {
  if (entity === "contact") {
    const { statuses } = await apiClient.contactStatuses.list();
    return { status_name: statuses.map(({ name }) => name) };
  }
  if (entity === "deal") {
    const stages = await apiClient.deals.stages.list();
    return { stage_name: [...new Set(stages.map(({ name }) => name))] };
  }
  return {};
}
