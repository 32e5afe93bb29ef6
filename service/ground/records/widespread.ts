/**
 * What thousands of records may have, such as a tag or the value of a field. The tag goes first, and then each record loses it;
 * coming back, it is the last. So nobody sees half of it, and others are served in between.
 */
import { type Account, deletionStamp, restamp } from "../store/account.ts";
import { writeInChunks } from "../store/chunks.ts";
import { cascadingLinks } from "../store/tables.ts";
import { dropTwins } from "./twins.ts";
import { stopUses } from "./uses.ts";

/** Asked again, as when it broke off halfway, it goes on. */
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
    await writeInChunks(account, living, (tx, some) => {
      // Somebody may have wanted it back meanwhile.
      const to = tx.get<{ stamp: string }>(isGone, id)?.stamp;
      const ids = some.map((one) => one.id);
      if (to) restamp(tx, part, "id", ids, { from: null, to });
    });
  }
}

const MANY = 1_000;

/** All but the last few, who come back with the thing itself. */
export async function bringToMany(account: Account, table: string, id: string): Promise<void> {
  for (const { table: part, column } of cascadingLinks(account.tables, table)) {
    const nextGone = () =>
      account.all<{ id: string; stamp: string }>(
        `SELECT p.id, p.deleted_at AS stamp
         FROM ${table} t JOIN ${part} p ON p.deleted_at = t.deleted_at AND +p.${column} = t.id
         WHERE t.id = ? LIMIT ${MANY}`,
        id,
      );
    for (let gone = nextGone(); gone.length === MANY; gone = nextGone()) {
      const from = gone[0]?.stamp ?? null;
      const ids = gone.map((one) => one.id);
      await writeInChunks(account, ids, (tx, some) => {
        restamp(tx, part, "id", some, { from, to: null });
        dropTwins(tx, part, some, column);
      });
    }
  }
}
