/** Contact statuses, such as "Lead". At most one of them is the default for new contacts. */
import { z } from "zod";
import type {
  AppliedTradeReply,
  ContactStatusesReply,
  ContactStatusRecord,
  ContactStatusReply,
} from "../../domain/api/deals.ts";
import { tradeOf } from "../../domain/trades.ts";
import type { App } from "../core/area.ts";
import { color, idList, name, readBody, text } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { renameUses, stopUses } from "../core/records/uses.ts";
import { refuse } from "../core/refusal.ts";
import { type Account, insert, softDelete, type Tx, update } from "../core/store/account.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import { replyTo, runOnce } from "../core/store/once.ts";
import type { Db } from "../core/store/sqlite.ts";
import { linksTo } from "../core/store/tables.ts";
import { createPipeline, pipelines } from "./stages.ts";

const DEFAULT_COLOR = "#0EA5E9";
const COLORS = [DEFAULT_COLOR, "#10B981", "#F59E0B", "#94A3B8"];

const path = "/contact-statuses";
const status = z.object({ name: name(), color: color.optional(), is_default: z.boolean() });

export function statusRoutes(app: App): void {
  app.get(path, (c) => c.json(contactStatuses(c.var.account)));

  app.post(path, async (c) => {
    const fields = await readBody(c, status.partial({ is_default: true }));
    const made = c.var.account.write((tx) => createStatus(tx, fields));
    return c.json({ status: made } satisfies ContactStatusReply, 201);
  });

  app.post(`${path}/reorder`, async (c) => {
    const { ids } = await readBody(c, z.object({ ids: idList }));
    c.var.account.write((tx) => {
      ids.forEach((id, i) => void update(tx, "contact_statuses", id, { position: i + 1 }));
    });
    return c.json({ ok: true });
  });

  app.post(`${path}/apply-template`, async (c) => {
    const { role } = await readBody(c, z.object({ role: text(100).default("") }));
    return c.json(c.var.account.write((tx) => applyTradeStatuses(tx, role)));
  });

  app.patch(`${path}/:id`, async (c) => {
    const patch = await readBody(c, withBefore(status.partial()));
    const changed = c.var.account.write((tx) => updateStatus(tx, c.req.param("id"), patch));
    return c.json({ status: changed } satisfies ContactStatusReply);
  });

  app.delete(`${path}/:id`, async (c) => {
    const { move_to, request_id } = c.req.query();
    return c.json(await removeStatus(c.var.account, c.req.param("id"), move_to, request_id));
  });
}

type Status = Omit<ContactStatusRecord, "contact_count">;

function statuses(db: Db): Status[] {
  return db
    .all<Omit<Status, "is_default"> & { is_default: number }>(
      `SELECT id, name, coalesce(color, '${DEFAULT_COLOR}') AS color, position, is_default
       FROM contact_statuses WHERE deleted_at IS NULL ORDER BY position, created_at`,
    )
    .map((row) => ({ ...row, is_default: row.is_default === 1 }));
}

function contactStatuses(db: Db): ContactStatusesReply {
  const rows = db.all<{ status_id: string | null; n: number }>(
    "SELECT status_id, count(*) AS n FROM contacts WHERE deleted_at IS NULL GROUP BY status_id",
  );
  const counts = new Map(rows.map((row) => [row.status_id, row.n]));
  const counted = statuses(db).map((row) => ({ ...row, contact_count: counts.get(row.id) ?? 0 }));
  const all = rows.reduce((sum, row) => sum + row.n, 0);
  return {
    statuses: counted,
    none_count: counted.reduce((rest, row) => rest - row.contact_count, all),
  };
}

function statusById(db: Db, id: string): ContactStatusRecord {
  const found = statuses(db).find((status) => status.id === id);
  if (!found) throw refuse("NOT_FOUND", "This status is no longer there.");
  const counted = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM contacts WHERE status_id = ? AND deleted_at IS NULL",
    id,
  );
  return { ...found, contact_count: counted?.n ?? 0 };
}

/** Import files contain the name of a status, and screens its id. */
export function findStatus(db: Db, idOrName: string): Status | undefined {
  const wanted = idOrName.trim().toLowerCase();
  return statuses(db).find(
    (status) => status.id === idOrName || status.name.toLowerCase() === wanted,
  );
}

interface StatusFields {
  name: string;
  color?: string;
  is_default?: boolean;
}

