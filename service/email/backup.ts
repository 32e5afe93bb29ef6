/** Adds the HTML of messages to backups, and reads it from there. */
import type { Tx } from "../core/store/account.ts";
import type { Db, Value } from "../core/store/sqlite.ts";
import { unpackHtml } from "./html.ts";
import { storeHtml } from "./store-message.ts";

type Fields = Record<string, Value>;

const MAX_LENGTH = 20_000_000;

/** Returns the HTML only if the message isn't on a mail server, where it can be read again. */
export function htmlForBackup(db: Pick<Db, "all">, id: string): { body_html?: string } {
  const [row] = db.all<{ packed: Uint8Array }>(
    `SELECT packed FROM email_html WHERE message_id = ?
       AND message_id NOT IN (SELECT message_id FROM email_places WHERE message_id = ?1)`,
    id,
  );
  return row ? { body_html: unpackHtml(row.packed) } : {};
}

export function restoreHtml(tx: Tx, table: string, row: Fields): Fields {
  const { id, body_html: html } = row;
  const hasHtml =
    table === "email_messages" && typeof html === "string" && html.length < MAX_LENGTH;
  if (hasHtml) storeHtml(tx, String(id), html);
  return row;
}
