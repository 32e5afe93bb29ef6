/** Deals: the one way in which routes, imports and other areas create, change and move them. */
import type { Deal, DealFields, DealRecord, DealStageRecord } from "../../domain/api/deals.ts";
import type { EventPayloads, Gone, StageMove } from "../../domain/events.ts";
import { DEAL_ROWS } from "../../domain/rows/deals.ts";
import { stageKind } from "../../domain/trades.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { changesOf, keepOthersChanges } from "../ground/records/changes.ts";
import type { RecordKind } from "../ground/records/lifecycle.ts";
import { checkLinks } from "../ground/records/links.ts";
import { shown } from "../ground/records/shown.ts";
import { refuse } from "../ground/refusal.ts";
import { accountZone } from "../ground/settings/zone.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import { asOf, withoutEvents } from "../ground/store/acting.ts";
import { change } from "../ground/store/change.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { setCustomFieldValues } from "../tags/custom-fields.ts";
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

/** As screens see it. */
export function shownDeal(db: Db, id: string): Deal {
  return shown(db, DEAL_ROWS, id);
}

export function createDeal(tx: Tx, fields: DealFields & { title: string }): DealRecord {
  const { custom_fields = {}, stage_id, position, ...columns } = fields;
  checkLinks(tx, columns);
  const stage = stageFor(tx, stage_id);
  const id = insert(tx, "deals", {
    ...columns,
    stage_id: stage.id,
    position: placeBehind(tx, stage.id),
    closed_at: isEnd(stage) ? closedOn(tx, columns.close_date) : null,
  });
  if (position !== undefined) placeInStage(tx, id, stage.id, position);
  setCustomFieldValues(tx, "deal", id, custom_fields);
  const deal = dealById(tx, id);
  tell(tx, "created", "deal.created", deal);
  // What ended long ago isn't news of today.
  tellOutcome(asOf(tx, deal.closed_at ?? tx.now), deal, stage);
  return deal;
}

/** A lead that comes in by itself isn't lost because its stage was deleted meanwhile. People are told instead. */
function stageFor(tx: Tx, id: string | null | undefined): DealStageRecord {
  const comesAlone = tx.by?.kind === "workflow" || tx.by?.kind === "webhook";
  if (!id || (comesAlone && !findStage(tx, id))) return firstOpenStage(tx);
  return stageById(tx, id);
}

export function updateDeal(tx: Tx, id: string, patch: DealFields, began?: DealFields): DealRecord {
  const before = dealById(tx, id);
  if (began) keepOthersChanges(shownDeal(tx, id), patch, began);
  const { custom_fields = {}, stage_id, position, ...columns } = patch;
  const from = findStage(tx, before.stage_id);
  const to = stage_id && stage_id !== before.stage_id ? stageById(tx, stage_id) : undefined;
  // Lost once more, a deal doesn't keep the reason of the last time.
  if (to?.is_lost && !from?.is_lost) columns.lost_reason ??= null;

  const changes = changesOf(before, columns);
  checkLinks(tx, changes ?? {});
  const hasNewValues = setCustomFieldValues(tx, "deal", id, custom_fields);
  if (changes || hasNewValues) update(tx, "deals", id, { ...changes });
  if (to || position !== undefined) placeInStage(tx, id, to?.id ?? before.stage_id, position);
  if (to) endDeal(tx, id, from, to);

  const deal = dealById(tx, id);
  if (to) tellMove(tx, deal, from, to);
  const changed = new Set(Object.keys(changes ?? {}));
  // The move tells why a deal was lost.
  if (to) changed.delete("lost_reason");
  if (changed.size > 0 || hasNewValues) tell(tx, "updated", "deal.updated", deal);
  return deal;
}

/** Empties a stage that is about to go, in the transaction that takes it. */
export function moveDeals(tx: Tx, fromId: string, toId: string): void {
  if (!findStage(tx, fromId)) return;
  moveSome(tx, dealsIn(tx, fromId), fromId, toId);
  const [from, to] = [stageById(tx, fromId), stageById(tx, toId)];
  // Restored, a deleted deal stands where the others went.
  tx.run(
    `UPDATE deals SET stage_id = ?, closed_at = ${ends(from, to) ? "coalesce(closed_at, deleted_at)" : isEnd(to) ? "closed_at" : "NULL"}
     WHERE stage_id = ? AND deleted_at IS NOT NULL`,
    toId,
    fromId,
  );
}

