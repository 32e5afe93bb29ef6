import type { AudienceFilter } from "../../../domain/api/campaigns/audience.ts";
import type { CampaignChannel, CampaignTemplate } from "../../../domain/api/campaigns/campaigns.ts";
import { findTrade, TRADES } from "../../../domain/trades.ts";
import { findStatus } from "../../deals/statuses.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { tagNamed } from "../../tags/tags.ts";
import { CAMPAIGNS } from "./campaigns.ts";
import { NEWSLETTERS } from "./newsletters.ts";
import { tagged } from "./writing.ts";

interface Wanted {
  channel?: CampaignChannel;
  kind?: "campaign" | "newsletter";
}

/** Those for the user's own trade come first. */
export function templatesFor(db: Db, { channel, kind }: Wanted): CampaignTemplate[] {
  const user = db.get<{ industry: string | null }>("SELECT industry FROM users");
  const trade = findTrade(user?.industry ?? "");
  const isOwn = ({ vertical }: CampaignTemplate) => trade && vertical === TRADES[trade].label;
  const all =
    kind === "newsletter"
      ? NEWSLETTERS
      : CAMPAIGNS.filter((template) => !channel || template.channel === channel);
  return [...all.filter(isOwn), ...all.filter((template) => !isOwn(template))].map((template) => ({
    ...template,
    audience_filter: inAccount(db, template.audience_filter),
  }));
}

/** Templates name people by a tag. Many an account tells them apart by a status of that name instead. */
function inAccount(db: Db, filter: AudienceFilter | null): AudienceFilter | null {
  const rule = filter?.all?.[0];
  if (rule?.type !== "tag") return filter;
  const tag = tagNamed(db, rule.value);
  if (tag) return tagged(tag.name);
  const status = findStatus(db, rule.value);
  return status ? { all: [{ type: "status", op: "is", value: [status.id] }] } : filter;
}
