/** Declares the tables of the shared code: activity log, events, jobs, limits. `tables.ts` explains the words used here. */

import { z } from "zod";
import { DELETED_KINDS } from "../../../domain/api/records.ts";
import { foldAgain } from "./folded.ts";
import { type Migration, recordTable } from "./migrations.ts";
import { outlives, type Tables } from "./tables.ts";
import { jsonOf } from "./values.ts";

export const storeMigrations: Migration[] = [
  {
    name: "store:1",
    writtenAt: "2026-12-31",
    run: `
      CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);

      ${recordTable(
        "activity",
        `entity_type TEXT NOT NULL,
         entity_id TEXT NOT NULL,
         action TEXT NOT NULL,
         metadata TEXT,
         occurred_at TEXT NOT NULL`,
      )}
      CREATE INDEX activity_time ON activity (user_id, occurred_at);
      CREATE INDEX activity_entity ON activity (entity_type, entity_id, occurred_at);
      CREATE INDEX activity_contact ON activity (json_extract(metadata, '$.contact_id'), occurred_at);
      CREATE INDEX activity_company ON activity (json_extract(metadata, '$.company_id'), occurred_at);
      CREATE INDEX activity_deal ON activity (json_extract(metadata, '$.deal_id'), occurred_at);

      CREATE TABLE events (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        entity_type TEXT NOT NULL,
        entity_id TEXT NOT NULL,
        payload TEXT NOT NULL,
        created_at TEXT NOT NULL
      );
      CREATE INDEX events_time ON events (created_at);

      CREATE TABLE jobs (
        id TEXT PRIMARY KEY,
        kind TEXT NOT NULL,
        key TEXT NOT NULL,
        due_at TEXT NOT NULL,
        payload TEXT NOT NULL,
        state TEXT NOT NULL DEFAULT 'waiting',
        tries INTEGER NOT NULL DEFAULT 0,
        last_error TEXT,
        created_at TEXT NOT NULL,
        UNIQUE (kind, key)
      );
      CREATE INDEX jobs_due ON jobs (state, due_at);
    `,
  },
  {
    name: "store:2",
    writtenAt: "2026-12-31T12:19",
    run: `
      ALTER TABLE jobs ADD COLUMN lane TEXT;
      -- Milliseconds from when it was scheduled, for a job that is due after a while rather than at a time.
      ALTER TABLE jobs ADD COLUMN wait INTEGER;

      -- How many have still to hear of an event; null until each has got its job.
      ALTER TABLE events ADD COLUMN listeners INTEGER;
      CREATE INDEX events_new ON events (listeners) WHERE listeners IS NULL;
      -- The ids of the events that led to this one, as JSON.
      ALTER TABLE events ADD COLUMN causes TEXT NOT NULL DEFAULT '[]';
      -- Nobody listened so far.
      DELETE FROM events;
    `,
  },
  {
    name: "store:3",
    writtenAt: "2026-12-31T22:52",
    // Counts what assistants and workflows send in an hour or on a day (`sending/gate.ts`).
    run: `CREATE TABLE sending_counts (
      what TEXT NOT NULL, period TEXT NOT NULL, count INTEGER NOT NULL, PRIMARY KEY (what, period)
    )`,
  },
  { name: "store:folded-letters", writtenAt: "2027-01-01T02:20", run: foldAgain },
  {
    name: "store:unreached",
    writtenAt: "2027-01-01T10:00",
    run: `
      -- By the clock of then, which may have been wrong.
      ALTER TABLE jobs ADD COLUMN scheduled_at TEXT;
      UPDATE jobs SET scheduled_at = created_at;
      -- Who couldn't be reached, and since when.
      ALTER TABLE jobs ADD COLUMN party TEXT;
      ALTER TABLE jobs ADD COLUMN unreached_since TEXT;
    `,
  },
  {
    name: "store:parties",
    writtenAt: "2027-01-01T18:35",
    // Finds the jobs that wait for a party, because there may be thousands.
    run: "CREATE INDEX jobs_party ON jobs (party) WHERE party IS NOT NULL",
  },
];

export const storeTables: Tables = {
  activity: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: false,
    links: { entity_id: outlives(Object.keys(DELETED_KINDS), { kind: "entity_type" }) },
    values: { metadata: jsonOf(z.object({}), "readable") },
  },
  // A migration of `service/data/` creates this table.
  done_requests: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  // A reset empties the events too, because they contain copies of records.
  events: {
    clients: "hidden",
    reset: "emptied",
    backup: "none",
    purged: false,
    links: { entity_id: outlives(Object.keys(DELETED_KINDS), { kind: "entity_type" }) },
  },
  jobs: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  meta: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  sending_counts: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
};
