/** Deleting any number of records, a thousand a request. */
import type { BulkDeleteResult } from "../../../bridge/bulk-delete.ts";
import { longWork } from "../../account/long-work.ts";

const CHUNK = 1_000;

interface ChunkReply {
  deleted?: number;
  ids?: string[];
  deleted_at?: string;
}

/** A failure on the first part fails the whole; a later one ends it and is told beside what went before. */
export async function bulkDeleteInChunks(
  ids: string[],
  deleteChunk: (ids: string[]) => Promise<ChunkReply | null>,
): Promise<BulkDeleteResult> {
  if (ids.length === 0) return { deleted: 0 };
  const run = () => deleteAll(ids, deleteChunk);
  return ids.length > CHUNK
    ? longWork(`deleting ${ids.length.toLocaleString("en")} records`, run)
    : run();
}

async function deleteAll(
  ids: string[],
  deleteChunk: (ids: string[]) => Promise<ChunkReply | null>,
): Promise<BulkDeleteResult> {
  const result = { deleted: 0, ids: [] as string[], stamps: [] as string[] };
  for (let at = 0; at < ids.length; at += CHUNK) {
    const chunk = ids.slice(at, at + CHUNK);
    try {
      const reply = await deleteChunk(chunk);
      result.deleted += reply?.deleted ?? chunk.length;
      result.ids.push(...(reply?.ids ?? []));
      if (reply?.deleted_at) result.stamps.push(reply.deleted_at);
    } catch (error) {
      if (at === 0) throw error;
      const { message } = error as Error;
      const told = `Deleted ${result.deleted} of ${ids.length}, then: ${message}`;
      return { ...result, deleted_at: result.stamps[0], error: told };
    }
  }
  return { ...result, deleted_at: result.stamps[0] };
}
