/** Contact statuses: where one stands with a person. At most one of them is the default for new contacts. */
import type {
  AppliedTradeReply,
  ContactStatusesReply,
  ContactStatusRecord,
} from "../../domain/api/deals.ts";
import { tradeOf } from "../../domain/trades.ts";
import { refuse } from "../http/refusal.ts";
import { insert, softDelete, type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { createPipeline, pipelines } from "./stages.ts";

const DEFAULT_COLOR = "#0EA5E9";
const COLORS = [DEFAULT_COLOR, "#10B981", "#F59E0B", "#94A3B8"];

export interface StatusFields {
  name?: string;
  color?: string;
  is_default?: boolean;
}

export function contactStatuses(db: Db): ContactStatusesReply {
  const statuses = db.all<Omit<ContactStatusRecord, "is_default"> & { is_default: number }>(
    `SELECT s.id, s.name, coalesce(s.color, '${DEFAULT_COLOR}') AS color, s.position, s.is_default,
       (SELECT count(*) FROM contacts c WHERE c.status_id = s.id AND c.deleted_at IS NULL) AS contact_count
     FROM contact_statuses s WHERE s.deleted_at IS NULL ORDER BY s.position, s.created_at`,
  );
  const none = db.get<{ n: number }>(
    `SELECT count(*) AS n FROM contacts c WHERE c.deleted_at IS NULL AND NOT EXISTS (
       SELECT 1 FROM contact_statuses s WHERE s.id = c.status_id AND s.deleted_at IS NULL)`,
  );
  return {
    statuses: statuses.map((status) => ({ ...status, is_default: status.is_default === 1 })),
    none_count: none?.n ?? 0,
  };
}

function statusById(db: Db, id: string): ContactStatusRecord {
  const status = contactStatuses(db).statuses.find((known) => known.id === id);
  if (!status) throw refuse("NOT_FOUND", "This status is no longer there.");
  return status;
}

export function createStatus(tx: Tx, { name = "", color, is_default }: StatusFields) {
  refuseNamesake(tx, name);
  const last = contactStatuses(tx).statuses.at(-1);
  const id = insert(tx, "contact_statuses", { name, color, position: (last?.position ?? 0) + 1 });
  if (is_default) makeDefault(tx, id);
  return statusById(tx, id);
}

export function updateStatus(tx: Tx, id: string, { is_default, ...patch }: StatusFields) {
  statusById(tx, id);
  if (patch.name) refuseNamesake(tx, patch.name, id);
  update(tx, "contact_statuses", id, patch);
  if (is_default) makeDefault(tx, id);
  else if (is_default === false) update(tx, "contact_statuses", id, { is_default: 0 });
  return statusById(tx, id);
}

function makeDefault(tx: Tx, id: string): void {
  tx.run("UPDATE contact_statuses SET is_default = (id = ?) WHERE deleted_at IS NULL", id);
}

function refuseNamesake(db: Db, name: string, except?: string): void {
  const same = findStatus(db, name);
  if (same && same.id !== except) {
    throw refuse("CONFLICT", `There is already a status called "${same.name}".`);
  }
}

/** By id or by name, since a file names it and a screen knows it. */
export function findStatus(db: Db, idOrName: string): ContactStatusRecord | undefined {
  const wanted = idOrName.trim().toLowerCase();
  return contactStatuses(db).statuses.find(
    (status) => status.id === idOrName || status.name.toLowerCase() === wanted,
  );
}

export function reorderStatuses(tx: Tx, ids: string[]): void {
  ids.forEach((id, i) => void update(tx, "contact_statuses", id, { position: i + 1 }));
}

/** Deletes a status; its contacts go to another one, or to none. Answers how many moved. */
export function removeStatus(tx: Tx, id: string, moveTo: string | undefined): number {
  const target = moveTo && moveTo !== "none" ? statusById(tx, moveTo).id : null;
  if (target === id) throw refuse("CONFLICT", "Pick another status than the one being deleted.");
  const moved = tx.run(
    "UPDATE contacts SET status_id = ?, updated_at = ? WHERE status_id = ? AND deleted_at IS NULL",
    target,
    tx.now,
    id,
  );
  softDelete(tx, "contact_statuses", id);
  return moved;
}

/** Adds what a trade starts with and the account lacks; changes nothing that is there. */
export function applyTradeStatuses(tx: Tx, trade: string): AppliedTradeReply {
  const { label, statuses, pipelines: extra = {} } = tradeOf(trade);
  const known = new Set(pipelines(tx).map((pipeline) => pipeline.name.toLowerCase()));
  const added = {
    statuses: statuses.filter((name) => !findStatus(tx, name)),
    pipelines: Object.keys(extra).filter((name) => !known.has(name.toLowerCase())),
  };
  for (const name of added.statuses) {
    createStatus(tx, { name, color: COLORS[statuses.indexOf(name) % COLORS.length] });
  }
  for (const name of added.pipelines) createPipeline(tx, name, extra[name]);
  return { added, label };
}

export function seedStatuses(tx: Tx): void {
  applyTradeStatuses(tx, "other");
  const first = contactStatuses(tx).statuses[0];
  if (first) makeDefault(tx, first.id);
}
