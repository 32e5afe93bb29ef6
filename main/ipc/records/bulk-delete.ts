/** Deleting any number of records, a thousand a request; by the stamp of the first one they come back together. */
import type { BulkDeleteResult } from "../../../bridge/bulk-delete.ts";
import { longWork } from "../../account/long-work.ts";

const CHUNK = 1_000;

interface ChunkReply {
  deleted?: number;
  ids?: string[];
  deleted_at?: string;
}

type DeleteChunk = (ids: string[], deleted_at?: string) => Promise<ChunkReply | null>;

/** A failure on the first part fails the whole; a later one ends it and is told beside what went before. */
export async function bulkDeleteInChunks(
  ids: string[],
  deleteChunk: DeleteChunk,
): Promise<BulkDeleteResult> {
  if (ids.length === 0) return { deleted: 0 };
  const run = () => deleteAll(ids, deleteChunk);
  return ids.length > CHUNK
    ? longWork(`deleting ${ids.length.toLocaleString("en")} records`, run)
    : run();
}

async function deleteAll(ids: string[], deleteChunk: DeleteChunk): Promise<BulkDeleteResult> {
  const result = { deleted: 0, ids: [] as string[], stamps: [] as string[] };
  for (let at = 0; at < ids.length; at += CHUNK) {
    const chunk = ids.slice(at, at + CHUNK);
    try {
      const reply = await deleteChunk(chunk, result.stamps[0]);
      result.deleted += reply?.deleted ?? chunk.length;
      result.ids.push(...(reply?.ids ?? []));
      const stamp = reply?.deleted_at;
      if (stamp && !result.stamps.includes(stamp)) result.stamps.push(stamp);
    } catch (error) {
      if (at === 0) throw error;
      const { message } = error as Error;
      const told = `Deleted ${result.deleted} of ${ids.length}, then: ${message}`;
      return { ...result, deleted_at: result.stamps[0], error: told };
    }
  }
  return { ...result, deleted_at: result.stamps[0] };
}
