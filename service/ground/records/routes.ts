/** The endpoints that every kind of record has for deleting, listing what was deleted, and restoring. */
import { z } from "zod";
import type {
  DeletedRecord,
  DeletedRecordsReply,
  RestoreReply,
} from "../../../domain/api/records.ts";
import type { App } from "../area.ts";
import { count, idList, readBody, readQuery, text } from "../http/read.ts";
import type { Tx } from "../store/account.ts";
import { writeInChunks } from "../store/chunks.ts";
import {
  deletedAt,
  deleteMany,
  deleteRecords,
  type RecordKind,
  restoreRecords,
  tellRestored,
} from "./lifecycle.ts";

interface Shown {
  /** SQL over the kind's table, for the list of deleted records. */
  name: string;
  detail: string;
  /** Where the name stands in the order of letters already. */
  order?: string;
  /** What a restored record needs before it can be shown again. */
  restored?: (tx: Tx, ids: string[]) => void;
}

/** Stands before a kind's own `/:id` routes, which would else take "deleted" for an id. */
export function recycleRoutes(app: App, kind: RecordKind, shown: Shown): void {
  const path = `/${kind.table}`;
  const { order = "folded(name)" } = shown;

  app.delete(path, async (c) => {
    const body = await readBody(c, z.object({ ids: idList, deleted_at: text(40).optional() }));
    return c.json(await deleteMany(c.var.account, kind, body.ids, body.deleted_at));
  });

  app.delete(`${path}/:id`, (c) =>
    c.json(c.var.account.write((tx) => deleteRecords(tx, kind, [c.req.param("id")]))),
  );

  app.get(`${path}/deleted`, (c) => {
    const { limit, offset } = readQuery(
      c,
      z.object({ limit: count(500, 100), offset: count(1_000_000_000, 0) }),
    );
    const items = c.var.account.all<DeletedRecord>(
      `SELECT id, ${shown.name} AS name, ${shown.detail} AS detail, deleted_at FROM ${kind.table}
       WHERE deleted_at IS NOT NULL ORDER BY deleted_at DESC, ${order} LIMIT ? OFFSET ?`,
      limit,
      offset,
    );
    const all = c.var.account.get<{ n: number }>(
      `SELECT count(*) AS n FROM ${kind.table} WHERE deleted_at IS NOT NULL`,
    );
    return c.json({ items, total: all?.n ?? 0 } satisfies DeletedRecordsReply);
  });

  app.post(`${path}/restore`, async (c) => {
    const what = await readBody(
      c,
      z.union([z.object({ ids: idList }), z.object({ deleted_at: text(40).min(1) })]),
    );
    const { account } = c.var;
    const ids = "ids" in what ? what.ids : deletedAt(account, kind, what.deleted_at);
    const parts = await writeInChunks(account, ids, (tx, some) => {
      const back = restoreRecords(tx, kind, some);
      shown.restored?.(tx, back);
      tellRestored(tx, kind, back);
      return back.length;
    });
    const restored = parts.reduce((sum, count) => sum + count, 0);
    const isLeft = "deleted_at" in what && deletedAt(account, kind, what.deleted_at).length > 0;
    return c.json({
      restored,
      ...(restored > 0 && isLeft && { more: true }),
    } satisfies RestoreReply);
  });
}
