/** Functions that build the blocks of the templates. */
import type { CampaignTemplate, MessageContent } from "../../../domain/api/campaigns/campaigns.ts";
import { REASON_TO_WRITE } from "../../../domain/email-design/defaults.ts";
import type { StoredBlock } from "../../../domain/email-design/design.ts";

export const paragraphs = (...paragraphs: string[]): StoredBlock => ({
  type: "text",
  props: {
    html: paragraphs.join("\n\n"),
    align: "left",
    padding: "16px 24px",
  },
});

export const heading = (html: string): StoredBlock => ({
  type: "header",
  props: { html, level: 1 },
});

export const section = (title: string): StoredBlock => ({
  type: "section_header",
  props: { title, align: "left" },
});

export const button = (text: string): StoredBlock => ({
  type: "button",
  props: { text, url: "https://", align: "left" },
});

export const CARD: StoredBlock = {
  type: "agent_card",
  props: {
    name: "{{user.name}}",
    phone: "{{user.phone}}",
    email: "{{user.email}}",
    brokerage: "{{user.business_name}}",
  },
};

const FOOTER: StoredBlock = {
  type: "footer",
  props: {
    businessName: "{{user.business_name}}",
    tagline: REASON_TO_WRITE,
    unsubText: "Unsubscribe",
  },
};

export const email = (
  subject: string,
  preheader: string,
  ...blocks: StoredBlock[]
): MessageContent => ({ subject, preheader, blocks: [...blocks, FOOTER] });

type OptionalField = "send_mode" | "suggested_steps" | "audience_filter";

export const template = (
  given: Omit<CampaignTemplate, OptionalField> & Partial<Pick<CampaignTemplate, OptionalField>>,
): CampaignTemplate => ({
  suggested_steps: [],
  audience_filter: null,
  send_mode: given.suggested_steps ? "drip" : "now",
  ...given,
});

export const tagged = (value: string) => ({ all: [{ type: "tag" as const, value }] });
