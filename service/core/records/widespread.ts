/**
 * Deletes and restores a tag or field that thousands of records may have, in chunks, so that other requests are served in
 * between. The tag itself is deleted first and restored last, so that nobody sees it on only half of the records.
 */
import { type Account, deletionStamp, restamp } from "../store/account.ts";
import { writeInChunks } from "../store/chunks.ts";
import { cascadingLinks } from "../store/tables.ts";
import { deleteDuplicates } from "./duplicates.ts";
import { stopUses } from "./uses.ts";

/** If this was interrupted, call it again to finish the rest. */
export async function deleteWidespread(account: Account, table: string, id: string): Promise<void> {
  account.write((tx) => {
    stopUses(tx, table, id);
    const stamp = deletionStamp(tx);
    tx.run(`UPDATE ${table} SET deleted_at = ? WHERE id = ? AND deleted_at IS NULL`, stamp, id);
  });
  const isGone = `SELECT deleted_at AS stamp FROM ${table} WHERE id = ? AND deleted_at IS NOT NULL`;
  for (const { table: part, column } of cascadingLinks(account.tables, table)) {
    const living = account.all<{ id: string }>(
      `SELECT id FROM ${part} WHERE ${column} = ? AND deleted_at IS NULL`,
      id,
    );
    await writeInChunks(account, living, (tx, chunk) => {
      // Stops if somebody has restored the tag meanwhile.
      const to = tx.get<{ stamp: string }>(isGone, id)?.stamp;
      const ids = chunk.map((row) => row.id);
      if (to) restamp(tx, part, "id", ids, { from: null, to });
    });
  }
}

const BATCH_SIZE = 1_000;

/** Restores most of the rows of a tag. The last few, less than a batch, are restored together with the tag itself. */
export async function restoreMost(account: Account, table: string, id: string): Promise<void> {
  for (const { table: part, column } of cascadingLinks(account.tables, table)) {
    const nextGone = () =>
      account.all<{ id: string; stamp: string }>(
        `SELECT p.id, p.deleted_at AS stamp
         FROM ${table} t JOIN ${part} p ON p.deleted_at = t.deleted_at AND +p.${column} = t.id
         WHERE t.id = ? LIMIT ${BATCH_SIZE}`,
        id,
      );
    for (let gone = nextGone(); gone.length === BATCH_SIZE; gone = nextGone()) {
      const from = gone[0]?.stamp ?? null;
      const ids = gone.map((row) => row.id);
      await writeInChunks(account, ids, (tx, chunk) => {
        restamp(tx, part, "id", chunk, { from, to: null });
        deleteDuplicates(tx, part, chunk, column);
      });
    }
  }
}
