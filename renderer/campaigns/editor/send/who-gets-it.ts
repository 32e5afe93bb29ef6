import type { Campaign } from "../../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../../api/client.ts";
import { countOf } from "../../../ui/counts.ts";
import { isNewsletter } from "../../status.tsx";
import type { CampaignDraft } from "../draft.ts";
import { firstChannel } from "../message/open-message.ts";

/** Says before sending how many people get the campaign now, and whether it also goes to those who match later. */
export async function whoGetsIt(campaign: Campaign, draft: CampaignDraft): Promise<string> {
  const now = campaign.send_started_at
    ? "Everybody who is still waiting for it gets it now"
    : await whoGetsItNow(campaign, draft);
  if (draft.enrolment_mode === "ongoing") {
    return `${now}. Everybody who matches the audience later gets it, too, also after an import.`;
  }
  const reason = isNewsletter(draft) ? "" : ", because it is “One-time”";
  return `${now}. People who match the audience later don't get it${reason}.`;
}

/** The question before sending doesn't wait longer than this for the number. */
const MAX_WAIT_MS = 3_000;

async function whoGetsItNow(campaign: Campaign, draft: CampaignDraft): Promise<string> {
  try {
    const filter = campaign.audience_filter ?? {};
    const channel = firstChannel(campaign, draft);
    const { count } = await Promise.race([
      apiClient.campaigns.previewAudience(filter, channel),
      new Promise<never>((_, giveUp) => setTimeout(giveUp, MAX_WAIT_MS)),
    ]);
    return count === 0
      ? "Nobody gets it now"
      : `${countOf(count, "contact gets", "contacts get")} it now`;
  } catch {
    // Sending reports the error.
    return "Everybody in the audience gets it now";
  }
}
