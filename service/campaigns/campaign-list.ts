/** Lists campaigns without their messages. */
import type {
  CampaignQuery,
  CampaignRow,
  CampaignStatus,
  CampaignStep,
  CampaignsReply,
  CampaignTotals,
} from "../../domain/api/campaigns/campaigns.ts";
import { foldText } from "../../domain/text.ts";
import { problemOf } from "../core/records/uses.ts";
import type { Db } from "../core/store/sqlite.ts";
import { ENROLMENT_MODE } from "./campaigns.ts";
import { totalsOf } from "./totals.ts";
export function listCampaigns(
  db: Db,
  { channel, status, q, kind, limit = 100, offset = 0 }: CampaignQuery,
): CampaignsReply {
  const matching = `FROM campaigns WHERE deleted_at IS NULL AND (?1 IS NULL OR channel = ?1)
    AND (?2 IS NULL OR kind = ?2) AND (?3 = '' OR instr(folded(name), ?3) > 0)`;
  const wanted = [channel ?? null, kind ?? null, foldText(q?.trim())] as const;
  const counts = db.all<{ status: CampaignStatus; count: number }>(
    `SELECT status, count(*) AS count ${matching} GROUP BY status`,
    ...wanted,
  );
  const rows = db.all<
    Omit<CampaignRow, "content" | "steps" | "audience_filter" | "totals"> & {
      kind: string;
      steps: string;
      audience_filter: string | null;
      totals: string | null;
      missing: string | null;
    }
  >(
    `SELECT id, name, kind, channel, status, send_mode, ${ENROLMENT_MODE}, scheduled_at, send_started_at, updated_at,
       problem, missing, audience_filter, totals,
       (SELECT json_group_array(json_extract(s.value, '$.channel')) FROM json_each(steps) s) AS steps
     ${matching} AND (?4 IS NULL OR status = ?4)
     ORDER BY updated_at DESC, id LIMIT ?5 + 1 OFFSET ?6`,
    ...wanted,
    status ?? null,
    BigInt(limit),
    BigInt(offset),
  );
  const has_more = rows.length > limit;
  const campaigns = rows
    .slice(0, limit)
    .map(({ kind, steps, audience_filter, missing, ...row }) => ({
      ...row,
      problem: problemOf({ ...row, missing }),
      content: kind === "newsletter" ? { kind: "newsletter" as const } : {},
      steps: (JSON.parse(steps) as (CampaignStep["channel"] | null)[]).map((channel) =>
        channel ? { channel } : {},
      ),
      audience_filter: audience_filter && JSON.parse(audience_filter),
      totals: row.totals ? (JSON.parse(row.totals) as CampaignTotals) : totalsOf(db, row.id),
    }));
  return {
    campaigns,
    status_counts: Object.fromEntries(counts.map(({ status, count }) => [status, count])),
    has_more,
    next_offset: has_more ? offset + limit : null,
  };
}
