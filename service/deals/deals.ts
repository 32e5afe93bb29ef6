/** Creates, changes and moves deals, for routes, imports and other areas. */
import type { Deal, DealFields, DealRecord, DealStageRecord } from "../../domain/api/deals.ts";
import type { DeletionEvent, EventPayloads, StageMove } from "../../domain/events.ts";
import { DEAL_ROWS } from "../../domain/rows/deals.ts";
import { stageKind } from "../../domain/trades.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { assertNoConflict, changesOf } from "../core/records/changes.ts";
import type { RecordKind } from "../core/records/lifecycle.ts";
import { checkLinks } from "../core/records/links.ts";
import { readRecord } from "../core/records/read-record.ts";
import { refuse } from "../core/refusal.ts";
import { accountZone } from "../core/settings/zone.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { asOf, withoutEvents } from "../core/store/acting.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { setCustomFieldValues } from "../tags/custom-values.ts";
import { dealCount, findStage, firstOpenStage, stageById, stageInPlaceOf } from "./stages.ts";

export const dealKind: RecordKind = {
  entity: "deal",
  table: "deals",
  describe: aboutDeal,
  deletedEvent: "deal.deleted",
  restored: { event: "deal.restored", read: dealById },
};

export function dealById(db: Db, id: string): DealRecord {
  const deal = db.get<DealRecord>("SELECT * FROM deals WHERE id = ? AND deleted_at IS NULL", id);
  if (!deal) throw refuse("NOT_FOUND", "This deal is no longer there.");
  return deal;
}

/** Returns the deal as screens show it. */
export function loadDeal(db: Db, id: string): Deal {
  return readRecord(db, DEAL_ROWS, id);
}

export function createDeal(tx: Tx, fields: DealFields & { title: string }): DealRecord {
  const { custom_fields = {}, stage_id, position, ...columns } = fields;
  checkLinks(tx, columns);
  const stage = stageFor(tx, stage_id);
  const id = insert(tx, "deals", {
    ...columns,
    stage_id: stage.id,
    position: endPosition(tx, stage.id),
    closed_at: isEnd(stage) ? closedOn(tx, columns.close_date) : null,
  });
  if (position !== undefined) placeInStage(tx, id, stage.id, position);
  setCustomFieldValues(tx, "deal", id, custom_fields);
  const deal = dealById(tx, id);
  logDeal(tx, "created", "deal.created", deal);
  // The log shows the outcome on the day when the deal ended, which may be long ago.
  logOutcome(asOf(tx, deal.closed_at ?? tx.now), deal, stage);
  return deal;
}

/**
 * Workflows and webhooks may name a stage that was deleted since. Their deals go to the first open stage, so that no
 * lead is lost. Users get an error instead.
 */
function stageFor(tx: Tx, id: string | null | undefined): DealStageRecord {
  const isAutomatic = tx.by?.kind === "workflow" || tx.by?.kind === "webhook";
  if (!id || (isAutomatic && !findStage(tx, id))) return firstOpenStage(tx);
  return stageById(tx, id);
}

export function updateDeal(
  tx: Tx,
  id: string,
  patch: DealFields,
  startValues?: DealFields,
): DealRecord {
  const before = dealById(tx, id);
  if (startValues) assertNoConflict(loadDeal(tx, id), patch, startValues);
  const { custom_fields = {}, stage_id, position, ...columns } = patch;
  const from = findStage(tx, before.stage_id);
  const to = stage_id && stage_id !== before.stage_id ? stageById(tx, stage_id) : undefined;
  // A deal that is lost again doesn't keep the reason of the last time.
  if (to?.is_lost && !from?.is_lost) columns.lost_reason ??= null;

  const changes = changesOf(before, columns);
  checkLinks(tx, changes ?? {});
  const hasNewValues = setCustomFieldValues(tx, "deal", id, custom_fields);
  if (changes || hasNewValues) update(tx, "deals", id, { ...changes });
  if (to || position !== undefined) placeInStage(tx, id, to?.id ?? before.stage_id, position);
  if (to) endDeal(tx, id, from, to);

  const deal = dealById(tx, id);
  if (to) logMove(tx, deal, from, to);
  const changed = new Set(Object.keys(changes ?? {}));
  // The entry of the move tells why the deal was lost.
  if (to) changed.delete("lost_reason");
  if (changed.size > 0 || hasNewValues) logDeal(tx, "updated", "deal.updated", deal);
  return deal;
}

/** Moves all deals out of a stage. Call it in the transaction that deletes the stage. */
export function moveDeals(tx: Tx, fromId: string, toId: string): void {
  if (!findStage(tx, fromId)) return;
  moveToStage(tx, dealsIn(tx, fromId), fromId, toId);
  const [from, to] = [stageById(tx, fromId), stageById(tx, toId)];
  // Moves deleted deals too, so that they have a stage if they are restored.
  tx.run(
    `UPDATE deals SET stage_id = ?, closed_at = ${ends(from, to) ? "coalesce(closed_at, deleted_at)" : isEnd(to) ? "closed_at" : "NULL"}
     WHERE stage_id = ? AND deleted_at IS NOT NULL`,
    toId,
    fromId,
  );
}

