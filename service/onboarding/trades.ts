/** Sets an account up for a trade, at the first run or later. Doing it again changes nothing more. */
import type { DealStageRecord } from "../../domain/api/deals.ts";
import type { RoleTemplatePreview } from "../../domain/api/onboarding.ts";
import { TAG_COLORS } from "../../domain/tag-colors.ts";
import { findTrade, planStages, type StagePlan, stageKind, tradeOf } from "../../domain/trades.ts";
import {
  createStage,
  dealCount,
  deleteStage,
  pipelines,
  reorderStages,
  stagesOf,
  updateStage,
} from "../deals/stages.ts";
import type { Tx } from "../store/account.ts";
import { findOrCreateTag } from "../tags/tags.ts";

/** What a trade, in the user's own words, would set up. */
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
  renameStages(tx, typed);
}

/**
 * Gives the first pipeline the stages of a trade. Stages keep their deals and take new names in their order; those
 * left over go when they are empty, and else stay before the closing ones.
 */
export function renameStages(tx: Tx, typed: string): void {
  const pipeline = pipelines(tx)[0];
  if (!pipeline) return;
  const plan = planStages(tradeOf(findTrade(typed)).stages);
  const left = stagesOf(tx, pipeline.id).filter((stage) => !stage.archived);
  const take = (planned: StagePlan): DealStageRecord | undefined => {
    const at = left.findIndex((stage) => stageKind(stage) === stageKind(planned));
    return at < 0 ? undefined : left.splice(at, 1)[0];
  };

  const renamed = plan.map((stage) => {
    const former = take(stage);
    const { id } = former
      ? updateStage(tx, former.id, { name: stage.name, color: stage.color })
      : createStage(tx, { ...stage, pipeline_id: pipeline.id });
    return id;
  });
  const kept = left.filter((stage) => {
    if (dealCount(tx, stage.id) > 0) return true;
    deleteStage(tx, stage.id);
    return false;
  });
  renamed.splice(-2, 0, ...kept.map((stage) => stage.id));
  reorderStages(tx, renamed);
}
