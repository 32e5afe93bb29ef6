/** Lists the recipients of a campaign with what happened to their messages, page by page. */
import type {
  CampaignRecipient,
  RecipientFilter,
  RecipientPage,
} from "../../../domain/api/campaigns/recipients.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { campaignById } from "../campaigns.ts";

export const RECIPIENT_FILTERS = [
  "sent",
  "opened",
  "clicked",
  "bounced",
  "unsubscribed",
  "failed",
  "replied",
] as const satisfies RecipientFilter[];

interface Page {
  status?: RecipientFilter;
  limit: number;
  offset: number;
}

export function listRecipients(db: Db, id: string, { status, limit, offset }: Page): RecipientPage {
  const campaign = campaignById(db, id).id;
  const matching = `FROM campaign_recipients r WHERE r.campaign_id = ? AND r.deleted_at IS NULL
    AND r.status <> 'cancelled' ${status ? `AND r.${status}_at IS NOT NULL` : ""}`;
  const { total } = db.get(`SELECT count(*) AS total ${matching}`, campaign) as { total: number };
  const recipients = db.all<CampaignRecipient>(
    `SELECT r.id, c.id AS contact_id, c.first_name, c.last_name, c.email, c.phone, r.status, r.variant_id, r.step_index,
       r.sent_at, r.delivered_at, r.opened_at, r.clicked_at, r.bounced_at, r.unsubscribed_at, r.failed_at, r.replied_at,
       r.open_count, r.click_count, r.failure_reason, r.problem_code
     FROM (SELECT r.* ${matching} ORDER BY r.rowid LIMIT ? OFFSET ?) r
     LEFT JOIN contacts c ON c.id = r.contact_id AND c.deleted_at IS NULL`,
    campaign,
    BigInt(limit),
    BigInt(offset),
  );
  const next = offset + recipients.length;
  const has_more = next < total && recipients.length > 0;
  return { recipients, total, has_more, next_offset: has_more ? next : null };
}
