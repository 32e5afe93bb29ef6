import type { CampaignChannel, CampaignTemplate } from "../../../domain/api/campaigns/campaigns.ts";
import { findTrade, TRADES } from "../../../domain/trades.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { CAMPAIGNS } from "./campaigns.ts";
import { NEWSLETTERS } from "./newsletters.ts";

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
  return [...all.filter(isOwn), ...all.filter((template) => !isOwn(template))];
}
