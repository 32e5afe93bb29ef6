import type { CampaignChannel, CampaignTemplate } from "../../../domain/api/campaigns/campaigns.ts";
import { CAMPAIGNS } from "./campaigns.ts";
import { NEWSLETTERS } from "./newsletters.ts";

interface Wanted {
  channel?: CampaignChannel;
  kind?: "campaign" | "newsletter";
}

export const templatesFor = ({ channel, kind }: Wanted): CampaignTemplate[] =>
  kind === "newsletter"
    ? NEWSLETTERS
    : CAMPAIGNS.filter((template) => !channel || template.channel === channel);
