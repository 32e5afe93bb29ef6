/** Campaigns, the Resend account that sends their emails, and lead forms. */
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
import { forward, group } from "../operation.ts";

type Done = { ok: true };

export const campaigns = group("campaigns", {
  list: forward<(query?: CampaignQuery) => CampaignsReply>("GET /campaigns"),
  get: forward<(id: string) => CampaignReply>("GET /campaigns/:id"),
  create: forward<(campaign: CampaignBody) => CampaignReply>("POST /campaigns"),
  /** Refused unless the campaign is a draft, scheduled or paused. */
  update:
    forward<(id: string, changes: Change<CampaignBody>) => CampaignReply>("PATCH /campaigns/:id"),
  delete: forward<(id: string) => Done>("DELETE /campaigns/:id"),
  duplicate: forward<(id: string, name?: string) => CampaignReply>(
    "POST /campaigns/:id/duplicate {name}",
  ),
  /** Creates a draft. Refused if opens weren't tracked. */
  resendToNonOpeners: forward<(id: string) => CampaignReply>(
    "POST /campaigns/:id/duplicate {audience}",
    { fill: (id) => [id, "non_openers"] },
  ),
  addRecipients: forward<(id: string, contactIds: string[]) => RecipientsAdded>(
    "POST /campaigns/:id/recipients {contact_ids}",
  ),
  testSend: forward<(id: string, to: string) => Done>("POST /campaigns/:id/test-send {to}"),
  /** `updatedAt` is that of the version on the screen. If there is a newer one, nothing is sent. */
  sendNow: forward<(id: string, updatedAt: string) => SendNowReply>(
    "POST /campaigns/:id/send-now {updated_at}",
  ),
  /** `scheduledAt` is in whole seconds since 1970. */
  schedule: forward<(id: string, scheduledAt: number, updatedAt: string) => Done>(
    "POST /campaigns/:id/schedule {scheduled_at, updated_at}",
  ),
  pause: forward<(id: string) => Done>("POST /campaigns/:id/pause"),
  stop: forward<(id: string) => StopReply>("POST /campaigns/:id/stop"),
  resume: forward<(id: string) => ResumeReply>("POST /campaigns/:id/resume"),
  recipients: forward<
    (
      id: string,
      status?: RecipientFilter | null,
      page?: { limit?: number; offset?: number },
    ) => RecipientPage
  >("GET /campaigns/:id/recipients?status&limit&offset", {
    fill: (id, status, page) => [id, status || undefined, page?.limit, page?.offset],
  }),
  retryRecipient: forward<(id: string, recipientId: string) => RetryReply>(
    "POST /campaigns/:id/recipients/:recipient/retry",
  ),
  analytics: forward<(id: string) => CampaignAnalytics>("GET /campaigns/:id/analytics"),
  previewAudience: forward<(filter: AudienceFilter, channel: CampaignChannel) => AudiencePreview>(
    "POST /campaigns/preview-audience {filter, channel}",
  ),
  /** The channel is ignored if a kind is given. */
  listTemplates: forward<
    (channel?: CampaignChannel | null, kind?: "newsletter" | null) => CampaignTemplatesReply
  >("GET /campaigns/templates?channel&kind", {
    fill: (channel, kind) => [kind ? undefined : channel || undefined, kind || undefined],
  }),
  uploadImage: forward<(dataBase64: string, mime: string, originalFilename: string) => ImageReply>(
    "POST /campaigns/upload-image {data_b64, mime, original_filename}",
  ),
});

export const sendingSettings = group("sendingSettings", {
  get: forward<() => SendingSettings>("GET /sending-settings"),
  /** Null means no limit. Without a domain, the limit is for the account. */
  update: forward<
    (
      cap: number | null,
      domain?: string,
      before?: { daily_email_send_cap?: number | null },
    ) => SendingSettings
  >("PATCH /sending-settings {daily_email_send_cap, domain, before}"),
});

export const resend = group("resend", {
  status: forward<() => ResendStatus>("GET /resend/status"),
  domains: forward<() => SendingDomains>("GET /resend/domains"),
  updateSender:
    forward<
      (sender: Change<{ from_email: string; from_name: string | null }>) => ResendSenderReply
    >("PATCH /resend/sender"),
  connect: forward<(apiKey: string, fromEmail: string, fromName: string | null) => ResendConnected>(
    "POST /resend/connect {api_key, from_email, from_name}",
  ),
  disconnect: forward<() => Done>("POST /resend/disconnect"),
  testSend: forward<(to: string, subject?: string, html?: string, text?: string) => Done>(
    "POST /resend/test-send {to, subject, html, text}",
  ),
  refreshDomain: forward<() => DomainRefreshed>("POST /resend/refresh-domain"),
  enableTracking: forward<() => Done>("POST /resend/enable-tracking"),
});

export const forms = group("forms", {
  list: forward<() => FormsReply>("GET /forms"),
  templates: forward<() => FormTemplatesReply>("GET /forms/templates"),
  create: forward<(from: { template_id: string }) => FormReply>("POST /forms"),
  get: forward<(id: string) => FormReply>("GET /forms/:id"),
  update:
    forward<(id: string, changes: Change<Partial<LeadFormFields>>) => FormReply>(
      "PATCH /forms/:id",
    ),
  preview: forward<(id: string, draft: FormDraft) => FormPreview>("POST /forms/:id/preview"),
  /** Its submissions stay. */
  delete: forward<(id: string) => Done>("DELETE /forms/:id"),
  submissions: forward<(id: string) => SubmissionsReply>("GET /forms/:id/submissions"),
});
