/** Campaigns, their sending settings and lead forms. */
import { group, later } from "../operation.ts";

export const campaigns = group("campaigns", {
  list: later(),
  get: later(),
  create: later(),
  update: later(),
  delete: later(),
  duplicate: later(),
  resendToNonOpeners: later(),
  addRecipients: later(),
  testSend: later(),
  sendNow: later(),
  schedule: later(),
  pause: later(),
  stop: later(),
  resume: later(),
  recipients: later(),
  retryRecipient: later(),
  analytics: later(),
  previewAudience: later(),
  listTemplates: later(),
  uploadImage: later(),
});

export const sendingSettings = group("sendingSettings", {
  get: later(),
  update: later(),
});

export const resend = group("resend", {
  status: later(),
  domains: later(),
  updateSender: later(),
  connect: later(),
  disconnect: later(),
  testSend: later(),
  refreshDomain: later(),
  enableTracking: later(),
});

export const forms = group("forms", {
  list: later(),
  templates: later(),
  create: later(),
  get: later(),
  update: later(),
  delete: later(),
  submissions: later(),
});
