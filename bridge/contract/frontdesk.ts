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
  FrontdeskSpending,
  IlvyConfig,
  IlvyPlaybook,
  IlvyPlaybookBody,
  NumberCandidate,
  OrganizedConfig,
  ScheduledCall,
  ScheduledCallBody,
  SetupDraft,
  SetupMessage,
  SpendingCaps,
  TranscriptTurn,
} from "../../domain/api/frontdesk.ts";
import type { NumberReply, TwilioNumber } from "../../domain/api/phone.ts";
import type { Change } from "../../domain/changes.ts";
import { group, passed, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

type Done = { ok: true };

export const ilvy = group("ilvy", {
  getConfig: passed<() => IlvyConfig>("GET /ilvy-config", "config"),
  saveConfig: passed<(config: IlvyConfig) => IlvyConfig>("PUT /ilvy-config", "config"),
  organizeQuota: passed<() => { remaining: number | null }>("GET /ilvy-config/organize-quota"),
  /** Makes a configuration of free text. */
  organize: passed<(text: string) => OrganizedConfig>("POST /ilvy-config/organize {raw_text}"),
  listPlaybooks: passed<() => IlvyPlaybook[]>("GET /playbooks", "playbooks"),
  getPlaybook: passed<(key: string) => IlvyPlaybook>("GET /playbooks/:key", "playbook"),
  upsertPlaybook: passed<(playbook: Change<IlvyPlaybookBody>) => IlvyPlaybook>(
    "PUT /playbooks",
    "playbook",
  ),
  createPlaybook: passed<(playbook: IlvyPlaybookBody) => IlvyPlaybook>(
    "POST /playbooks",
    "playbook",
  ),
  deletePlaybook: passed<(key: string) => Done>("DELETE /playbooks/:key"),
  listScheduled: passed<() => ScheduledCall[]>("GET /scheduled-calls", "scheduled"),
  createScheduled: passed<(call: ScheduledCallBody) => ScheduledCall>(
    "POST /scheduled-calls",
    "scheduled",
  ),
  cancelScheduled: passed<(id: string) => Done>("DELETE /scheduled-calls/:id"),
  listFollowupRules: passed<() => FollowupRule[]>("GET /followup-rules", "rules"),
  /** There is one for each outcome and playbook. */
  upsertFollowupRule: passed<(rule: Change<FollowupRuleBody>) => FollowupRule>(
    "PUT /followup-rules",
    "rule",
  ),
  deleteFollowupRule: passed<(outcome: string, playbookKey?: string | null) => Done>(
    "DELETE /followup-rules/:outcome?playbook_key",
  ),
  setupChat: passed<(message: SetupMessage) => { draft: SetupDraft }>("POST /ilvy-setup/chat"),
  setupListDrafts: passed<() => SetupDraft[]>("GET /ilvy-setup/drafts", "drafts"),
  setupGetDraft: passed<(id: string) => { draft: SetupDraft }>("GET /ilvy-setup/drafts/:id"),
  setupCommitDraft: passed<(id: string, body?: object) => { playbook: IlvyPlaybook }>(
    "POST /ilvy-setup/drafts/:id/commit",
  ),
  setupAbandonDraft: passed<(id: string) => Done>("DELETE /ilvy-setup/drafts/:id"),
});

export const aiCalls = group("aiCalls", {
  /** The newest first; 50 without a limit. */
  list: passed<(limit?: number, offset?: number, contactId?: string) => AiCallsPage>(
    "GET /ai-calls?limit&offset&contact_id",
  ),
  /** Those that go on now. */
  active: passed<() => { calls: AiCall[] }>("GET /ai-calls/active"),
  stats: passed<() => AiCallStats>("GET /ai-calls/stats"),
  get: passed<(id: string) => { call: AiCallWithTranscript }>("GET /ai-calls/:id"),
  /** Hangs up. */
  end: passed<(callSid: string) => { ok: true; call_sid: string }>("POST /ai-calls/:sid/end"),
  liveTranscript: passed<(callSid: string) => { call_sid: string; turns: TranscriptTurn[] }>(
    "GET /voice/live-transcript/:sid",
  ),
  /** Fails with RECORDING_NOT_READY for a while after the call, and with NO_RECORDING where there will be none. */
  recordingBlob:
    request<(id: string) => IpcResult<{ mime: string; bytes: Uint8Array<ArrayBuffer> }>>(),
  preflight: passed<() => AiCallPreflight>("GET /ai-calls/preflight"),
});

export const frontdesk = group("frontdesk", {
  /** The user's ElevenLabs account, which a card of the Frontdesk settings connects. */
  account: passed<() => AgentAccount>("GET /frontdesk-account"),
  connectAccount: passed<(key: string) => AgentAccount>("PUT /frontdesk-account {key}"),
  disconnectAccount: passed<() => AgentAccount>("DELETE /frontdesk-account"),
  briefGet: passed<() => FrontdeskBriefReply>("GET /frontdesk-brief"),
  briefSave:
    passed<(change: Change<{ brief: FrontdeskBrief }>) => FrontdeskBriefReply>(
      "PUT /frontdesk-brief",
    ),
  numberGet: passed<() => FrontdeskNumberReply>("GET /frontdesk-number"),
  numberFind: passed<
    (country: FrontdeskCountry, areaCode?: string) => { candidates: NumberCandidate[] }
  >("GET /frontdesk-number/find?country&area_code"),
  /** Buys it on the user's Twilio account. */
  numberProvision:
    passed<(number: { country: FrontdeskCountry; phone_number: string }) => FrontdeskNumberReply>(
      "POST /frontdesk-number",
    ),
  numberRelease: passed<() => FrontdeskNumberReply>("DELETE /frontdesk-number"),
  /** What her calls may cost, and have cost. */
  spending: passed<() => FrontdeskSpending>("GET /frontdesk-spending"),
  saveSpending:
    passed<(caps: Change<SpendingCaps>) => FrontdeskSpending>("PUT /frontdesk-spending"),
  /** The user's numbers that the receptionist could take. */
  numbers: passed<() => { numbers: TwilioNumber[] }>("GET /twilio-numbers"),
  /** Whether she answers calls to that number. */
  answer: passed<(numberId: string, on: boolean) => NumberReply>(
    "PATCH /twilio-numbers/:id {ilvy_answers_inbound}",
  ),
});

export const frontdeskSettings = group("frontdeskSettings", {
  get: passed<() => FrontdeskModeSettings>("GET /frontdesk-settings"),
  update: passed<(changes: Change<FrontdeskModePatch>) => FrontdeskModeSettings>(
    "PATCH /frontdesk-settings",
  ),
});
