/** The AI agent and the receptionist. */
import type { TwilioNumber } from "../../domain/api/phone.ts";
import { group, later } from "../operation.ts";

export const ilvy = group("ilvy", {
  getConfig: later(),
  saveConfig: later(),
  organizeQuota: later(),
  organize: later(),
  listPlaybooks: later(),
  getPlaybook: later(),
  upsertPlaybook: later(),
  createPlaybook: later(),
  deletePlaybook: later(),
  listScheduled: later(),
  createScheduled: later(),
  cancelScheduled: later(),
  listFollowupRules: later(),
  upsertFollowupRule: later(),
  deleteFollowupRule: later({ fill: (outcome, playbook) => [outcome, playbook ?? null] }),
  setupChat: later(),
  setupListDrafts: later(),
  setupGetDraft: later(),
  setupCommitDraft: later(),
  setupAbandonDraft: later(),
});

export const aiCalls = group("aiCalls", {
  list: later(),
  active: later(),
  stats: later(),
  get: later(),
  end: later(),
  liveTranscript: later(),
  recordingBlob: later(),
  preflight: later(),
});

export const frontdesk = group("frontdesk", {
  briefGet: later(),
  briefSave: later(),
  numberGet: later(),
  numberFind: later(),
  numberProvision: later(),
  numberRelease: later(),
  /** The user's numbers that the receptionist could take. */
  numbers: later<() => { numbers: TwilioNumber[] }>(),
  answer: later(),
});

export const frontdeskSettings = group("frontdeskSettings", {
  get: later(),
  update: later(),
});
