import type { AudienceFilter } from "../../../domain/api/campaigns/audience.ts";
import type { CampaignChannel, CampaignTemplate } from "../../../domain/api/campaigns/campaigns.ts";
import { findTrade, TRADES } from "../../../domain/trades.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { findStatus } from "../../deals/statuses.ts";
import { tagNamed } from "../../tags/tags.ts";
import { tagged } from "./blocks.ts";
import { CAMPAIGNS } from "./campaigns.ts";
import { NEWSLETTERS } from "./newsletters.ts";

interface TemplateQuery {
  channel?: CampaignChannel;
  kind?: "campaign" | "newsletter";
}

/** Returns the templates. Those for the user's own trade come first. */
export function templatesFor(db: Db, { channel, kind }: TemplateQuery): CampaignTemplate[] {
  const user = db.get<{ industry: string | null }>("SELECT industry FROM users");
  const trade = findTrade(user?.industry ?? "");
  const isForOwnTrade = ({ vertical }: CampaignTemplate) =>
    trade && vertical === TRADES[trade].label;
  const all =
    kind === "newsletter"
      ? NEWSLETTERS
      : CAMPAIGNS.filter((template) => !channel || template.channel === channel);
  return [...all.filter(isForOwnTrade), ...all.filter((template) => !isForOwnTrade(template))].map(
    (template) => ({
      ...template,
      audience_filter: withOwnAudience(db, template.audience_filter),
    }),
  );
}

/**
 * Adapts a template's audience to the account. Templates use a tag, but many accounts have a status of that name
 * instead.
 */
function withOwnAudience(db: Db, filter: AudienceFilter | null): AudienceFilter | null {
  const rule = filter?.all?.[0];
  if (rule?.type !== "tag") return filter;
  const tag = tagNamed(db, rule.value);
  if (tag) return tagged(tag.name);
  const status = findStatus(db, rule.value);
  return status ? { all: [{ type: "status", op: "is", value: [status.id] }] } : filter;
}
