import { DEAL_FIELDS } from "../../domain/fields/deals.ts";
import { columnValues } from "../core/records/request-schemas.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { instant } from "../core/store/values.ts";

export const dealMigrations: Migration[] = [
  {
    name: "deals:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable("pipelines", "name TEXT NOT NULL, is_default INTEGER NOT NULL DEFAULT 0")}
      ${recordTable(
        "deal_stages",
        `name TEXT NOT NULL,
         position INTEGER NOT NULL DEFAULT 0,
         color TEXT,
         is_won INTEGER NOT NULL DEFAULT 0,
         is_lost INTEGER NOT NULL DEFAULT 0,
         archived INTEGER NOT NULL DEFAULT 0,
         probability INTEGER,
         rot_days INTEGER,
         pipeline_id TEXT`,
      )}
      ${recordTable(
        "deals",
        `title TEXT NOT NULL,
         value_cents INTEGER NOT NULL DEFAULT 0,
         stage_id TEXT NOT NULL,
         position INTEGER NOT NULL DEFAULT 0,
         contact_id TEXT,
         company_id TEXT,
         close_date TEXT,
         notes TEXT,
         lost_reason TEXT`,
      )}
      CREATE INDEX deals_stage ON deals (stage_id, position);
      CREATE INDEX deals_contact ON deals (contact_id);
      CREATE INDEX deals_company ON deals (company_id);
      CREATE INDEX deals_created ON deals (user_id, deleted_at, created_at);
      -- The order in which deals are listed.
      CREATE INDEX deals_board ON deals (position, created_at DESC) WHERE deleted_at IS NULL;

      ${recordTable("deal_tags", "deal_id TEXT NOT NULL, tag_id TEXT NOT NULL")}
      CREATE INDEX deal_tags_deal ON deal_tags (deal_id, tag_id);
      CREATE INDEX deal_tags_tag ON deal_tags (tag_id, deal_id) WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "deals:2",
    writtenAt: "2026-12-31T19:10",
    run: `
      -- These contain all columns that lists need, so that they are read from the indexes alone.
      DROP INDEX deal_tags_deal;
      CREATE INDEX deal_tags_deal ON deal_tags (deal_id, tag_id, deleted_at);
      DROP INDEX deals_company;
      CREATE INDEX deals_company ON deals (company_id, deleted_at, stage_id, value_cents);
      DROP INDEX deals_contact;
      CREATE INDEX deals_contact ON deals (contact_id, deleted_at, value_cents);
      CREATE INDEX deals_sums ON deals (stage_id, updated_at, value_cents) WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "deals:3",
    writtenAt: "2026-12-31T23:00",
    run: `
      -- When the deal was won or lost. Only valid while its stage is a won or lost one.
      ALTER TABLE deals ADD COLUMN closed_at TEXT;
      UPDATE deals SET closed_at = coalesce(
          (SELECT a.occurred_at FROM activity a
           WHERE a.entity_type = 'deal' AND a.entity_id = deals.id
             AND a.action = iif(s.is_won, 'won', 'lost')
           ORDER BY a.occurred_at DESC LIMIT 1), deals.updated_at)
        FROM deal_stages s WHERE s.id = deals.stage_id AND (s.is_won OR s.is_lost);
      DROP INDEX deals_sums;
      CREATE INDEX deals_sums ON deals (stage_id, updated_at, value_cents, closed_at)
        WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "deals:4",
    writtenAt: "2027-01-01T02:12",
    run: `
      -- Contains user_id, so that the order is read from the index alone.
      DROP INDEX deals_board;
      CREATE INDEX deals_board ON deals (position, created_at DESC, user_id) WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "deals:joined",
    writtenAt: "2027-01-01T13:39",
    run: `
      -- Finds the recipients whose series began with a status that is being deleted, among a million others.
      CREATE INDEX campaign_recipients_joined ON campaign_recipients (joined_in) WHERE joined_in IS NOT NULL;
    `,
  },
];

export const dealTables: Tables = {
  // Not purged, because a restored deal may still be in one of their stages.
  pipelines: {
    clients: {},
    reset: "kept",
    backup: "replaced",
    purged: false,
    links: {},
    same: ["name"],
  },
  deal_stages: {
    clients: {},
    reset: "kept",
    backup: "replaced",
    purged: false,
    links: { pipeline_id: goesWith("pipelines") },
    same: ["pipeline_id", "name"],
  },
  deals: {
    clients: { update: ["position"] },
    reset: "emptied",
    backup: "replaced",
    purged: true,
    values: { ...columnValues(DEAL_FIELDS), closed_at: instant.nullable() },
    links: {
      stage_id: outlives("deal_stages"),
      contact_id: outlives("contacts"),
      company_id: outlives("companies"),
    },
  },
  deal_tags: {
    clients: { update: ["deleted_at"] },
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { deal_id: goesWith("deals", { once: ["tag_id"] }), tag_id: goesWith("tags") },
  },
};
