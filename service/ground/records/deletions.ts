/** What the page asks before it deletes something, and how a slip is taken back right after it. */
import { z } from "zod";
import {
  CONSEQUENTIAL,
  type ConsequencesReply,
  DELETED_KINDS,
  UNDOABLE,
} from "../../../domain/api/records.ts";
import type { Area } from "../area.ts";
import { idList, readBody, text } from "../http/read.ts";
import { refuse } from "../refusal.ts";
import { type Account, restamp, type Tx } from "../store/account.ts";
import { findThing, toldOfLoss } from "./naming.ts";

const asked = z.object({
  kind: z.enum(CONSEQUENTIAL),
  ids: idList,
  /** What takes its place. */
  next: text(100).optional(),
});

const undone = z.object({ kind: z.enum(UNDOABLE), ids: idList });

export const deletions: Area = {
  routes(app) {
    app.post("/consequences", async (c) => {
      const body = await readBody(c, asked);
      return c.json({
        consequences: consequencesOf(c.var.account, body),
      } satisfies ConsequencesReply);
    });
    app.post("/undo", async (c) => {
      const { kind, ids } = await readBody(c, undone);
      c.var.account.write((tx) => {
        for (const id of ids) undoDeletion(tx, kind, id);
      });
      return c.json({ ok: true });
    });
  },
};

const MOST_TOLD = 5;

function consequencesOf(account: Account, { kind, ids, next }: z.output<typeof asked>): string[] {
  const deleted = { table: kind, ids: JSON.stringify(ids), now: account.now().toISOString() };
  const told = Object.values(account.tables).flatMap(
    (choice) => choice.told?.(account, deleted) ?? [],
  );
  // Nothing asks for people, companies or deals by name.
  const lost =
    kind in DELETED_KINDS ? [] : ids.flatMap((id) => toldOfLoss(account, kind, id, next));
  const all = [...told, ...lost];
  const more = all.length - MOST_TOLD;
  return more > 1 ? [...all.slice(0, MOST_TOLD), `So it is with ${more} others.`] : all;
}

/** With all that went with it. */
function undoDeletion(tx: Tx, table: string, id: string): void {
  const gone = tx.get<{ deleted_at: string | null }>(`SELECT * FROM ${table} WHERE id = ?`, id);
  if (!gone) throw refuse("NOT_FOUND", "This is gone for good.");
  if (!gone.deleted_at) return;
  const { same = [], undone } = tx.tables[table] ?? {};
  const equal = same.map((column) => `AND folded(t.${column}) IS folded(o.${column})`).join(" ");
  const another = `SELECT 1 FROM ${table} t JOIN ${table} o ON o.id = ? WHERE t.deleted_at IS NULL ${equal}`;
  if (same.length > 0 && tx.get(another, id)) {
    throw refuse("CONFLICT", "There is a new one of this name by now.");
  }
  restamp(tx, table, "id", [id], { from: gone.deleted_at, to: null });
  findThing(tx, table, id);
  undone?.(tx, id);
}
