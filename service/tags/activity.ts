/** The activity log of the account or of one record, newest first. */
import { z } from "zod";
import { aboutRecord, IN_ACCOUNT_LOG, LOGGED_KINDS } from "../../domain/activity.ts";
import type { ActivityEntry, ActivityReply } from "../../domain/api/tags.ts";
import type { App } from "../core/area.ts";
import { count, readQuery, text } from "../core/http/read.ts";

const id = text(100).optional();
const activityQuery = z.object({
  contact_id: id,
  company_id: id,
  deal_id: id,
  limit: count(200, 50),
});

export function activityRoutes(app: App): void {
  app.get("/activity", (c) => {
    const query = readQuery(c, activityQuery);
    const kinds = LOGGED_KINDS.filter((kind) => query[`${kind}_id`]);
    const [conditions, ids] =
      kinds.length > 0
        ? [kinds.map(aboutRecord), kinds.flatMap((kind) => Array(2).fill(query[`${kind}_id`]))]
        : [["user_id = ?", IN_ACCOUNT_LOG], [c.var.account.id]];
    const activity = c.var.account.all<ActivityEntry>(
      `SELECT * FROM activity WHERE ${["deleted_at IS NULL", ...conditions].join(" AND ")}
       ORDER BY occurred_at DESC, rowid DESC LIMIT ?`,
      ...ids,
      query.limit,
    );
    return c.json({ activity } satisfies ActivityReply);
  });
}
