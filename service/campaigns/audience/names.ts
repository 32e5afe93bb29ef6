/** How audiences call tags by their names, and statuses, campaigns and people by their ids. */
import type { AudienceFilter, AudienceRule } from "../../../domain/api/campaigns/audience.ts";
import type { Mention, Names } from "../../ground/records/naming.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Db } from "../../ground/store/sqlite.ts";

const RULES: Partial<Record<AudienceRule["type"], { table: string; by: "id" | "name" }>> = {
  tag: { table: "tags", by: "name" },
  status: { table: "contact_statuses", by: "id" },
  campaign: { table: "campaigns", by: "id" },
};

/** What keeps people out by something that is gone would let them in. */
export function assertNamed(db: Db, { all = [], any = [] }: AudienceFilter): void {
  for (const rule of [...all, ...any]) {
    const named = RULES[rule.type];
    if (!named || !("op" in rule) || (rule.op !== "has_not" && rule.op !== "is_not")) continue;
    const { table, by } = named;
    const living = `SELECT 1 FROM ${table} WHERE ${by} = ? COLLATE NOCASE AND deleted_at IS NULL`;
    if ([rule.value].flat().every((called) => db.get(living, called))) continue;
    throw refuse(
      "CONFLICT",
      `Its audience leaves people out by a ${rule.type} that is no longer there. Choose anew who gets it.`,
    );
  }
}

export const audienceNames: Names = {
  columns: {
    audience_filter: ({ thing, asked, given }: Mention) =>
      function (key, value) {
        if (key === "include_contacts" && thing.table === "contacts") {
          return [...new Set((value as string[]).map(given.id))];
        }
        const rule = key === "value" && RULES[this.type as AudienceRule["type"]];
        if (!rule || rule.table !== thing.table) return value;
        return Array.isArray(value) ? value.map(asked[rule.by]) : asked[rule.by](value);
      },
  },
  without: {
    told: ({ name }) => `The campaign “${name}” goes to nobody until its audience is chosen anew.`,
    lose: (tx, id, problem) =>
      void tx.run(
        `UPDATE campaigns SET problem = ?, updated_at = ?,
           status = iif(status IN ('scheduled', 'sending'), 'paused', status)
         WHERE id = ? AND status IN ('draft', 'scheduled', 'sending', 'paused')`,
        problem,
        tx.now,
        id,
      ),
  },
};
