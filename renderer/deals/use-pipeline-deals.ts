/** Loads the deals and stages of the chosen pipeline, and applies the filters. */
import { startOfMonth } from "date-fns";
import { useCallback, useMemo, useState } from "react";
import type { Deal, DealStageRecord, PipelineRecord } from "../../domain/api/deals.ts";
import { type StageFigures, sumByStage } from "../../domain/deal-figures.ts";
import { apiClient } from "../api/client.ts";
import { matcherFor } from "../records/filter/match.ts";
import type { FilterField } from "../records/filter/model.ts";
import { useRows } from "../records/list/rows.ts";
import { useViewInRoute } from "../records/list/view-in-route.ts";
import {
  loadLastPipelineId,
  pickPipeline,
  saveLastPipelineId,
  stagesOf,
} from "../records/pipelines.ts";
import { dealFilter, dealMatcher, isFiltered } from "./filter.ts";
import { useStableRows } from "./stable-rows.ts";
import { useMoves } from "./use-moves.ts";

/** Only the changed fields of a deal, so that later changes of other fields are kept. */
export type DealChange = Pick<Deal, "id"> & Partial<Deal>;

interface Setup {
  stages: readonly DealStageRecord[];
  pipelines: readonly PipelineRecord[];
  figures: readonly StageFigures[];
}
const NO_SETUP: Setup = { stages: [], pipelines: [], figures: [] };

/** More cards than a column shows in the highest window. */
const VISIBLE_CARDS = 20;
/** Polls for changes by colleagues. */
const POLL_MS = 30_000;

export function usePipelineDeals(fields: readonly FilterField[], isBoard: boolean) {
  const view = useViewInRoute({ entity: "deals", ...dealFilter });
  const hasFilter = isFiltered(view.filter);
  const everyMs = isBoard ? POLL_MS : undefined;
  const since = startOfMonth(new Date()).toISOString();
  // Cached like the deals, so that the page is shown at once when it opens again.
  const setup = useRows<Setup>({
    kind: "deals",
    request: { setup: true },
    everyMs,
    async loadAll() {
      const [stages, pipelines, figures] = await Promise.all([
        apiClient.deals.stages.list(),
        apiClient.deals.pipelines.list().catch(() => []),
        apiClient.deals.figures(since),
      ]);
      return [{ stages, pipelines, figures }];
    },
  });
  const list = useRows<Deal>({
    kind: "deals",
    request: {},
    loadAll: () => apiClient.deals.list(),
    loadFirst: isBoard && !hasFilter ? (perStage) => apiClient.deals.list({ perStage }) : undefined,
    visibleCount: VISIBLE_CARDS,
    everyMs,
  });
  const { change } = list;
  const applyChange = useCallback(
    (deal: DealChange) =>
      change((rows) => rows.map((row) => (row.id === deal.id ? { ...row, ...deal } : row))),
    [change],
  );
  const reload = useCallback(() => {
    list.reload();
    setup.reload();
  }, [list.reload, setup.reload]);
  const { stages: allStages, pipelines, figures: loadedFigures } = setup.rows[0] ?? NO_SETUP;
  const { deals: allDeals, move } = useMoves(
    useStableRows(list.rows),
    list.isPartial ? loadedFigures : null,
    applyChange,
    reload,
  );
  const [pipelineId, setPipelineId] = useState(loadLastPipelineId);
  const pipeline = pickPipeline(pipelines, pipelineId);
  const stages = useMemo(
    () => stagesOf(pipeline, allStages, pipelines),
    [pipeline, allStages, pipelines],
  );

  const deals = useMemo(() => {
    if (pipelines.length < 2) return allDeals;
    const stageIds = new Set(stages.map(({ id }) => id));
    return allDeals.filter(({ stage_id }) => stageIds.has(stage_id));
  }, [allDeals, stages, pipelines.length]);
  const shown = useMemo(() => {
    const [byText, byConditions] = [dealMatcher(view.filter), matcherFor(view.filter, fields)];
    return deals.filter((deal) => byText(deal) && byConditions(deal));
  }, [deals, view.filter, fields]);

  const figures = useMemo(
    () =>
      list.isPartial
        ? loadedFigures.filter(({ stage_id }) => stages.some(({ id }) => id === stage_id))
        : sumByStage(deals, since),
    [list.isPartial, loadedFigures, stages, deals, since],
  );
  const shownFigures = useMemo(
    () => (hasFilter ? sumByStage(shown, since) : figures),
    [hasFilter, shown, since, figures],
  );

  return {
    view,
    list: {
      ...list,
      reload,
      loading: list.loading || setup.loading,
      error: list.error ?? setup.error,
    },
    allDeals,
    deals,
    shown,
    figures,
    shownFigures,
    stages,
    allStages,
    pipelines,
    pipeline,
    choosePipeline(id: string) {
      saveLastPipelineId(id);
      setPipelineId(id);
    },
    move,
    applyChange,
  };
}
