/** The activity log, of the account or of one record. */
import {
  type ActivityEntry,
  type ActivityFilter,
  activity,
} from "../../../bridge/contract/tags.ts";
import { concerns, LOGGED, type Logged, TOLD } from "../../../domain/activity.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import type { SqlValue } from "../../account/cloud-query.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const limitOf = (limit = 50) => Math.max(0, Math.min(limit, 200));

// What one change tells in several entries has one time: there their own order counts.
async function listFor(kind: Logged, id: string, limit?: number): Promise<ActivityEntry[]> {
  return cloudDb.raw(
    `SELECT * FROM activity WHERE +user_id = ? AND deleted_at IS NULL AND ${concerns(kind)}
     ORDER BY occurred_at DESC, rowid DESC LIMIT ?`,
    [await cloudDb.getUserId(), id, id, limitOf(limit)],
  );
}

async function list(filter: ActivityFilter = {}): Promise<ActivityEntry[]> {
  const conditions: string[] = [];
  const args: SqlValue[] = [await cloudDb.getUserId()];
  for (const kind of LOGGED) {
    const id = filter[`${kind}_id`];
    if (id === undefined) continue;
    conditions.push(` AND ${concerns(kind)}`);
    args.push(id, id);
  }
  const user = conditions.length > 0 ? "+user_id" : "user_id";
  for (const column of ["entity_type", "entity_id", "action"] as const) {
    const value = filter[column];
    if (value === undefined) continue;
    conditions.push(` AND ${column} = ?`);
    args.push(value);
  }
  if (conditions.length === 0) conditions.push(` AND ${TOLD}`);
  // The page is cut first, so that names are looked up for its rows alone.
  const rows = await cloudDb.raw<ActivityEntry & { contact_name: string | null }>(
    `SELECT a.id, a.entity_type, a.entity_id, a.action, a.metadata, a.occurred_at, a.created_at, a.user_id,
       trim(c.first_name || ' ' || coalesce(c.last_name, '')) AS contact_name
     FROM (SELECT *, rowid AS place FROM activity WHERE ${user} = ? AND deleted_at IS NULL${conditions.join("")}
           ORDER BY occurred_at DESC, rowid DESC LIMIT ? OFFSET ?) a
     LEFT JOIN contacts c ON c.deleted_at IS NULL AND c.id =
       CASE WHEN a.entity_type = 'contact' THEN a.entity_id ELSE json_extract(a.metadata, '$.contact_id') END
     ORDER BY a.occurred_at DESC, a.place DESC`,
    [...args, limitOf(filter.limit), filter.offset ?? 0],
  );
  return rows.map(({ contact_name, ...entry }) =>
    contact_name
      ? { ...entry, metadata: JSON.stringify({ ...detailsOf(entry), contact_name }) }
      : entry,
  );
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
