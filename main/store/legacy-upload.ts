/**
 * Copies records of older versions, which stored them on this computer, to the account. Each table is copied once.
 * Before listing its records, call `await uploadLegacyRows("saved_views")`.
 */
import type { SQLOutputValue } from "node:sqlite";
import { viewEntity } from "../../domain/api/tags.ts";
import { FIRST_TEMPLATES, FIRST_VIEWS } from "../../domain/first-records.ts";
import { workerApi } from "../account/worker-api.ts";
import { getDb } from "./db.ts";
import { getSetting, setSetting } from "./settings.ts";

type Row = Record<string, SQLOutputValue>;

interface LegacyTable {
  rows: string;
  path: string;
  body: (row: Row) => object;
  /** Created by the program itself, so the account has them already. */
  first?: Row[];
}

const LEGACY_TABLES = {
  sms_templates: {
    rows: "SELECT name, body FROM sms_templates ORDER BY created_at, id",
    path: "/templates",
    body: (row) => ({ type: "sms", ...row }),
    first: FIRST_TEMPLATES,
  },
  email_templates: {
    rows: "SELECT name, subject, body FROM email_templates ORDER BY id",
    path: "/templates",
    body: (row) => ({ type: "email", ...row }),
  },
  saved_views: {
    rows: "SELECT entity, name, color, filter_json, position FROM saved_views ORDER BY position",
    path: "/saved-views",
    body: ({ entity, ...row }) => ({
      entity_type: viewEntity(String(entity)),
      ...row,
      position: row.position ?? 0,
    }),
    first: FIRST_VIEWS,
  },
} satisfies Record<string, LegacyTable>;

const legacyUploadsInFlight = new Map<string, Promise<void>>();

/** Never rejects. If a row fails, the next call sends the whole table again. */
export function uploadLegacyRows(table: keyof typeof LEGACY_TABLES): Promise<void> {
  if (isMigratedToCloud(table)) return Promise.resolve();
  const running = legacyUploadsInFlight.get(table);
  if (running) return running;
  const upload = sendRows(table).finally(() => legacyUploadsInFlight.delete(table));
  legacyUploadsInFlight.set(table, upload);
  return upload;
}

async function sendRows(table: keyof typeof LEGACY_TABLES): Promise<void> {
  const { rows, path, body, first = [] }: LegacyTable = LEGACY_TABLES[table];
  const isFirst = (row: Row) =>
    first.some((record) => Object.entries(record).every(([name, value]) => row[name] === value));
  let failed = 0;
  for (const row of getDb().prepare(rows).all()) {
    if (isFirst(row)) continue;
    try {
      await workerApi(path, { method: "POST", body: body(row) });
    } catch (error) {
      failed++;
      const { message } = error as Error;
      console.warn(`[local-to-cloud] ${table}: a row did not upload:`, message);
    }
  }
  if (failed === 0) setSetting(`migrated_to_cloud:${table}`, "1");
}

/** Returns true if crm.db isn't open, because then there is nothing to upload. */
function isMigratedToCloud(table: string): boolean {
  try {
    return getSetting(`migrated_to_cloud:${table}`) === "1";
  } catch {
    return true;
  }
}
