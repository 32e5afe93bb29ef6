/** Deals: the one way in which routes, imports and other areas create and change them. */
import type { DealFields, DealRecord } from "../../domain/api/deals.ts";
import { refuse } from "../http/refusal.ts";
import type { RecordKind } from "../records/lifecycle.ts";
import { insert, type Tx, update } from "../store/account.ts";
import { change } from "../store/change.ts";
import type { Db } from "../store/sqlite.ts";
import { setCustomFieldValues } from "../tags/custom-fields.ts";
import { dealCount, findStage, firstOpenStage, stageById } from "./stages.ts";

export const dealKind: RecordKind = {
  entity: "deal",
  table: "deals",
  parts: [
    { table: "deal_tags", column: "deal_id" },
    { table: "custom_field_values", column: "entity_id" },
    { table: "notes", column: "deal_id" },
    { table: "tasks", column: "deal_id" },
    { table: "task_series", column: "deal_id" },
  ],
  describe: (deal) => aboutDeal(deal as unknown as DealRecord),
  deletedEvent: "deal.deleted",
};

export function dealById(db: Db, id: string): DealRecord {
  const deal = db.get<DealRecord>("SELECT * FROM deals WHERE id = ? AND deleted_at IS NULL", id);
  if (!deal) throw refuse("NOT_FOUND", "This deal is no longer there.");
  return deal;
}

export function createDeal(tx: Tx, fields: DealFields): DealRecord {
  const { custom_fields = {}, stage_id, position, ...columns } = fields;
  const stage = stage_id ? stageById(tx, stage_id) : firstOpenStage(tx);
  const last = dealCount(tx, stage.id);
  const id = insert(tx, "deals", {
    ...columns,
    title: columns.title ?? "",
    stage_id: stage.id,
    position: last,
  });
  if (position !== undefined && position < last) placeInStage(tx, id, stage.id, position);
  setCustomFieldValues(tx, "deal", id, custom_fields);
  const deal = dealById(tx, id);
  log(tx, deal, "created", "deal.created");
  logOutcome(tx, deal);
  return deal;
}

export function updateDeal(tx: Tx, id: string, patch: DealFields): DealRecord {
  const before = dealById(tx, id);
  const { custom_fields = {}, stage_id, position, ...columns } = patch;
  const stage = stage_id ? stageById(tx, stage_id) : undefined;
  update(tx, "deals", id, { ...columns });
  setCustomFieldValues(tx, "deal", id, custom_fields);
  if (stage || position !== undefined) {
    placeInStage(tx, id, stage?.id ?? before.stage_id, position);
  }

  const deal = dealById(tx, id);
  const hasMoved = deal.stage_id !== before.stage_id;
  if (hasMoved) {
    log(tx, deal, "stage_moved", "deal.stage_changed", { to_stage: stage?.name });
    logOutcome(tx, deal);
  }
  const hasChanged = Object.keys(columns).length + Object.keys(custom_fields).length > 0;
  if (hasChanged) log(tx, deal, "updated", "deal.updated");
  return deal;
}

/** A restored deal whose stage is gone would stand in no column of the board. */
export function placeRestoredDeals(tx: Tx, ids: string[]): void {
  for (const id of ids) {
    const deal = dealById(tx, id);
    placeInStage(tx, id, findStage(tx, deal.stage_id)?.id ?? firstOpenStage(tx).id);
  }
}

/** Puts a deal at its place and closes the gaps; without a place, last. */
function placeInStage(tx: Tx, id: string, stageId: string, position?: number): void {
  const from = dealById(tx, id).stage_id;
  update(tx, "deals", id, { stage_id: stageId });
  const others = dealsIn(tx, stageId).filter((deal) => deal !== id);
  others.splice(position ?? others.length, 0, id);
  number(tx, others);
  if (from !== stageId) number(tx, dealsIn(tx, from));
}

function dealsIn(db: Db, stageId: string): string[] {
  return db
    .all<{ id: string }>(
      "SELECT id FROM deals WHERE stage_id = ? AND deleted_at IS NULL ORDER BY position, created_at DESC",
      stageId,
    )
    .map((deal) => deal.id);
}

/** The numbering touches no `updated_at`: the other deals have not changed. */
function number(tx: Tx, ids: string[]): void {
  tx.run(
    `UPDATE deals SET position = place.key FROM json_each(?) AS place
     WHERE deals.id = place.value AND deals.position <> place.key`,
    JSON.stringify(ids),
  );
}

function aboutDeal(deal: DealRecord): Record<string, unknown> {
  return {
    name: deal.title,
    deal_id: deal.id,
    contact_id: deal.contact_id,
    company_id: deal.company_id,
  };
}

type DealEvent = "created" | "updated" | "stage_changed" | "won" | "lost";

function log(
  tx: Tx,
  deal: DealRecord,
  action: string,
  event: `deal.${DealEvent}`,
  more: Record<string, unknown> = {},
): void {
  change(tx, {
    entity: "deal",
    id: deal.id,
    action,
    metadata: { ...aboutDeal(deal), ...more },
    event,
    payload: { ...deal },
  });
}

/** Each entry into a stage that closes deals is told; a won deal's date is read from it. */
function logOutcome(tx: Tx, deal: DealRecord): void {
  const stage = stageById(tx, deal.stage_id);
  if (stage.is_won) log(tx, deal, "won", "deal.won");
  else if (stage.is_lost) log(tx, deal, "lost", "deal.lost", { reason: deal.lost_reason });
}
