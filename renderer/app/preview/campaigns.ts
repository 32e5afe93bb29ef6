import type {
  Campaign,
  CampaignQuery,
  CampaignTemplate,
  CampaignTotals,
} from "../../../domain/api/campaigns/campaigns.ts";
import type { FormTemplate, LeadFormRow } from "../../../domain/api/campaigns/forms.ts";
import { contacts, daysFromNow, statuses } from "./records.ts";

const NO_TOTALS: CampaignTotals = {
  recipients: 0,
  sent: 0,
  delivered: 0,
  opened: 0,
  opened_unique: 0,
  clicked: 0,
  clicked_unique: 0,
};

const campaign = (name: string, fields: Partial<Campaign>): Campaign => ({
  id: name,
  name,
  channel: "email",
  status: "draft",
  send_mode: "now",
  enrolment_mode: "once",
  content: {},
  steps: [],
  ab_test_config: null,
  audience_filter: { all: [{ type: "all_contacts" }] },
  sending_window: null,
  scheduled_at: null,
  send_started_at: null,
  updated_at: daysFromNow(-1),
  totals: NO_TOTALS,
  problem: null,
  goes_on_at: null,
  ...fields,
});

const workshopNews = {
  subject: "The best seat in the house",
  blocks: [
    { type: "header" as const, props: { html: "The best seat in the house", level: 1 } },
    {
      type: "text" as const,
      props: { html: "<p>White oak, three deep drawers, and room for two readers and a dog.</p>" },
    },
  ],
};

const campaigns = [
  campaign("Quote follow-up", {
    send_mode: "drip",
    enrolment_mode: "ongoing",
    audience_filter: { all: [{ type: "status", op: "is", value: [statuses[0]?.id ?? ""] }] },
    sending_window: { days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 },
    steps: [
      { id: "s1", delay_seconds: 0, content_json: { subject: "Your quote, and what comes next" } },
      {
        id: "s2",
        channel: "sms",
        delay_seconds: 3 * 86_400,
        content_json: { body: "Hi {{contact.first_name}}, do the drawings make sense?" },
        exit_on: { reply: true },
      },
    ],
  }),
  campaign("Workshop letter", { content: workshopNews }),
  campaign("Free spot this week", {
    channel: "sms",
    status: "sent",
    content: { body: "Hi {{contact.first_name}}, we have a free spot on Thursday." },
    send_started_at: daysFromNow(-9),
    updated_at: daysFromNow(-9),
    totals: { ...NO_TOTALS, recipients: 41, sent: 1, delivered: 40 },
  }),
  campaign("Workshop news — April", {
    status: "sent",
    content: { ...workshopNews, kind: "newsletter" },
    send_started_at: daysFromNow(-30),
    updated_at: daysFromNow(-30),
    totals: { ...NO_TOTALS, recipients: 58, delivered: 58, opened_unique: 31, clicked_unique: 9 },
  }),
];

export function listCampaigns({ kind, channel, status, q = "" }: CampaignQuery = {}) {
  const found = campaigns.filter(
    ({ name, content, ...campaign }) =>
      (!kind || (content.kind ?? "campaign") === kind) &&
      (!channel || campaign.channel === channel) &&
      name.toLowerCase().includes(q.toLowerCase()),
  );
  const byStatus = Object.entries(Object.groupBy(found, (campaign) => campaign.status));
  return {
    campaigns: found.filter((campaign) => !status || campaign.status === status),
    status_counts: Object.fromEntries(byStatus.map(([status, { length }]) => [status, length])),
    has_more: false,
    next_offset: null,
  };
}

export function getCampaign(id: string) {
  const found = campaigns.find((campaign) => campaign.id === id);
  if (!found) throw new Error("This campaign is no longer there.");
  return { campaign: found };
}

export const previewAudience = () => ({ count: contacts.length, sample: contacts.slice(0, 3) });

export function analytics(id: string) {
  const { totals } = getCampaign(id).campaign;
  return {
    analytics: { ...totals, bounced: 0, unsubscribed: 0, replied: 0, failed: 0 },
    variants: [],
  };
}

const template = (
  name: string,
  channel: "email" | "sms",
  vertical: string,
  description: string,
): CampaignTemplate => ({
  id: name,
  name,
  channel,
  vertical,
  description,
  send_mode: "now",
  suggested_steps: [],
  audience_filter: null,
  content: {},
});

export const templates = [
  template("Ask for a review", "email", "Any business", "Asks happy customers for two sentences."),
  template("Free spot this week", "sms", "Any business", "Fills a gap in the calendar by text."),
];

export const formTemplates: FormTemplate[] = [
  { id: "contact-me", name: "Contact me", description: "Name, email, phone and a message." },
  { id: "quote", name: "Request a quote", description: "What is to be done, where and when." },
];

export const forms: LeadFormRow[] = [
  {
    id: "project",
    name: "Plan a project",
    title: "Tell us about your project",
    intro: "A few lines are enough. You get an answer within two working days.",
    fields: [
      { key: "name", label: "Your name", type: "text", required: true },
      { key: "email", label: "Email", type: "email", required: true },
      { key: "about", label: "What would you like made?", type: "textarea" },
    ],
    submit_label: "Send to the workshop",
    success_message: "Thank you! We'll be in touch soon.",
    tags: ["Quote requested"],
    create_task: true,
    style: {},
    redirect_url: "",
    status_id: "",
    status_existing: false,
    url: "https://crm.northfield.example.com/f/k7Qm2vXe",
    reach: "everybody",
    updated_at: daysFromNow(-3),
    submissions: 12,
  },
];
