/** The account as one JSON document, read from a moment's state and sent while it is read. */
import { DatabaseSync } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import { filePieces, STORED_FILES } from "../files/backup.ts";
import type { Account } from "../store/account.ts";
import { readerOf } from "../store/sqlite.ts";
import { tablesWhere } from "../store/tables.ts";
import { streamOf } from "../stream.ts";

export function backupTables(account: Account): string[] {
  return tablesWhere(account.tables, ({ backup }) => backup !== "none");
}

export function backupStream(account: Account): ReadableStream<Uint8Array> {
  return streamOf(backupText(account));
}

const CHUNK = 256 * 1024;
const ROW = "\n      ";

/** As `JSON.stringify` writes it with an indentation of two. */
async function* backupText(account: Account): AsyncGenerator<Uint8Array> {
  const encoder = new TextEncoder();
  // A connection of its own keeps the state of this moment while others write.
  const reader = new DatabaseSync(account.path, { readOnly: true });
  try {
    reader.exec("BEGIN");
    let text = `{\n  "schema_version": 2,\n  "created_at": "${account.now().toISOString()}",\n  "tables": {`;
    for (const [i, table] of backupTables(account).entries()) {
      text += `${i ? "," : ""}\n    "${table}": [`;
      let separator = "";
      const rows = reader.prepare(`SELECT * FROM ${table} WHERE deleted_at IS NULL`);
      for (const row of rows.iterate()) {
        text += `${separator}${ROW}${JSON.stringify(row, null, 2).replaceAll("\n", ROW)}`;
        separator = ",";
        if (text.length < CHUNK) continue;
        yield encoder.encode(text);
        text = "";
        // Other requests get their turn in between.
        await setImmediate();
      }
      text += separator ? "\n    ]" : "]";
    }
    text += `,\n    "${STORED_FILES}": [`;
    let separator = "";
    for await (const piece of filePieces(account, readerOf(reader))) {
      yield encoder.encode(
        `${text}${separator}${ROW}${JSON.stringify(piece, null, 2).replaceAll("\n", ROW)}`,
      );
      text = "";
      separator = ",";
    }
    yield encoder.encode(`${text}${separator && "\n    "}]\n  }\n}`);
  } finally {
    reader.close();
  }
}
