/** The formatted text of messages in backups. */
import type { Tx } from "../ground/store/account.ts";
import type { Db, Value } from "../ground/store/sqlite.ts";
import { storeHtml } from "./file-message.ts";
import { unpackHtml } from "./html.ts";

type Fields = Record<string, Value>;

const LONGEST = 20_000_000;

/** A message that lies on no mail server, such as a draft, brings it along; any other is read there again. */
export function formatOf(db: Pick<Db, "all">, id: string): { body_html?: string } {
  const [own] = db.all<{ packed: Uint8Array }>(
    `SELECT packed FROM email_html WHERE message_id = ?
       AND message_id NOT IN (SELECT message_id FROM email_places WHERE message_id = ?1)`,
    id,
  );
  return own ? { body_html: unpackHtml(own.packed) } : {};
}

export function withFormat(tx: Tx, table: string, row: Fields): Fields {
  const { id, body_html: html } = row;
  const isHere = table === "email_messages" && typeof html === "string" && html.length < LONGEST;
  if (isHere) storeHtml(tx, String(id), html);
  return row;
}
