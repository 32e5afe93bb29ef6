/** Finds the recipients of bulk messages by SQL, because there may be 50,000. */

import {
  AUDIENCE_PRESETS,
  type Audience,
  type AudienceCounts,
  type Channel,
} from "../../../domain/audience.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { byName, type Condition, reachableCondition } from "./list.ts";

const fromReachable = (channel: Channel, { sql }: Condition) =>
  `FROM contacts c WHERE c.deleted_at IS NULL AND ${reachableCondition("c", channel)} AND ${sql}`;

export async function audienceIds(channel: Channel, audience: Audience): Promise<string[]> {
  const members = memberCondition(audience);
  const rows = await cloudDb.raw<{ ids: string }>(
    `SELECT json_group_array(id) AS ids FROM (
       SELECT c.id ${fromReachable(channel, members)} ORDER BY ${byName("")})`,
    members.args,
  );
  return JSON.parse(rows[0]?.ids ?? "[]");
}

export async function audienceReach(channel: Channel): Promise<AudienceCounts> {
  const counted = Object.keys(AUDIENCE_PRESETS).map(async (id) => {
    const members = memberCondition({ kind: "preset", id });
    const sql = `SELECT count(*) AS n ${fromReachable(channel, members)}`;
    return [id, (await cloudDb.raw<{ n: number }>(sql, members.args))[0]?.n ?? 0];
  });
  return Object.fromEntries(await Promise.all(counted));
}

export async function tagReach(channel: Channel): Promise<AudienceCounts> {
  // Most contacts can be reached, so excluding the others is faster than checking each one.
  const tags = await cloudDb.raw<{ id: string; n: number }>(
    `SELECT l.tag_id AS id, count(*) AS n FROM contact_tags l WHERE l.deleted_at IS NULL
       AND l.contact_id NOT IN (
         SELECT c.id FROM contacts c WHERE c.deleted_at IS NOT NULL OR (${reachableCondition("c", channel)}) IS NOT TRUE)
     GROUP BY l.tag_id`,
  );
  return Object.fromEntries(tags.map(({ id, n }) => [id, n]));
}

const NOBODY: Condition = { sql: "0", args: [] };

function memberCondition(audience: Audience): Condition {
  switch (audience.kind) {
    case "preset": {
      const preset = AUDIENCE_PRESETS[audience.id];
      if (!preset) return NOBODY;
      const { tag, coldFor } = preset;
      const tagged = tag === undefined ? { sql: "1", args: [] } : withTag("t.name = ?", tag);
      if (!coldFor) return tagged;
      const since = new Date(Date.now() - coldFor * DAY_MS).toISOString();
      return {
        sql: `${tagged.sql} AND coalesce(c.last_contacted_at, '') <= ?`,
        args: [...tagged.args, since],
      };
    }
    case "tags":
      return withTag("t.id IN (SELECT value FROM json_each(?))", JSON.stringify(audience.tagIds));
    case "filter":
      return withTag("t.name = ?", audience.tagName);
    default:
      return {
        sql: "c.id IN (SELECT value FROM json_each(?))",
        args: [JSON.stringify(audience.contactIds)],
      };
  }
}

const withTag = (condition: string, value: string): Condition => ({
  sql: `c.id IN (SELECT l.contact_id FROM tags t CROSS JOIN contact_tags l ON l.tag_id = t.id
    WHERE ${condition} AND t.deleted_at IS NULL AND l.deleted_at IS NULL)`,
  args: [value],
});
