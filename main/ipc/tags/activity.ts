import {
  type ActivityEntry,
  type ActivityFilter,
  activity,
} from "../../../bridge/contract/tags.ts";
import {
  aboutRecord,
  IN_ACCOUNT_LOG,
  LOGGED_KINDS,
  type LogCondition,
  type LoggedKind,
  newestAboutRecord,
} from "../../../domain/activity.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const limitOf = (limit = 50) => Math.max(0, Math.min(limit, 200));

async function listFor(kind: LoggedKind, id: string, limit?: number): Promise<ActivityEntry[]> {
  const query = newestAboutRecord(kind, id, ANY_ENTRY, limitOf(limit));
  return cloudDb.raw(
    `SELECT * FROM activity WHERE rowid IN (${query.sql}) ORDER BY ${NEWEST_FIRST}`,
    query.args,
  );
}

const ANY_ENTRY: LogCondition = { sql: "TRUE", args: [] };
// Several entries of one change have the same time, so sort these by row id.
const NEWEST_FIRST = "occurred_at DESC, rowid DESC";

async function list(filter: ActivityFilter = {}): Promise<ActivityEntry[]> {
  const query = await findEntries(filter);
  // Select the rows of the page first, so that SQLite reads only their contacts.
  const rows = await cloudDb.raw<ActivityEntry & { contact_name: string | null }>(
    `SELECT a.id, a.entity_type, a.entity_id, a.action, a.metadata, a.occurred_at, a.created_at, a.user_id,
       trim(c.first_name || ' ' || coalesce(c.last_name, '')) AS contact_name
     FROM (SELECT *, rowid AS place FROM activity WHERE rowid IN (${query.sql})) a
     LEFT JOIN contacts c ON c.deleted_at IS NULL AND c.id =
       CASE WHEN a.entity_type = 'contact' THEN a.entity_id ELSE json_extract(a.metadata, '$.contact_id') END
     ORDER BY a.occurred_at DESC, a.place DESC`,
    query.args,
  );
  return rows.map(({ contact_name, ...entry }) =>
    contact_name
      ? { ...entry, metadata: JSON.stringify({ ...detailsOf(entry), contact_name }) }
      : entry,
  );
}

/** Returns SQL for the row ids. */
async function findEntries({ offset = 0, ...filter }: ActivityFilter) {
  const limit = limitOf(filter.limit);
  const records = LOGGED_KINDS.flatMap((kind) => {
    const id = filter[`${kind}_id`];
    return id === undefined ? [] : [{ kind, id }];
  });
  const columns = (["entity_type", "entity_id", "action"] as const).flatMap((column) => {
    const value = filter[column];
    return value === undefined ? [] : [{ column, value }];
  });
  const [record, ...others] = records;
  if (record) {
    const condition = {
      sql: [
        "TRUE",
        ...others.map(({ kind }) => aboutRecord(kind)),
        ...columns.map(({ column }) => `+${column} = ?`),
      ].join(" AND "),
      args: [...others.flatMap(({ id }) => [id, id]), ...columns.map(({ value }) => value)],
    };
    return newestAboutRecord(record.kind, record.id, condition, limit, offset);
  }
  const conditions =
    columns.length > 0 ? columns.map(({ column }) => `${column} = ?`) : [IN_ACCOUNT_LOG];
  const args: SqlValue[] = [await cloudDb.getUserId(), ...columns.map(({ value }) => value)];
  return {
    sql: `SELECT rowid FROM activity WHERE ${["user_id = ?", "deleted_at IS NULL", ...conditions].join(" AND ")}
      ORDER BY ${NEWEST_FIRST} LIMIT ? OFFSET ?`,
    args: [...args, limit, offset],
  };
}

function detailsOf({ metadata }: ActivityEntry): object {
  try {
    return JSON.parse(metadata ?? "") ?? {};
  } catch {
    return {};
  }
}

export function registerActivityHandlers(endpoint: Endpoint): void {
  serve(endpoint, activity, {
    list,
    listForContact: (id, limit) => listFor("contact", id, limit),
    listForCompany: (id, limit) => listFor("company", id, limit),
  });
}
