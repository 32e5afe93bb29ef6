/** Writes the account as one JSON document, a piece at a time while it is sent. */
import { DatabaseSync } from "node:sqlite";
import { setImmediate } from "node:timers/promises";
import type { Backup } from "../../domain/api/data.ts";
import { filePieces, STORED_FILES } from "../core/files/backup.ts";
import { hasFile } from "../core/files/store.ts";
import type { Service } from "../core/service.ts";
import { readPageNames } from "../core/settings/page-names.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Account } from "../core/store/account.ts";
import { readerOf } from "../core/store/sqlite.ts";
import { type Tables, tablesWhere } from "../core/store/tables.ts";
import { streamOf } from "../core/stream.ts";
import { htmlForBackup } from "../email/backup.ts";
import { readSettings } from "./backup-settings.ts";
import { readableRows } from "./readable-rows.ts";

export function backupTables(account: Account): string[] {
  return tablesWhere(account.tables, ({ backup }) => backup === "replaced" || backup === "added");
}

export const waitingTables = (tables: Tables): string[] =>
  tablesWhere(tables, ({ waiting }) => waiting !== undefined);

export function backupStream(service: Service, account: Account): ReadableStream<Uint8Array> {
  return streamOf(backupText(account, readPageNames(service, account.id)));
}

const CHUNK = 256 * 1024;
const ROW = "\n      ";

/** Formats like `JSON.stringify(backup, null, 2)`. */
async function* backupText(account: Account, pageNames: object): AsyncGenerator<Uint8Array> {
  const encoder = new TextEncoder();
  const files = new Set<string>();
  const missing: NonNullable<Backup["missing"]> = {};
  // A separate connection reads the state of this moment while others write.
  const reader = new DatabaseSync(account.path, { readOnly: true });
  try {
    reader.exec("BEGIN");
    const db = readerOf(reader);
    let text = `{\n  "schema_version": 2,\n  "created_at": "${account.now().toISOString()}",\n  "timezone": ${JSON.stringify(accountZone(account))},\n  "page_names": ${indented(pageNames, "\n  ")},\n  "settings": ${indented(readSettings(db) ?? {}, "\n  ")},`;
    const groups = { waiting: waitingTables(account.tables), tables: backupTables(account) };
    for (const [group, tables] of Object.entries(groups)) {
      text += `${group === "tables" ? "\n  }," : ""}\n  "${group}": {`;
      for (const [i, table] of tables.entries()) {
        text += `${i ? "," : ""}\n    "${table}": [`;
        const { columns, rows } = readableRows(reader, table, account.tables[table]?.waiting);
        const fileColumns = Object.keys(account.tables[table]?.files ?? {}).map((c) =>
          columns.indexOf(c),
        );
        const id = columns.indexOf("id");
        const keys = columns.map(keyOf);
        let separator = "";
        let next = rows.next();
        for (; !next.done; next = rows.next()) {
          const row = next.value;
          for (const at of fileColumns) if (row[at]) files.add(String(row[at]));
          const format = table === "email_messages" ? htmlForBackup(db, String(row[id])) : {};
          text += separator + rowText(keys, row, format);
          separator = ",";
          if (text.length < CHUNK) continue;
          yield encoder.encode(text);
          text = "";
          await setImmediate();
        }
        if (next.value !== 0) missing[table] = next.value;
        text += separator ? "\n    ]" : "]";
      }
    }
    const missingCount = [...files].filter((id) => !hasFile(account, id)).length;
    if (missingCount > 0) missing[STORED_FILES] = missingCount;
    text += `,\n    "${STORED_FILES}": [`;
    let separator = "";
    for await (const piece of filePieces(account, files)) {
      const row = rowText(Object.keys(piece).map(keyOf), Object.values(piece));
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

const keyOf = (name: string) => `${ROW}  "${name}": `;

/** Writes the values one by one, which is several times as fast for millions of rows as `JSON.stringify` of the row. */
function rowText(heads: string[], values: unknown[], extraFields: object = {}): string {
  let fields = "";
  for (let at = 0; at < values.length; at++) {
    fields += `${at > 0 ? "," : ""}${heads[at]}${JSON.stringify(values[at])}`;
  }
  for (const [name, value] of Object.entries(extraFields)) {
    fields += `,${keyOf(name)}${JSON.stringify(value)}`;
  }
  return `${ROW}{${fields}${ROW}}`;
}

const indented = (value: object, line: string) =>
  JSON.stringify(value, null, 2).replaceAll("\n", line);
