/** Sets up an account for a trade. Doing this again changes nothing. */
import type { DealStageRecord } from "../../domain/api/deals.ts";
import type { RoleTemplatePreview } from "../../domain/api/onboarding.ts";
import { TAG_COLORS } from "../../domain/tag-colors.ts";
import { foldText } from "../../domain/text.ts";
import { findTrade, planStages, type StagePlan, stageKind, tradeOf } from "../../domain/trades.ts";
import type { Tx } from "../core/store/account.ts";
import {
  createStage,
  dealCount,
  deleteStage,
  pipelines,
  reorderStages,
  stagesOf,
  updateStage,
} from "../deals/stages.ts";
import { findOrCreateTag } from "../tags/tags.ts";

/** Shows what the trade in the user's words would set up. */
export function previewTrade(typed: string): RoleTemplatePreview {
  const id = findTrade(typed);
  const { label, stages } = tradeOf(id);
  return {
    role: id ?? "other",
    label,
    matched: id !== undefined,
    stages: planStages(stages).map((stage) => ({ name: stage.name, kind: stageKind(stage) })),
  };
}

export function applyTrade(tx: Tx, typed: string): void {
  const colors = Object.values(TAG_COLORS);
  tradeOf(findTrade(typed)).tags.forEach((name, i) => {
    findOrCreateTag(tx, name, colors[i % colors.length]);
  });
  setStages(tx, typed);
}

/** Renames the stages of the first pipeline to those of a trade. Doesn't add or remove any. */
export function renameStages(tx: Tx, typed: string): void {
  const pipeline = pipelines(tx)[0];
  if (!pipeline) return;
  for (const { planned, stage } of matchStages(tx, pipeline.id, typed).found) {
    if (stage) updateStage(tx, stage.id, { name: planned.name });
  }
}

/**
 * Gives the first pipeline the stages of a trade. Existing stages keep their deals and get new names. Stages that are
 * left over are deleted if they are empty; otherwise they stay before the won and lost stages.
 */
function setStages(tx: Tx, typed: string): void {
  const pipeline = pipelines(tx)[0];
  if (!pipeline) return;
  const { found, left } = matchStages(tx, pipeline.id, typed);
  const ids = found.map(({ planned, stage }) => {
    const { name, color } = planned;
    return stage
      ? updateStage(tx, stage.id, { name, color }).id
      : createStage(tx, { ...planned, pipeline_id: pipeline.id }).id;
  });
  const kept = left.filter((stage) => {
    if (dealCount(tx, stage.id) > 0) return true;
    deleteStage(tx, stage.id);
    return false;
  });
  ids.splice(-2, 0, ...kept.map((stage) => stage.id));
  reorderStages(tx, ids);
}

interface StageMatch {
  planned: StagePlan;
  stage: DealStageRecord | undefined;
}

/**
 * Chooses an existing stage for each stage of the trade: the one with the same name, otherwise the next one of the same
 * kind. So no two stages get the same name.
 */
function matchStages(tx: Tx, pipelineId: string, typed: string) {
  const plan = planStages(tradeOf(findTrade(typed)).stages);
  const remaining = stagesOf(tx, pipelineId).filter((stage) => !stage.archived);
  const take = (fits: (stage: DealStageRecord) => boolean) => {
    const at = remaining.findIndex(fits);
    return at < 0 ? undefined : remaining.splice(at, 1)[0];
  };
  const isSameKind = (planned: StagePlan) => (stage: DealStageRecord) =>
    stageKind(stage) === stageKind(planned);
  const sameName = plan.map((planned) =>
    take((stage) => isSameKind(planned)(stage) && foldText(stage.name) === foldText(planned.name)),
  );
  const found = plan.map(
    (planned, i): StageMatch => ({ planned, stage: sameName[i] ?? take(isSameKind(planned)) }),
  );
  return { found, left: remaining };
}
