/** Serves the warnings before something is deleted, and the "Undo" right after it. */
import { z } from "zod";
import {
  type ConsequencesReply,
  DELETED_KINDS,
  TABLES_WITH_WARNING,
  UNDOABLE_TABLES,
} from "../../../domain/api/records.ts";
import type { Area } from "../area.ts";
import { idList, readBody, text } from "../http/read.ts";
import { refuse } from "../refusal.ts";
import { type Account, restamp, type Tx, update } from "../store/account.ts";
import { mapWithPauses, writeInChunks } from "../store/chunks.ts";
import type { Db } from "../store/sqlite.ts";
import { cascadingLinks } from "../store/tables.ts";
import { deleteDuplicates } from "./duplicates.ts";
import type { TablesOf } from "./mentions.ts";
import { resumeUses, usesThatStop } from "./uses.ts";
import { restoreMost } from "./widespread.ts";

/** The user can select all records of a large account. */
const MAX_DELETED = 50_000;

const consequencesBody = z.object({
  kind: z.enum(TABLES_WITH_WARNING),
  ids: z.array(text(100)).max(MAX_DELETED, "holds more than 50,000 ids"),
  /** The id of the record that takes the place of the deleted one, such as the next status. */
  next: text(100).optional(),
});

const undoBody = z.object({ kind: z.enum(UNDOABLE_TABLES), ids: idList });

export const deletions: Area = {
  routes(app) {
    app.post("/consequences", async (c) => {
      const body = await readBody(c, consequencesBody);
      return c.json({
        consequences: await consequencesOf(c.var.account, body),
      } satisfies ConsequencesReply);
    });
    app.post("/undo", async (c) => {
      const { kind, ids } = await readBody(c, undoBody);
      const { account } = c.var;
      // Only a single record, such as a tag, can have thousands of rows. Kinds that are deleted together, such as tasks, have
      // few.
      const [id = "", ...others] = ids;
      if (others.length === 0 && deletedAt(account, kind, id)) await restoreMost(account, kind, id);
      await writeInChunks(account, ids, (tx, chunk) => {
        for (const id of chunk) undoDeletion(tx, kind, id);
      });
      return c.json({ ok: true });
    });
  },
};

const MAX_WARNINGS = 5;

async function consequencesOf(
  account: Account,
  { kind, ids, next }: z.output<typeof consequencesBody>,
): Promise<string[]> {
  const deleted = { table: kind, ids: JSON.stringify(ids), now: account.now().toISOString() };
  const checks = Object.values(account.tables).flatMap(
    ({ deletionWarning = [] }) => deletionWarning,
  );
  const warnings = await mapWithPauses(checks, (check) => check(account, deleted) ?? []);
  // No workflow or filter depends on single contacts, companies or deals.
  const mentioned = kind in DELETED_KINDS ? [] : ids;
  const stopping = await mapWithPauses(mentioned, (id) => usesThatStop(account, kind, id, next));
  const all = [...warnings, ...stopping].flat();
  const more = all.length - MAX_WARNINGS;
  return more > 1 ? [...all.slice(0, MAX_WARNINGS), `So it is with ${more} others.`] : all;
}

/** Restores a record with all rows that were deleted with it. */
function undoDeletion(tx: Tx, table: string, id: string): void {
  const from = deletedAt(tx, table, id);
  if (!from) return;
  const parts = cascadingLinks(tx.tables, table).map(({ table: part, column }) => {
    const gone = `SELECT id FROM ${part} WHERE ${column} = ? AND +deleted_at = ?`;
    return { part, column, ids: tx.all<{ id: string }>(gone, id, from).map((row) => row.id) };
  });
  restamp(tx, table, "id", [id], { from, to: null });
  for (const { part, column, ids } of parts) deleteDuplicates(tx, part, ids, column);
  // Sets `updated_at`, so that a deleted record of the same name can't be restored beside this one.
  update(tx, table, id, {});
  resumeUses(tx, table, id);
  tx.tables[table]?.undone?.(tx, id);
}

/** Returns when the record was deleted, or null if it is restored already. Throws if it can't be restored. */
function deletedAt(db: Db & TablesOf, table: string, id: string): string | null {
  const gone = db.get<{ deleted_at: string | null }>(`SELECT * FROM ${table} WHERE id = ?`, id);
  if (!gone) throw refuse("NOT_FOUND", "This is gone for good.");
  if (!gone.deleted_at) return null;
  const { same = [] } = db.tables[table] ?? {};
  const equal = same.map((column) => `AND folded(t.${column}) IS folded(o.${column})`).join(" ");
  // Only counts records changed since the deletion, because two stages may always have had the same name.
  const another = `SELECT 1 FROM ${table} t JOIN ${table} o ON o.id = ?
    WHERE t.deleted_at IS NULL AND t.updated_at > o.deleted_at ${equal}`;
  if (same.length > 0 && db.get(another, id)) {
    throw refuse("CONFLICT", "There is a new one of this name by now.");
  }
  return gone.deleted_at;
}
