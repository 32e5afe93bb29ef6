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
  FormDraft,
  FormPreview,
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
import type { Change } from "../../domain/changes.ts";
import { group, passed } from "../operation.ts";

type Done = { ok: true };

export const campaigns = group("campaigns", {
  list: passed<(query?: CampaignQuery) => CampaignsReply>("GET /campaigns"),
  get: passed<(id: string) => CampaignReply>("GET /campaigns/:id"),
  create: passed<(campaign: CampaignBody) => CampaignReply>("POST /campaigns"),
  /** Refused unless it is a draft, planned or paused. */
  update:
    passed<(id: string, changes: Change<CampaignBody>) => CampaignReply>("PATCH /campaigns/:id"),
  delete: passed<(id: string) => Done>("DELETE /campaigns/:id"),
  duplicate: passed<(id: string, name?: string) => CampaignReply>(
    "POST /campaigns/:id/duplicate {name}",
  ),
  /** A draft for those who didn't open it; refused where nobody could tell who did. */
  resendToNonOpeners: passed<(id: string) => CampaignReply>(
    "POST /campaigns/:id/duplicate {audience}",
    { fill: (id) => [id, "non_openers"] },
  ),
  addRecipients: passed<(id: string, contactIds: string[]) => RecipientsAdded>(
    "POST /campaigns/:id/recipients {contact_ids}",
  ),
  testSend: passed<(id: string, to: string) => Done>("POST /campaigns/:id/test-send {to}"),
  /** `updatedAt` is that of the campaign which the user sees. Where there is a newer one, nothing goes out. */
  sendNow: passed<(id: string, updatedAt: string) => SendNowReply>(
    "POST /campaigns/:id/send-now {updated_at}",
  ),
  /** Whole seconds since 1970. */
  schedule: passed<(id: string, scheduledAt: number, updatedAt: string) => Done>(
    "POST /campaigns/:id/schedule {scheduled_at, updated_at}",
  ),
  pause: passed<(id: string) => Done>("POST /campaigns/:id/pause"),
  stop: passed<(id: string) => StopReply>("POST /campaigns/:id/stop"),
  resume: passed<(id: string) => ResumeReply>("POST /campaigns/:id/resume"),
  recipients: passed<
    (
      id: string,
      status?: RecipientFilter | null,
      page?: { limit?: number; offset?: number },
    ) => RecipientPage
  >("GET /campaigns/:id/recipients?status&limit&offset", {
    fill: (id, status, page) => [id, status || undefined, page?.limit, page?.offset],
  }),
  /** Of one whose message failed. */
  retryRecipient: passed<(id: string, recipientId: string) => RetryReply>(
    "POST /campaigns/:id/recipients/:recipient/retry",
  ),
  analytics: passed<(id: string) => CampaignAnalytics>("GET /campaigns/:id/analytics"),
  previewAudience: passed<(filter: AudienceFilter, channel: CampaignChannel) => AudiencePreview>(
    "POST /campaigns/preview-audience {filter, channel}",
  ),
  /** By channel only where no kind is asked for. */
  listTemplates: passed<
    (channel?: CampaignChannel | null, kind?: "newsletter" | null) => CampaignTemplatesReply
  >("GET /campaigns/templates?channel&kind", {
    fill: (channel, kind) => [kind ? undefined : channel || undefined, kind || undefined],
  }),
  uploadImage: passed<(dataBase64: string, mime: string, originalFilename: string) => ImageReply>(
    "POST /campaigns/upload-image {data_b64, mime, original_filename}",
  ),
});

export const sendingSettings = group("sendingSettings", {
  get: passed<() => SendingSettings>("GET /sending-settings"),
  /** Null for no limit. With a domain, it is that one's. `before` is the limit that the user began from. */
  update: passed<
    (
      cap: number | null,
      domain?: string,
      before?: { daily_email_send_cap?: number | null },
    ) => SendingSettings
  >("PATCH /sending-settings {daily_email_send_cap, domain, before}"),
});

export const resend = group("resend", {
  status: passed<() => ResendStatus>("GET /resend/status"),
  domains: passed<() => SendingDomains>("GET /resend/domains"),
  updateSender:
    passed<(sender: Change<{ from_email: string; from_name: string | null }>) => ResendSenderReply>(
      "PATCH /resend/sender",
    ),
  connect: passed<(apiKey: string, fromEmail: string, fromName: string | null) => ResendConnected>(
    "POST /resend/connect {api_key, from_email, from_name}",
  ),
  disconnect: passed<() => Done>("POST /resend/disconnect"),
  testSend: passed<(to: string, subject?: string, html?: string, text?: string) => Done>(
    "POST /resend/test-send {to, subject, html, text}",
  ),
  refreshDomain: passed<() => DomainRefreshed>("POST /resend/refresh-domain"),
  enableTracking: passed<() => Done>("POST /resend/enable-tracking"),
});

export const forms = group("forms", {
  list: passed<() => FormsReply>("GET /forms"),
  templates: passed<() => FormTemplatesReply>("GET /forms/templates"),
  create: passed<(from: { template_id: string }) => FormReply>("POST /forms"),
  get: passed<(id: string) => FormReply>("GET /forms/:id"),
  update:
    passed<(id: string, changes: Change<Partial<LeadFormFields>>) => FormReply>("PATCH /forms/:id"),
  /** The page as it would be. */
  preview: passed<(id: string, draft: FormDraft) => FormPreview>("POST /forms/:id/preview"),
  /** Its link stops working; what it brought in stays. */
  delete: passed<(id: string) => Done>("DELETE /forms/:id"),
  submissions: passed<(id: string) => SubmissionsReply>("GET /forms/:id/submissions"),
});
