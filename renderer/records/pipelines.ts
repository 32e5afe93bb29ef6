/** The current pipeline, its stages, and the expected value of its deals. */
import type { DealStageRecord, PipelineRecord } from "../../domain/api/deals.ts";

type Stage = Pick<DealStageRecord, "pipeline_id" | "is_won" | "is_lost" | "probability" | "id">;

const LAST_PIPELINE = "hv:deals-pipeline";

/** The pipeline that was last chosen on the deals page or in the settings. */
export const loadLastPipelineId = (): string | null => localStorage.getItem(LAST_PIPELINE);
export const saveLastPipelineId = (id: string): void => localStorage.setItem(LAST_PIPELINE, id);

export function pickPipeline(
  pipelines: readonly PipelineRecord[],
  id: string | null,
): PipelineRecord | null {
  const named = pipelines.find((pipeline) => pipeline.id === id);
  return named ?? pipelines.find(({ is_default }) => is_default) ?? pipelines[0] ?? null;
}

/** Returns all stages if there is only one pipeline or none is chosen. */
export function stagesOf<S extends Stage>(
  pipeline: PipelineRecord | null,
  stages: readonly S[],
  pipelines: readonly PipelineRecord[],
): readonly S[] {
  if (!pipeline || pipelines.length < 2) return stages;
  const first = pipelines[0]?.id;
  return stages.filter((stage) => (stage.pipeline_id ?? first) === pipeline.id);
}

export const isOpen = (deal: { is_won: 0 | 1; is_lost: 0 | 1 }) => !deal.is_won && !deal.is_lost;

/** The chance of winning, from 0 to 1. Null if none is set. */
export function stageWinWeight(stage: Stage | undefined): number | null {
  if (stage?.is_won) return 1;
  if (stage?.is_lost) return 0;
  return stage?.probability == null ? null : stage.probability / 100;
}

/** The sum of all open deals, each multiplied by its chance. Null if no stage has a chance. */
export function weightedOpenValue(
  deals: readonly { stage_id: string; value_cents: number }[],
  stages: readonly Stage[],
): number | null {
  const open = new Map(stages.filter(isOpen).map((stage) => [stage.id, stageWinWeight(stage)]));
  const weighted = deals.flatMap(({ stage_id, value_cents }) => {
    const weight = open.get(stage_id);
    return weight == null ? [] : [value_cents * weight];
  });
  return weighted.length === 0 ? null : Math.round(weighted.reduce((sum, part) => sum + part));
}
