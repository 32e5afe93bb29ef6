import type { AudienceFilter } from "../../../../domain/api/campaigns/audience.ts";
import type {
  CampaignBody,
  CampaignChannel,
  CampaignTemplate,
  MessageContent,
} from "../../../../domain/api/campaigns/campaigns.ts";
import {
  MISSING_ADDRESS,
  REASON_TO_WRITE,
  SAMPLE,
} from "../../../../domain/email-design/defaults.ts";
import type { StoredBlock } from "../../../../domain/email-design/design.ts";

export interface NewCampaign {
  name: string;
  isNewsletter: boolean;
  template: CampaignTemplate | null;
  channel: CampaignChannel;
  audience_filter: AudienceFilter;
}

const DAY_SECONDS = 86_400;

export function newCampaign(choices: NewCampaign): CampaignBody {
  const { isNewsletter, template, channel, audience_filter } = choices;
  const name = choices.name.trim();
  const common = { name, audience_filter };
  if (isNewsletter) {
    const design = template?.content ?? blankNewsletter(name);
    const content = { ...design, kind: "newsletter" as const };
    return { ...common, channel: "email", send_mode: "now", content };
  }
  const content = template?.content ?? blankEmail(name);
  if (!template || !isSeries(template)) return { ...common, channel, send_mode: "now", content };
  const later = template.suggested_steps.map(({ delay_days, channel, content }) => ({
    channel,
    delay_seconds: Math.max(0, Math.round(Number(delay_days)) || 0) * DAY_SECONDS,
    content_json: content,
    exit_on: { reply: true },
  }));
  const first = { channel: template.channel, delay_seconds: 0, content_json: content, exit_on: {} };
  return { ...common, channel, send_mode: "drip", content, steps: [first, ...later] };
}

export const isSeries = ({ send_mode, suggested_steps }: CampaignTemplate): boolean =>
  send_mode === "drip" || suggested_steps.length > 0;

const text = (html: string): StoredBlock => ({
  type: "text",
  props: { html, align: "left", color: "#1C1917", padding: "16px 24px" },
});

const blankEmail = (subject: string): MessageContent => ({
  subject,
  preheader: "",
  blocks: [text(SAMPLE.email)],
});

const blankNewsletter = (name: string): MessageContent => ({
  subject: name || "Newsletter",
  preheader: "",
  blocks: [
    text(`Hi {{contact.first_name}},\n\n${SAMPLE.newsletter}`),
    {
      type: "agent_card",
      props: {
        photoUrl: "",
        name: "{{user.name}}",
        title: "",
        phone: "{{user.phone}}",
        email: "{{user.email}}",
        website: "",
        brokerage: "{{user.business_name}}",
        note: "",
      },
    },
    {
      type: "footer",
      props: {
        businessName: "{{user.business_name}}",
        businessAddress: MISSING_ADDRESS,
        tagline: REASON_TO_WRITE,
        unsubText: "Unsubscribe",
      },
    },
  ],
  styles: { brandColor: "#B91C1C", bgColor: "#F5F5F4", containerWidth: 600 },
});
