/** What the page asks before it deletes something, and how a slip is taken back right after it. */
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
import type { TablesOf } from "./mentions.ts";
import { dropTwins } from "./twins.ts";
import { resumeUses, usesThatStop } from "./uses.ts";
import { bringToMany } from "./widespread.ts";

const asked = z.object({
  kind: z.enum(TABLES_WITH_WARNING),
  ids: idList,
  /** What takes its place. */
  next: text(100).optional(),
});

const undone = z.object({ kind: z.enum(UNDOABLE_TABLES), ids: idList });

export const deletions: Area = {
  routes(app) {
    app.post("/consequences", async (c) => {
      const body = await readBody(c, asked);
      return c.json({
        consequences: await consequencesOf(c.var.account, body),
      } satisfies ConsequencesReply);
    });
    app.post("/undo", async (c) => {
      const { kind, ids } = await readBody(c, undone);
      const { account } = c.var;
      // Of several at once, such as tasks, none has much.
      const [id = "", ...others] = ids;
      if (others.length === 0 && goneIn(account, kind, id)) await bringToMany(account, kind, id);
      await writeInChunks(account, ids, (tx, some) => {
        for (const one of some) undoDeletion(tx, kind, one);
      });
      return c.json({ ok: true });
    });
  },
};

const MOST_TOLD = 5;

async function consequencesOf(
  account: Account,
  { kind, ids, next }: z.output<typeof asked>,
): Promise<string[]> {
  const deleted = { table: kind, ids: JSON.stringify(ids), now: account.now().toISOString() };
  const told = Object.values(account.tables).flatMap(
    (choice) => choice.deletionWarning?.(account, deleted) ?? [],
  );
  // Nothing asks for people, companies or deals by name.
  const asking = kind in DELETED_KINDS ? [] : ids;
  const lost = await mapWithPauses(asking, (id) => usesThatStop(account, kind, id, next));
  const all = [...told, ...lost.flat()];
  const more = all.length - MOST_TOLD;
  return more > 1 ? [...all.slice(0, MOST_TOLD), `So it is with ${more} others.`] : all;
}

/** With all that went with it. */
function undoDeletion(tx: Tx, table: string, id: string): void {
  const from = goneIn(tx, table, id);
  if (!from) return;
  const parts = cascadingLinks(tx.tables, table).map(({ table: part, column }) => {
    const gone = `SELECT id FROM ${part} WHERE ${column} = ? AND +deleted_at = ?`;
    return { part, column, ids: tx.all<{ id: string }>(gone, id, from).map((row) => row.id) };
  });
  restamp(tx, table, "id", [id], { from, to: null });
  for (const { part, column, ids } of parts) dropTwins(tx, part, ids, column);
  // From now on another one of its name stays away.
  update(tx, table, id, {});
  resumeUses(tx, table, id);
  tx.tables[table]?.undone?.(tx, id);
}

/** When it was deleted; null where it is back already. */
function goneIn(db: Db & TablesOf, table: string, id: string): string | null {
  const gone = db.get<{ deleted_at: string | null }>(`SELECT * FROM ${table} WHERE id = ?`, id);
  if (!gone) throw refuse("NOT_FOUND", "This is gone for good.");
  if (!gone.deleted_at) return null;
  const { same = [] } = db.tables[table] ?? {};
  const equal = same.map((column) => `AND folded(t.${column}) IS folded(o.${column})`).join(" ");
  // Two stages may have had one name all along.
  const another = `SELECT 1 FROM ${table} t JOIN ${table} o ON o.id = ?
    WHERE t.deleted_at IS NULL AND t.updated_at > o.deleted_at ${equal}`;
  if (same.length > 0 && db.get(another, id)) {
    throw refuse("CONFLICT", "There is a new one of this name by now.");
  }
  return gone.deleted_at;
}
