/** The AI agent: the receptionist, and the calls that she takes and makes. */
import type {
  AgentAccount,
  AiCall,
  AiCallPreflight,
  AiCallStats,
  AiCallsPage,
  AiCallWithTranscript,
  FollowupRule,
  FollowupRuleBody,
  FrontdeskBrief,
  FrontdeskBriefReply,
  FrontdeskCountry,
  FrontdeskModePatch,
  FrontdeskModeSettings,
  FrontdeskNumberReply,
  IlvyConfig,
  IlvyPlaybook,
  IlvyPlaybookBody,
  NumberCandidate,
  OrganizedConfig,
  ScheduledCall,
  ScheduledCallBody,
  SetupDraft,
  SetupMessage,
  TranscriptTurn,
} from "../../domain/api/frontdesk.ts";
import type { TwilioNumber } from "../../domain/api/phone.ts";
import { group, later } from "../operation.ts";
import type { IpcResult } from "../result.ts";

type Done = { ok: true };

export const ilvy = group("ilvy", {
  getConfig: later<() => IlvyConfig>("GET /ilvy-config", "config"),
  saveConfig: later<(config: IlvyConfig) => IlvyConfig>("PUT /ilvy-config", "config"),
  organizeQuota: later<() => { remaining: number | null }>("GET /ilvy-config/organize-quota"),
  /** Makes a configuration of free text. */
  organize: later<(text: string) => OrganizedConfig>("POST /ilvy-config/organize {raw_text}"),
  listPlaybooks: later<() => IlvyPlaybook[]>("GET /playbooks", "playbooks"),
  getPlaybook: later<(key: string) => IlvyPlaybook>("GET /playbooks/:key", "playbook"),
  upsertPlaybook: later<(playbook: IlvyPlaybookBody) => IlvyPlaybook>("PUT /playbooks", "playbook"),
  createPlaybook: later<(playbook: IlvyPlaybookBody) => IlvyPlaybook>(
    "POST /playbooks",
    "playbook",
  ),
  deletePlaybook: later<(key: string) => Done>("DELETE /playbooks/:key"),
  listScheduled: later<() => ScheduledCall[]>("GET /scheduled-calls", "scheduled"),
  createScheduled: later<(call: ScheduledCallBody) => ScheduledCall>(
    "POST /scheduled-calls",
    "scheduled",
  ),
  cancelScheduled: later<(id: string) => Done>("DELETE /scheduled-calls/:id"),
  listFollowupRules: later<() => FollowupRule[]>("GET /followup-rules", "rules"),
  /** There is one for each outcome and playbook. */
  upsertFollowupRule: later<(rule: FollowupRuleBody) => FollowupRule>(
    "PUT /followup-rules",
    "rule",
  ),
  deleteFollowupRule: later<(outcome: string, playbookKey?: string | null) => Done>(
    "DELETE /followup-rules/:outcome?playbook_key",
  ),
  setupChat: later<(message: SetupMessage) => { draft: SetupDraft }>("POST /ilvy-setup/chat"),
  setupListDrafts: later<() => SetupDraft[]>("GET /ilvy-setup/drafts", "drafts"),
  setupGetDraft: later<(id: string) => { draft: SetupDraft }>("GET /ilvy-setup/drafts/:id"),
  setupCommitDraft: later<(id: string, body?: object) => { playbook: IlvyPlaybook }>(
    "POST /ilvy-setup/drafts/:id/commit",
  ),
  setupAbandonDraft: later<(id: string) => Done>("DELETE /ilvy-setup/drafts/:id"),
});

export const aiCalls = group("aiCalls", {
  /** The newest first; 50 without a limit. */
  list: later<(limit?: number, offset?: number, contactId?: string) => AiCallsPage>(
    "GET /ai-calls?limit&offset&contact_id",
  ),
  /** Those that go on now. */
  active: later<() => { calls: AiCall[] }>("GET /ai-calls/active"),
  stats: later<() => AiCallStats>("GET /ai-calls/stats"),
  get: later<(id: string) => { call: AiCallWithTranscript }>("GET /ai-calls/:id"),
  /** Hangs up. */
  end: later<(callSid: string) => { ok: true; call_sid: string }>("POST /ai-calls/:sid/end"),
  liveTranscript: later<(callSid: string) => { call_sid: string; turns: TranscriptTurn[] }>(
    "GET /voice/live-transcript/:sid",
  ),
  /** Fails with RECORDING_NOT_READY for a while after the call, and with NO_RECORDING where there will be none. */
  recordingBlob:
    later<(id: string) => IpcResult<{ mime: string; bytes: Uint8Array<ArrayBuffer> }>>(),
  preflight: later<() => AiCallPreflight>("GET /ai-calls/preflight"),
});

export const frontdesk = group("frontdesk", {
  /** The user's ElevenLabs account, which a card of the Frontdesk settings connects. */
  account: later<() => AgentAccount>("GET /frontdesk-account"),
  connectAccount: later<(key: string) => AgentAccount>("PUT /frontdesk-account {key}"),
  disconnectAccount: later<() => AgentAccount>("DELETE /frontdesk-account"),
  briefGet: later<() => FrontdeskBriefReply>("GET /frontdesk-brief"),
  briefSave: later<(brief: FrontdeskBrief) => FrontdeskBriefReply>("PUT /frontdesk-brief {brief}"),
  numberGet: later<() => FrontdeskNumberReply>("GET /frontdesk-number"),
  numberFind: later<
    (country: FrontdeskCountry, areaCode?: string) => { candidates: NumberCandidate[] }
  >("GET /frontdesk-number/find?country&area_code"),
  /** Buys it on the user's Twilio account. */
  numberProvision:
    later<(number: { country: FrontdeskCountry; phone_number: string }) => FrontdeskNumberReply>(
      "POST /frontdesk-number",
    ),
  numberRelease: later<() => FrontdeskNumberReply>("DELETE /frontdesk-number"),
  /** The user's numbers that the receptionist could take. */
  numbers: later<() => { numbers: TwilioNumber[] }>("GET /twilio-numbers"),
  /** Whether she answers calls to that number. */
  answer: later<(numberId: string, on: boolean) => unknown>(
    "PATCH /twilio-numbers/:id {ilvy_answers_inbound}",
  ),
});

export const frontdeskSettings = group("frontdeskSettings", {
  get: later<() => FrontdeskModeSettings>("GET /frontdesk-settings"),
  update: later<(changes: FrontdeskModePatch) => FrontdeskModeSettings>(
    "PATCH /frontdesk-settings",
  ),
});
