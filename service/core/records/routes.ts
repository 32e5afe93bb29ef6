/** Adds the routes that every kind of record has: delete, list the deleted ones, and restore. */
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
  deleteMany,
  deleteRecords,
  idsDeletedAt,
  publishRestored,
  type RecordKind,
  restoreRecords,
} from "./lifecycle.ts";

interface DeletedList {
  /** SQL for the name and the details in the list of deleted records. */
  name: string;
  detail: string;
  /** SQL for the alphabetical order, if a column has it already. */
  order?: string;
  /** Completes restored records before they are shown again. */
  restored?: (tx: Tx, ids: string[]) => void;
}

/** Call it before adding the kind's own `/:id` routes, because those would take "deleted" for an id. */
export function recycleRoutes(app: App, kind: RecordKind, list: DeletedList): void {
  const path = `/${kind.table}`;
  const { order = "folded(name)" } = list;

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
      `SELECT id, ${list.name} AS name, ${list.detail} AS detail, deleted_at FROM ${kind.table}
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
    const ids = "ids" in what ? what.ids : idsDeletedAt(account, kind, what.deleted_at);
    const parts = await writeInChunks(account, ids, (tx, chunk) => {
      const back = restoreRecords(tx, kind, chunk);
      list.restored?.(tx, back);
      publishRestored(tx, kind, back);
      return back.length;
    });
    const restored = parts.reduce((sum, count) => sum + count, 0);
    const isLeft = "deleted_at" in what && idsDeletedAt(account, kind, what.deleted_at).length > 0;
    return c.json({
      restored,
      ...(restored > 0 && isLeft && { more: true }),
    } satisfies RestoreReply);
  });
}
