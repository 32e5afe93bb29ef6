/**
 * Deletes many records in several requests. All use the same `deleted_at`, so that the records can be restored
 * together.
 */
import type { BulkDeleteResult } from "../../../bridge/bulk-delete.ts";
import { longWork } from "../../account/long-work.ts";

const CHUNK_SIZE = 1_000;

interface ChunkReply {
  deleted?: number;
  ids?: string[];
  deleted_at?: string;
}

type DeleteChunk = (ids: string[], deleted_at?: string) => Promise<ChunkReply | null>;

/** Throws only if the first request fails. Later errors are returned with the result so far. */
export async function bulkDeleteInChunks(
  ids: string[],
  deleteChunk: DeleteChunk,
): Promise<BulkDeleteResult> {
  if (ids.length === 0) return { deleted: 0 };
  const run = () => deleteAll(ids, deleteChunk);
  return ids.length > CHUNK_SIZE
    ? longWork(`deleting ${ids.length.toLocaleString("en")} records`, run)
    : run();
}

async function deleteAll(ids: string[], deleteChunk: DeleteChunk): Promise<BulkDeleteResult> {
  const result = { deleted: 0, ids: [] as string[], stamps: [] as string[] };
  for (let at = 0; at < ids.length; at += CHUNK_SIZE) {
    const chunk = ids.slice(at, at + CHUNK_SIZE);
    try {
      const reply = await deleteChunk(chunk, result.stamps[0]);
      result.deleted += reply?.deleted ?? chunk.length;
      result.ids.push(...(reply?.ids ?? []));
      const stamp = reply?.deleted_at;
      if (stamp && !result.stamps.includes(stamp)) result.stamps.push(stamp);
    } catch (error) {
      if (at === 0) throw error;
      const { message } = error as Error;
      const text = `Deleted ${result.deleted} of ${ids.length}, then: ${message}`;
      return { ...result, deleted_at: result.stamps[0], error: text };
    }
  }
  return { ...result, deleted_at: result.stamps[0] };
}
