/** Pipelines and their stages. Every stage belongs to a pipeline. */
import type { DealStageRecord, PipelineRecord } from "../../domain/api/deals.ts";
import { planStages, type StagePlan, stageKind, TRADES, tradeOf } from "../../domain/trades.ts";
import { mergeWithStored } from "../core/records/changes.ts";
import { renameUses, stopUses } from "../core/records/uses.ts";
import { refuse } from "../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

type StageFields = Partial<
  Pick<
    DealStageRecord,
    "name" | "position" | "color" | "is_won" | "is_lost" | "archived" | "probability" | "rot_days"
  >
>;

const NEW_STAGE_COLOR = "#0EA5E9";

export function pipelines(db: Db): PipelineRecord[] {
  return db
    .all<{ id: string; name: string; is_default: number }>(
      `SELECT id, name, is_default FROM pipelines WHERE deleted_at IS NULL
       ORDER BY is_default DESC, created_at`,
    )
    .map((pipeline) => ({ ...pipeline, is_default: pipeline.is_default === 1 }));
}

export function pipelineById(db: Db, id: string): PipelineRecord {
  const pipeline = pipelines(db).find((pipeline) => pipeline.id === id);
  if (!pipeline) throw refuse("NOT_FOUND", "This pipeline is no longer there.");
  return pipeline;
}

export function seedPipeline(tx: Tx): void {
  const id = insert(tx, "pipelines", {
    id: `pl-default-${tx.userId}`,
    name: "Sales",
    is_default: 1,
  });
  addStages(tx, id, planStages(TRADES.other.stages));
}

export function createPipeline(
  tx: Tx,
  name: string,
  stages: string[] = tradeOf("other").stages,
): PipelineRecord {
  const id = insert(tx, "pipelines", { name });
  addStages(tx, id, planStages(stages));
  return pipelineById(tx, id);
}

function addStages(tx: Tx, pipelineId: string, stages: StagePlan[]): void {
  for (const stage of stages) createStage(tx, { ...stage, pipeline_id: pipelineId });
}

export function deletePipeline(tx: Tx, id: string): void {
  const pipeline = pipelines(tx).find((pipeline) => pipeline.id === id);
  if (!pipeline) return;
  if (pipeline.is_default) throw refuse("CONFLICT", "The first pipeline can't be deleted.");
  const stages = stagesOf(tx, id);
  const deals = stages.reduce((sum, stage) => sum + dealCount(tx, stage.id), 0);
  if (deals > 0) {
    const dealsText = deals === 1 ? "1 deal" : `${deals} deals`;
    throw refuse(
      "CONFLICT",
      `"${pipeline.name}" still has ${dealsText}. Move or delete them first.`,
    );
  }
  for (const stage of stages) stopUses(tx, "deal_stages", stage.id);
  softDelete(tx, "pipelines", id);
}

export function stagesOf(db: Db, pipelineId: string): DealStageRecord[] {
  return db.all(
    "SELECT * FROM deal_stages WHERE pipeline_id = ? AND deleted_at IS NULL ORDER BY position",
    pipelineId,
  );
}

export function findStage(db: Db, id: string | null | undefined): DealStageRecord | undefined {
  return db.get("SELECT * FROM deal_stages WHERE id = ? AND deleted_at IS NULL", id);
}

export function stageById(db: Db, id: string): DealStageRecord {
  const stage = findStage(db, id);
  if (!stage) throw refuse("NOT_FOUND", "This stage is no longer there.");
  return stage;
}

const allStages = (db: Db): DealStageRecord[] =>
  pipelines(db).flatMap((pipeline) => stagesOf(db, pipeline.id));

/** Prefers a stage of the same kind, so that won deals stay won, and one of the same pipeline. */
export function stageInPlaceOf(db: Db, id: string): DealStageRecord {
  const deleted = db.get<DealStageRecord>("SELECT * FROM deal_stages WHERE id = ?", id);
  const sameKind = allStages(db).filter(
    (stage) => deleted && stageKind(stage) === stageKind(deleted),
  );
  const samePipeline = sameKind.find((stage) => stage.pipeline_id === deleted?.pipeline_id);
  return samePipeline ?? sameKind[0] ?? firstOpenStage(db);
}

export function firstOpenStage(db: Db): DealStageRecord {
  const stages = allStages(db);
  const stage = stages.find((stage) => !stage.is_won && !stage.is_lost) ?? stages[0];
  if (!stage) throw refuse("CONFLICT", "Add a deal stage first: a deal needs one to stand in.");
  return stage;
}

/**
 * Puts the stage at the end of its pipeline, but before the won and lost ones. Without `pipeline_id`, it belongs to the
 * default pipeline.
 */
export function createStage(
  tx: Tx,
  { pipeline_id, ...fields }: StageFields & { pipeline_id?: string | null },
): DealStageRecord {
  const pipeline = pipeline_id ? pipelineById(tx, pipeline_id) : pipelines(tx)[0];
  if (!pipeline) throw refuse("CONFLICT", "Add a pipeline first: a stage belongs to one.");
  const stages = stagesOf(tx, pipeline.id);
  const isEnd = (stage: StageFields) => Boolean(stage.is_won || stage.is_lost);
  const index = isEnd(fields) ? stages.length : stages.findLastIndex((stage) => !isEnd(stage)) + 1;
  const id = insert(tx, "deal_stages", {
    name: "New stage",
    color: NEW_STAGE_COLOR,
    ...fields,
    pipeline_id: pipeline.id,
  });
  reorderStages(tx, stages.map((stage) => stage.id).toSpliced(index, 0, id));
  return stageById(tx, id);
}

/** A stage can't be both won and lost, so setting one clears the other. */
export function updateStage(
  tx: Tx,
  id: string,
  body: StageFields & { before?: StageFields },
): DealStageRecord {
  const before = stageById(tx, id);
  const patch = mergeWithStored(before, body);
  const other = patch.is_won ? { is_lost: 0 } : patch.is_lost ? { is_won: 0 } : {};
  if (patch.name) renameUses(tx, "deal_stages", id, patch.name);
  update(tx, "deal_stages", id, { ...patch, ...other });
  const after = stageById(tx, id);
  if (stageKind(after) !== stageKind(before)) {
    // Deals that have a date keep it, so that nothing is lost if the user changes the stage by mistake and back.
    tx.run("UPDATE deals SET closed_at = ? WHERE stage_id = ? AND closed_at IS NULL", tx.now, id);
  }
  return after;
}

/** Takes the stages of one pipeline in their new order. */
export function reorderStages(tx: Tx, ids: string[]): void {
  ids.forEach((id, i) => void update(tx, "deal_stages", id, { position: i + 1 }));
}

/** `next` is the stage to which its deals were moved. */
export function deleteStage(tx: Tx, id: string, next?: string): void {
  const count = dealCount(tx, id);
  if (count > 0) {
    const deals = count === 1 ? "1 deal" : `${count} deals`;
    const message = `Cannot delete stage — ${deals} would be orphaned.`;
    throw refuse("DEAL_STAGE_IN_USE", message, { count });
  }
  stopUses(tx, "deal_stages", id, next);
  softDelete(tx, "deal_stages", id);
}

export function dealCount(db: Db, stageId: string): number {
  const row = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM deals WHERE stage_id = ? AND deleted_at IS NULL",
    stageId,
  );
  return row?.n ?? 0;
}
