/** The account as one JSON document, read from a moment's state and sent while it is read. */
import { DatabaseSync } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import type { Backup } from "../../domain/api/data.ts";
import { formatOf } from "../email/backup.ts";
import { filePieces, STORED_FILES } from "../ground/files/backup.ts";
import { hasFile } from "../ground/files/store.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { Account } from "../ground/store/account.ts";
import { readerOf } from "../ground/store/sqlite.ts";
import { tablesWhere } from "../ground/store/tables.ts";
import { streamOf } from "../ground/stream.ts";
import { carriedSettings } from "./carried.ts";
import { readableRows } from "./readable-rows.ts";

export function backupTables(account: Account): string[] {
  return tablesWhere(account.tables, ({ backup }) => backup === "replaced" || backup === "added");
}

export function backupStream(account: Account): ReadableStream<Uint8Array> {
  return streamOf(backupText(account));
}

const CHUNK = 256 * 1024;
const ROW = "\n      ";

/** As `JSON.stringify` writes it with an indentation of two. */
async function* backupText(account: Account): AsyncGenerator<Uint8Array> {
  const encoder = new TextEncoder();
  const files = new Set<string>();
  const missing: NonNullable<Backup["missing"]> = {};
  // A connection of its own keeps the state of this moment while others write.
  const reader = new DatabaseSync(account.path, { readOnly: true });
  try {
    reader.exec("BEGIN");
    const db = readerOf(reader);
    let text = `{\n  "schema_version": 2,\n  "created_at": "${account.now().toISOString()}",\n  "timezone": ${JSON.stringify(accountZone(account))},\n  "settings": ${indented(carriedSettings(db) ?? {}, "\n  ")},\n  "tables": {`;
    for (const [i, table] of backupTables(account).entries()) {
      text += `${i ? "," : ""}\n    "${table}": [`;
      const { columns, rows } = readableRows(reader, table);
      const places = Object.keys(account.tables[table]?.files ?? {}).map((c) => columns.indexOf(c));
      const id = columns.indexOf("id");
      const heads = columns.map(headOf);
      let separator = "";
      let next = rows.next();
      for (; !next.done; next = rows.next()) {
        const row = next.value;
        for (const at of places) if (row[at]) files.add(String(row[at]));
        const format = table === "email_messages" ? formatOf(db, String(row[id])) : {};
        text += separator + rowText(heads, row, format);
        separator = ",";
        if (text.length < CHUNK) continue;
        yield encoder.encode(text);
        text = "";
        // Other requests get their turn in between.
        await setImmediate();
      }
      if (next.value !== 0) missing[table] = next.value;
      text += separator ? "\n    ]" : "]";
    }
    const lost = [...files].filter((id) => !hasFile(account, id)).length;
    if (lost > 0) missing[STORED_FILES] = lost;
    text += `,\n    "${STORED_FILES}": [`;
    let separator = "";
    for await (const piece of filePieces(account, files)) {
      const row = rowText(Object.keys(piece).map(headOf), Object.values(piece));
      yield encoder.encode(text + separator + row);
      text = "";
      separator = ",";
    }
    const isWhole = Object.keys(missing).length === 0;
    const end = isWhole ? "" : `,\n  "missing": ${indented(missing, "\n  ")}`;
    yield encoder.encode(`${text}${separator && "\n    "}]\n  }${end}\n}`);
  } finally {
    reader.close();
  }
}

const headOf = (name: string) => `${ROW}  "${name}": `;

/** Millions are written several times as fast by their columns. `more` are fields that most rows lack. */
function rowText(heads: string[], values: unknown[], more: object = {}): string {
  let fields = "";
  for (let at = 0; at < values.length; at++) {
    fields += `${at > 0 ? "," : ""}${heads[at]}${JSON.stringify(values[at])}`;
  }
  for (const [name, value] of Object.entries(more)) {
    fields += `,${headOf(name)}${JSON.stringify(value)}`;
  }
  return `${ROW}{${fields}${ROW}}`;
}

const indented = (value: object, line: string) =>
  JSON.stringify(value, null, 2).replaceAll("\n", line);