/** Puts deals at the end of another stage, in their present order. */
export function moveToStage(tx: Tx, ids: string[], fromId: string, toId: string): void {
  if (fromId === toId) throw refuse("CONFLICT", "Cannot move deals to the stage being deleted.");
  const [from, to] = [stageById(tx, fromId), stageById(tx, toId)];
  const first = endPosition(tx, toId);
  // Skips deals that somebody has moved or deleted meanwhile.
  const deals = tx.all<{ id: string }>(
    `SELECT d.id FROM json_each(?) wanted JOIN deals d ON d.id = wanted.value
     WHERE +d.stage_id = ? AND d.deleted_at IS NULL ORDER BY wanted.key`,
    JSON.stringify(ids),
    fromId,
  );
  for (const [i, { id }] of deals.entries()) {
    update(tx, "deals", id, { stage_id: toId, position: first + i });
    endDeal(tx, id, from, to);
    logMove(withoutEvents(tx), dealById(tx, id), from, to);
  }
}

/** Without an existing stage, a restored deal would be in no column of the board. */
export function placeRestoredDeals(tx: Tx, ids: string[]): void {
  for (const id of ids) {
    const { stage_id } = dealById(tx, id);
    if (!findStage(tx, stage_id)) placeInStage(tx, id, stageInPlaceOf(tx, stage_id).id);
  }
}

/** Without an index, puts the deal at the end. */
function placeInStage(tx: Tx, id: string, stageId: string, index?: number): void {
  const position = index === undefined ? undefined : positionAt(tx, id, stageId, index);
  update(tx, "deals", id, {
    stage_id: stageId,
    position: position ?? endPosition(tx, stageId),
  });
}

/** Positions are left free between two deals, so that moving one seldom changes the positions of others. */
const GAP = 1_000_000;

/** Returns undefined if no other deal comes after the index. */
function positionAt(tx: Tx, id: string, stageId: string, index: number): number | undefined {
  if (index >= dealCount(tx, stageId)) return undefined;
  const others = tx.all<{ id: string; position: number }>(
    `SELECT id, position FROM deals WHERE stage_id = ? AND id <> ? AND deleted_at IS NULL
     ORDER BY position, created_at DESC`,
    stageId,
    id,
  );
  const after = others[index]?.position;
  if (after === undefined) return undefined;
  const before = others[index - 1]?.position ?? -1;
  if (after - before > 1) return index === 0 ? after - 1 : Math.floor((before + after) / 2);
  // The other deals haven't changed, so their `updated_at` stays.
  tx.run(
    "UPDATE deals SET position = position + ? WHERE id IN (SELECT value FROM json_each(?))",
    GAP,
    JSON.stringify(others.slice(index).map(({ id }) => id)),
  );
  return index === 0 ? after + GAP - 1 : before + GAP / 2;
}

export function dealsIn(db: Db, stageId: string): string[] {
  return db
    .all<{ id: string }>(
      `SELECT id FROM deals WHERE stage_id = ? AND deleted_at IS NULL
       ORDER BY position, created_at DESC`,
      stageId,
    )
    .map((deal) => deal.id);
}

/** Counts deleted deals too, because they keep their positions when they are restored. */
function endPosition(db: Db, stageId: string): number {
  const last = db.get<{ position: number | null }>(
    "SELECT max(position) AS position FROM deals WHERE stage_id = ?",
    stageId,
  );
  return (last?.position ?? -1) + 1;
}

const isEnd = (stage: DealStageRecord) => stageKind(stage) !== "normal";

/** Returns whether the move wins or loses the deal. A move from one won stage to another does neither. */
function ends(from: DealStageRecord | undefined, to: DealStageRecord): boolean {
  return isEnd(to) && (!from || stageKind(from) !== stageKind(to));
}

function endDeal(tx: Tx, id: string, from: DealStageRecord | undefined, to: DealStageRecord): void {
  if (!isEnd(to)) update(tx, "deals", id, { closed_at: null });
  else if (ends(from, to)) update(tx, "deals", id, { closed_at: tx.now });
}

/** A deal that is entered after it ended gets its close date. Noon is the same day in neighbouring time zones too. */
function closedOn(tx: Tx, day: string | null | undefined): string {
  const noon = day ? zonedTimeToInstant(day.slice(0, 10), "12:00", accountZone(tx)) : Infinity;
  return new Date(Math.min(noon, Date.parse(tx.now))).toISOString();
}

function aboutDeal(deal: DealRecord): DeletionEvent {
  return {
    name: deal.title,
    deal_id: deal.id,
    contact_id: deal.contact_id,
    company_id: deal.company_id,
  };
}

type DealEvent = Exclude<Extract<keyof EventPayloads, `deal.${string}`>, "deal.deleted">;

/** `details` are stored in the log only. */
function logDeal<Event extends DealEvent>(
  tx: Tx,
  action: string,
  event: Event,
  deal: EventPayloads[Event],
  details: object = {},
): void {
  const metadata = { ...aboutDeal(deal), ...details };
  recordChange(tx, { entity: "deal", id: deal.id, action, metadata, event, payload: deal });
}

function logMove(
  tx: Tx,
  deal: DealRecord,
  from: DealStageRecord | undefined,
  to: DealStageRecord,
): void {
  const move: StageMove = {
    to_stage: to.name,
    to_stage_id: to.id,
    to_stage_name: to.name,
    from_stage_id: from?.id,
    from_stage_name: from?.name,
    is_won: to.is_won === 1,
    is_lost: to.is_lost === 1,
  };
  logDeal(tx, "stage_moved", "deal.stage_changed", { ...deal, ...move }, move);
  if (ends(from, to)) logOutcome(tx, deal, to);
}

function logOutcome(tx: Tx, deal: DealRecord, stage: DealStageRecord): void {
  if (stage.is_won) logDeal(tx, "won", "deal.won", deal);
  else if (stage.is_lost) {
    const reason = deal.lost_reason;
    logDeal(tx, "lost", "deal.lost", { ...deal, reason }, { reason });
  }
}
