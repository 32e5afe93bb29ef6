import type { TableAccess } from "../store/guard.ts";
import { recordTable, type Step } from "../store/steps.ts";

export const dealSteps: Step[] = [
  {
    name: "deals:1",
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
];

export const dealAccess: TableAccess = {
  pipelines: {},
  deal_stages: {},
  deals: { update: ["position"] },
  deal_tags: { update: ["deleted_at"] },
};
