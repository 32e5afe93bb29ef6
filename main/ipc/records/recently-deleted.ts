import { recentlyDeleted } from "../../../bridge/contract/records.ts";
import { DELETED_KINDS, type DeletedKind, type RestoreReply } from "../../../domain/api/records.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

function deletedPath(kind: DeletedKind, rest: string): string {
  if (!Object.hasOwn(DELETED_KINDS, kind)) throw new Error("Unknown entity");
  return `/${kind}/${rest}`;
}

export function registerRecentlyDeletedHandlers(endpoint: Endpoint): void {
  const positiveOr = (value: unknown, fallback: number) =>
    Number.isFinite(value) && (value as number) > 0 ? Math.floor(value as number) : fallback;
  serve(endpoint, recentlyDeleted, {
    list: async (kind, { limit, offset } = {}) =>
      workerApi(deletedPath(kind, "deleted"), {
        query: { limit: Math.min(positiveOr(limit, 100), 500), offset: positiveOr(offset, 0) },
      }),
    restore: async (kind, ids) =>
      workerApi(deletedPath(kind, "restore"), { method: "POST", body: { ids } }),
    async restoreDelete(kind, deletedAt) {
      const path = deletedPath(kind, "restore");
      if (typeof deletedAt !== "string" || !deletedAt.trim()) {
        throw new Error("deleted_at is required");
      }
      for (let restored = 0; ; ) {
        const body = { deleted_at: deletedAt };
        const reply = await workerApi<RestoreReply>(path, { method: "POST", body });
        restored += reply.restored;
        if (!reply.more) return { restored };
      }
    },
  });
}