function createStatus(tx: Tx, { is_default, ...fields }: StatusFields): ContactStatusRecord {
  assertNameIsFree(tx, fields.name);
  const position = (statuses(tx).at(-1)?.position ?? 0) + 1;
  const id = insert(tx, "contact_statuses", { ...fields, position });
  if (is_default) makeDefault(tx, id);
  return statusById(tx, id);
}

function updateStatus(
  tx: Tx,
  id: string,
  body: Partial<StatusFields> & { before?: Partial<StatusFields> },
): ContactStatusRecord {
  const { is_default, ...patch } = mergeWithStored(statusById(tx, id), body);
  if (patch.name) {
    assertNameIsFree(tx, patch.name, id);
    renameUses(tx, "contact_statuses", id, patch.name);
  }
  update(tx, "contact_statuses", id, patch);
  if (is_default) makeDefault(tx, id);
  else if (is_default === false) update(tx, "contact_statuses", id, { is_default: 0 });
  return statusById(tx, id);
}

function makeDefault(tx: Tx, id: string): void {
  tx.run("UPDATE contact_statuses SET is_default = (id = ?) WHERE deleted_at IS NULL", id);
}

function assertNameIsFree(db: Db, wanted: string, except?: string): void {
  const same = findStatus(db, wanted);
  if (same && same.id !== except) {
    throw refuse("CONFLICT", `There is already a status called "${same.name}".`);
  }
}

/** Returns how many contacts got another status. */
async function removeStatus(
  account: Account,
  id: string,
  moveTo?: string,
  request_id?: string,
): Promise<{ moved: number }> {
  const done = replyTo(account, request_id);
  if (done) return JSON.parse(done);
  const people = account.all<{ id: string }>(
    "SELECT id FROM contacts WHERE status_id = ? AND deleted_at IS NULL",
    id,
  );
  const ids = people.map((contact) => contact.id);
  const moved = await writeInChunks(account, ids, (tx, ids) => moveContacts(tx, ids, id, moveTo));
  return account.write((tx) =>
    runOnce(tx, request_id, () => {
      deleteStatus(tx, id, moveTo);
      return { moved: moved.reduce((sum, count) => sum + count, 0) };
    }),
  );
}

function targetFor(db: Db, id: string, moveTo: string | undefined): string | null {
  const target = moveTo && moveTo !== "none" ? statusById(db, moveTo).id : null;
  if (target === id) throw refuse("CONFLICT", "Pick another status than the one being deleted.");
  return target;
}

const moveContacts = (tx: Tx, ids: string[], from: string, moveTo: string | undefined): number =>
  tx.run(
    `UPDATE contacts SET status_id = ?, updated_at = ?
     WHERE id IN (SELECT value FROM json_each(?)) AND +status_id = ? AND deleted_at IS NULL`,
    targetFor(tx, from, moveTo),
    tx.now,
    JSON.stringify(ids),
    from,
  );

function deleteStatus(tx: Tx, id: string, moveTo: string | undefined): void {
  const target = targetFor(tx, id, moveTo);
  stopUses(tx, "contact_statuses", id, target);
  // Deleted contacts, forms and running series of messages get the new status too. Otherwise restored contacts would
  // have none, and the series would end.
  for (const { table, column } of linksTo(tx.tables, "contact_statuses")) {
    tx.run(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`, target, id);
  }
  const { is_default } = statusById(tx, id);
  softDelete(tx, "contact_statuses", id);
  const nextDefault = moveTo ? target : statuses(tx)[0]?.id;
  if (is_default && nextDefault) makeDefault(tx, nextDefault);
}

/** Adds the statuses and pipelines of a trade that the account doesn't have yet. */
function applyTradeStatuses(tx: Tx, trade: string): AppliedTradeReply {
  const { label, statuses: names, pipelines: extra = {} } = tradeOf(trade);
  const pipelineNames = new Set(pipelines(tx).map((pipeline) => pipeline.name.toLowerCase()));
  const added = {
    statuses: names.filter((wanted) => !findStatus(tx, wanted)),
    pipelines: Object.keys(extra).filter((wanted) => !pipelineNames.has(wanted.toLowerCase())),
  };
  for (const wanted of added.statuses) {
    createStatus(tx, { name: wanted, color: COLORS[names.indexOf(wanted) % COLORS.length] });
  }
  for (const wanted of added.pipelines) createPipeline(tx, wanted, extra[wanted]);
  return { added, label };
}

export function seedStatuses(tx: Tx): void {
  applyTradeStatuses(tx, "other");
  const first = statuses(tx)[0];
  if (first) makeDefault(tx, first.id);
}
