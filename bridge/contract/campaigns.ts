/** Campaigns, the Resend account that their mail goes out through, and lead forms. */
import type {
  AudienceFilter,
  AudiencePreview,
  RecipientsAdded,
} from "../../domain/api/campaigns/audience.ts";
import type {
  CampaignBody,
  CampaignChannel,
  CampaignQuery,
  CampaignReply,
  CampaignsReply,
  CampaignTemplatesReply,
  ImageReply,
  ResumeReply,
  SendNowReply,
  StopReply,
} from "../../domain/api/campaigns/campaigns.ts";
import type {
  FormReply,
  FormsReply,
  FormTemplatesReply,
  LeadFormFields,
  SubmissionsReply,
} from "../../domain/api/campaigns/forms.ts";
import type {
  CampaignAnalytics,
  RecipientFilter,
  RecipientPage,
  RetryReply,
} from "../../domain/api/campaigns/recipients.ts";
import type {
  DomainRefreshed,
  ResendConnected,
  ResendSenderReply,
  ResendStatus,
  SendingDomains,
  SendingSettings,
} from "../../domain/api/campaigns/sending.ts";
import { group, later } from "../operation.ts";

type Done = { ok: true };

export const campaigns = group("campaigns", {
  list: later<(query?: CampaignQuery) => CampaignsReply>("GET /campaigns"),
  get: later<(id: string) => CampaignReply>("GET /campaigns/:id"),
  create: later<(campaign: CampaignBody) => CampaignReply>("POST /campaigns"),
  /** Refused unless it is a draft, planned or paused. */
  update: later<(id: string, changes: CampaignBody) => CampaignReply>("PATCH /campaigns/:id"),
  delete: later<(id: string) => Done>("DELETE /campaigns/:id"),
  duplicate: later<(id: string, name?: string) => CampaignReply>(
    "POST /campaigns/:id/duplicate {name}",
  ),
  /** A draft for those who didn't open it; refused where nobody could tell who did. */
  resendToNonOpeners: later<(id: string) => CampaignReply>(
    "POST /campaigns/:id/duplicate {audience}",
    { fill: (id) => [id, "non_openers"] },
  ),
  addRecipients: later<(id: string, contactIds: string[]) => RecipientsAdded>(
    "POST /campaigns/:id/recipients {contact_ids}",
  ),
  testSend: later<(id: string, to: string) => Done>("POST /campaigns/:id/test-send {to}"),
  sendNow: later<(id: string) => SendNowReply>("POST /campaigns/:id/send-now"),
  /** Whole seconds since 1970. */
  schedule: later<(id: string, scheduledAt: number) => Done>(
    "POST /campaigns/:id/schedule {scheduled_at}",
  ),
  pause: later<(id: string) => Done>("POST /campaigns/:id/pause"),
  stop: later<(id: string) => StopReply>("POST /campaigns/:id/stop"),
  resume: later<(id: string) => ResumeReply>("POST /campaigns/:id/resume"),
  recipients: later<
    (
      id: string,
      status?: RecipientFilter | null,
      page?: { limit?: number; offset?: number },
    ) => RecipientPage
  >("GET /campaigns/:id/recipients?status&limit&offset", {
    fill: (id, status, page) => [id, status || undefined, page?.limit, page?.offset],
  }),
  /** Of one whose message failed. */
  retryRecipient: later<(id: string, recipientId: string) => RetryReply>(
    "POST /campaigns/:id/recipients/:recipient/retry",
  ),
  analytics: later<(id: string) => CampaignAnalytics>("GET /campaigns/:id/analytics"),
  previewAudience: later<(filter: AudienceFilter, channel: CampaignChannel) => AudiencePreview>(
    "POST /campaigns/preview-audience {filter, channel}",
  ),
  /** By channel only where no kind is asked for. */
  listTemplates: later<
    (channel?: CampaignChannel | null, kind?: "newsletter" | null) => CampaignTemplatesReply
  >("GET /campaigns/templates?channel&kind", {
    fill: (channel, kind) => [kind ? undefined : channel || undefined, kind || undefined],
  }),
  uploadImage: later<(dataBase64: string, mime: string, originalFilename: string) => ImageReply>(
    "POST /campaigns/upload-image {data_b64, mime, original_filename}",
  ),
});

export const sendingSettings = group("sendingSettings", {
  get: later<() => SendingSettings>("GET /sending-settings"),
  /** Null for no limit. With a domain, it is that one's. */
  update: later<(cap: number | null, domain?: string) => SendingSettings>(
    "PATCH /sending-settings {daily_email_send_cap, domain}",
  ),
});

export const resend = group("resend", {
  status: later<() => ResendStatus>("GET /resend/status"),
  domains: later<() => SendingDomains>("GET /resend/domains"),
  updateSender: later<(fromEmail: string, fromName: string | null) => ResendSenderReply>(
    "PATCH /resend/sender {from_email, from_name}",
  ),
  connect: later<(apiKey: string, fromEmail: string, fromName: string | null) => ResendConnected>(
    "POST /resend/connect {api_key, from_email, from_name}",
  ),
  disconnect: later<() => Done>("POST /resend/disconnect"),
  testSend: later<(to: string, subject?: string, html?: string, text?: string) => Done>(
    "POST /resend/test-send {to, subject, html, text}",
  ),
  refreshDomain: later<() => DomainRefreshed>("POST /resend/refresh-domain"),
  enableTracking: later<() => Done>("POST /resend/enable-tracking"),
});

export const forms = group("forms", {
  list: later<() => FormsReply>("GET /forms"),
  templates: later<() => FormTemplatesReply>("GET /forms/templates"),
  create: later<(from: { template_id: string }) => FormReply>("POST /forms"),
  get: later<(id: string) => FormReply>("GET /forms/:id"),
  update: later<(id: string, changes: Partial<LeadFormFields>) => FormReply>("PATCH /forms/:id"),
  /** Its link stops working; what it brought in stays. */
  delete: later<(id: string) => Done>("DELETE /forms/:id"),
  submissions: later<(id: string) => SubmissionsReply>("GET /forms/:id/submissions"),
});
