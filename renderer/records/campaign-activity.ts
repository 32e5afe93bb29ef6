/** Describes what a campaign did with a contact. */
import { countOf } from "../ui/counts.ts";
import { after, type Details } from "./activity-details.ts";

/** Returns null if the action isn't one of campaigns. */
export function describeCampaignEvent(action: string, details: Details): string | null {
  const campaign = after(" — ", details.campaign_name);
  const newsletter = details.newsletter === true;
  const email = newsletter ? "newsletter" : "campaign email";
  switch (action) {
    case "campaign_started":
      return `${newsletter ? "Newsletter" : "Campaign"} sent off to ${countOf(Number(details.recipients) || 0, "person", "people")}${campaign}`;
    case "campaign_sent":
      return `${sentKind(details, newsletter)} sent${stepPart(details)}${campaign}${preview(details)}`;
    case "campaign_opened":
      return `Opened ${email}${campaign}`;
    case "campaign_clicked":
      return `Clicked a link in ${email}${campaign}`;
    case "campaign_bounced":
      return `Campaign email bounced${campaign}${after(" — ", details.reason)}`;
    case "campaign_replied":
      return `Replied to campaign${campaign}`;
    case "campaign_unsubscribed":
      return details.reason === "spam_complaint"
        ? `Marked campaign email as spam${campaign}`
        : `Unsubscribed from campaigns${campaign}`;
    default:
      return null;
  }
}

function sentKind({ channel }: Details, newsletter: boolean): string {
  if (newsletter) return "Newsletter";
  return channel === "sms" ? "Campaign text" : "Campaign email";
}

const stepPart = ({ step_index: step }: Details) =>
  typeof step === "number" && step > 0 ? ` (step ${step + 1})` : "";

function preview(details: Details): string {
  if (!details.preview) return "";
  const text = String(details.preview);
  return ` — "${text.slice(0, 70)}${text.length > 70 ? "…" : ""}"`;
}
