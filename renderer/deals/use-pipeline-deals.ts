/** The deals of the chosen pipeline, as far as the filters leave them, with their stages. */
import { startOfMonth } from "date-fns";
import { useCallback, useMemo, useState } from "react";
import type { Deal, DealStageRecord, PipelineRecord } from "../../domain/api/deals.ts";
import { type StageFigures, stageFigures } from "../../domain/deal-figures.ts";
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
import { useSteadyRows } from "./steady-rows.ts";
import { useMoves } from "./use-moves.ts";

/** What is new about a deal; the rest stays as it is by then. */
export type DealChange = Pick<Deal, "id"> & Partial<Deal>;

interface Setup {
  stages: readonly DealStageRecord[];
  pipelines: readonly PipelineRecord[];
  figures: readonly StageFigures[];
}
const NO_SETUP: Setup = { stages: [], pipelines: [], figures: [] };

/** More than the highest window shows of a column. */
const IN_SIGHT = 20;
/** Several people work on one board. */
const BOARD_EVERY_MS = 30_000;

export function usePipelineDeals(fields: readonly FilterField[], isBoard: boolean) {
  const view = useViewInRoute({ entity: "deals", ...dealFilter });
  const isNarrowed = isFiltered(view.filter);
  const everyMs = isBoard ? BOARD_EVERY_MS : undefined;
  const since = startOfMonth(new Date()).toISOString();
  // Kept like the deals, so that a page opened again stands at once.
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
    loadFirst:
      isBoard && !isNarrowed ? (perStage) => apiClient.deals.list({ perStage }) : undefined,
    visibleCount: IN_SIGHT,
    everyMs,
  });
  const { change } = list;
  const stored = useCallback(
    (deal: DealChange) =>
      change((rows) => rows.map((row) => (row.id === deal.id ? { ...row, ...deal } : row))),
    [change],
  );
  const reload = useCallback(() => {
    list.reload();
    setup.reload();
  }, [list.reload, setup.reload]);
  const { stages: allStages, pipelines, figures: counted } = setup.rows[0] ?? NO_SETUP;
  const { deals: all, move } = useMoves(
    useSteadyRows(list.rows),
    list.isPartial ? counted : null,
    stored,
    reload,
  );
  const [chosen, setChosen] = useState(loadLastPipelineId);
  const pipeline = pickPipeline(pipelines, chosen);
  const stages = useMemo(
    () => stagesOf(pipeline, allStages, pipelines),
    [pipeline, allStages, pipelines],
  );

  const deals = useMemo(() => {
    if (pipelines.length < 2) return all;
    const own = new Set(stages.map(({ id }) => id));
    return all.filter(({ stage_id }) => own.has(stage_id));
  }, [all, stages, pipelines.length]);
  const shown = useMemo(() => {
    const [byText, byConditions] = [dealMatcher(view.filter), matcherFor(view.filter, fields)];
    return deals.filter((deal) => byText(deal) && byConditions(deal));
  }, [deals, view.filter, fields]);

  const figures = useMemo(
    () =>
      list.isPartial
        ? counted.filter(({ stage_id }) => stages.some(({ id }) => id === stage_id))
        : stageFigures(deals, since),
    [list.isPartial, counted, stages, deals, since],
  );
  const shownFigures = useMemo(
    () => (isNarrowed ? stageFigures(shown, since) : figures),
    [isNarrowed, shown, since, figures],
  );

  return {
    view,
    list: {
      ...list,
      reload,
      loading: list.loading || setup.loading,
      error: list.error ?? setup.error,
    },
    all,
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
      setChosen(id);
    },
    move,
    stored,
  };
}
