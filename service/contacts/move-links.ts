/** Moves all that belongs to merged contacts to the kept one, except for rows that a contact has only once. */
import type { Tx } from "../core/store/account.ts";
import { linksTo } from "../core/store/tables.ts";

const OTHERS = "IN (SELECT value FROM json_each(?2))";

export function moveLinks(tx: Tx, keptId: string, otherIds: string[]): void {
  const links = linksTo(tx.tables, "contacts").filter(({ once }) => !once);
  const changes = [
    ...links.map(({ table, column, kind }) => {
      const ofKind = kind ? `${kind} = 'contact' AND` : "";
      return `${table} SET ${column} = ?1 WHERE ${ofKind} ${column} ${OTHERS}`;
    }),
    `sms_messages SET thread_key = 'c:' || ?1
       WHERE thread_key IN (SELECT 'c:' || value FROM json_each(?2))`,
    `activity SET metadata = json_set(metadata, '$.contact_id', ?1)
       WHERE json_extract(metadata, '$.contact_id') ${OTHERS}`,
  ];
  for (const change of changes) tx.run(`UPDATE ${change}`, keptId, JSON.stringify(otherIds));
}