/** They follow those of the other stage, in their own order. */
export function moveSome(tx: Tx, ids: string[], fromId: string, toId: string): void {
  if (fromId === toId) throw refuse("CONFLICT", "Cannot move deals to the stage being deleted.");
  const [from, to] = [stageById(tx, fromId), stageById(tx, toId)];
  const first = placeBehind(tx, toId);
  // Somebody may have moved or deleted some of them meanwhile.
  const here = tx.all<{ id: string }>(
    `SELECT d.id FROM json_each(?) wanted JOIN deals d ON d.id = wanted.value
     WHERE +d.stage_id = ? AND d.deleted_at IS NULL ORDER BY wanted.key`,
    JSON.stringify(ids),
    fromId,
  );
  for (const [i, { id }] of here.entries()) {
    update(tx, "deals", id, { stage_id: toId, position: first + i });
    endDeal(tx, id, from, to);
    tellMove(withoutEvents(tx), dealById(tx, id), from, to);
  }
}

/** A restored deal whose stage is gone would stand in no column of the board. */
export function placeRestoredDeals(tx: Tx, ids: string[]): void {
  for (const id of ids) {
    const { stage_id } = dealById(tx, id);
    if (!findStage(tx, stage_id)) placeInStage(tx, id, stageInPlaceOf(tx, stage_id).id);
  }
}

/** Puts a deal before the one that has the place, from 0; without a place, last. */
function placeInStage(tx: Tx, id: string, stageId: string, place?: number): void {
  const position = place === undefined ? undefined : positionAt(tx, id, stageId, place);
  update(tx, "deals", id, {
    stage_id: stageId,
    position: position ?? placeBehind(tx, stageId),
  });
}

/** Room for later ones, so that who puts a card at the top of thousands seldom changes another. */
const GAP = 1_000_000;

/** Nothing where no other deal has the place. */
function positionAt(tx: Tx, id: string, stageId: string, place: number): number | undefined {
  if (place >= dealCount(tx, stageId)) return undefined;
  const others = tx.all<{ id: string; position: number }>(
    `SELECT id, position FROM deals WHERE stage_id = ? AND id <> ? AND deleted_at IS NULL
     ORDER BY position, created_at DESC`,
    stageId,
    id,
  );
  const after = others[place]?.position;
  if (after === undefined) return undefined;
  const before = others[place - 1]?.position ?? -1;
  if (after - before > 1) return place === 0 ? after - 1 : Math.floor((before + after) / 2);
  // The other deals haven't changed, so their `updated_at` stays.
  tx.run(
    "UPDATE deals SET position = position + ? WHERE id IN (SELECT value FROM json_each(?))",
    GAP,
    JSON.stringify(others.slice(place).map((other) => other.id)),
  );
  return place === 0 ? after + GAP - 1 : before + GAP / 2;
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

/** Behind the deleted ones too: restored, they stand where they stood. */
function placeBehind(db: Db, stageId: string): number {
  const last = db.get<{ position: number | null }>(
    "SELECT max(position) AS position FROM deals WHERE stage_id = ?",
    stageId,
  );
  return (last?.position ?? -1) + 1;
}

const isEnd = (stage: DealStageRecord) => stageKind(stage) !== "normal";

/** Whether a deal is won or lost by the move. From one won stage to another it was won before. */
function ends(from: DealStageRecord | undefined, to: DealStageRecord): boolean {
  return isEnd(to) && (!from || stageKind(from) !== stageKind(to));
}

function endDeal(tx: Tx, id: string, from: DealStageRecord | undefined, to: DealStageRecord): void {
  if (!isEnd(to)) update(tx, "deals", id, { closed_at: null });
  else if (ends(from, to)) update(tx, "deals", id, { closed_at: tx.now });
}

/** A deal that is entered once it has ended did so on its close date. Noon is on that day in the zones around, too. */
function closedOn(tx: Tx, day: string | null | undefined): string {
  const noon = day ? zonedTimeToInstant(day.slice(0, 10), "12:00", accountZone(tx)) : Infinity;
  return new Date(Math.min(noon, Date.parse(tx.now))).toISOString();
}

function aboutDeal(deal: DealRecord): Gone {
  return {
    name: deal.title,
    deal_id: deal.id,
    contact_id: deal.contact_id,
    company_id: deal.company_id,
  };
}

type DealEvent = Exclude<Extract<keyof EventPayloads, `deal.${string}`>, "deal.deleted">;

/** `more` is what the log keeps beside the names. */
function tell<Event extends DealEvent>(
  tx: Tx,
  action: string,
  event: Event,
  deal: EventPayloads[Event],
  more: object = {},
): void {
  const metadata = { ...aboutDeal(deal), ...more };
  change(tx, { entity: "deal", id: deal.id, action, metadata, event, payload: deal });
}

function tellMove(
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
  tell(tx, "stage_moved", "deal.stage_changed", { ...deal, ...move }, move);
  if (ends(from, to)) tellOutcome(tx, deal, to);
}

function tellOutcome(tx: Tx, deal: DealRecord, stage: DealStageRecord): void {
  if (stage.is_won) tell(tx, "won", "deal.won", deal);
  else if (stage.is_lost) {
    const reason = deal.lost_reason;
    tell(tx, "lost", "deal.lost", { ...deal, reason }, { reason });
  }
}
