/** The AI receptionist ("Ilvy"), and the calls that she takes and makes. */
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
import { forward, group, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

type Done = { ok: true };

export const ilvy = group("ilvy", {
  getConfig: forward<() => IlvyConfig>("GET /ilvy-config", "config"),
  saveConfig: forward<(config: IlvyConfig) => IlvyConfig>("PUT /ilvy-config", "config"),
  organizeQuota: forward<() => { remaining: number | null }>("GET /ilvy-config/organize-quota"),
  /** Turns free text into a configuration. */
  organize: forward<(text: string) => OrganizedConfig>("POST /ilvy-config/organize {raw_text}"),
  listPlaybooks: forward<() => IlvyPlaybook[]>("GET /playbooks", "playbooks"),
  getPlaybook: forward<(key: string) => IlvyPlaybook>("GET /playbooks/:key", "playbook"),
  upsertPlaybook: forward<(playbook: Change<IlvyPlaybookBody>) => IlvyPlaybook>(
    "PUT /playbooks",
    "playbook",
  ),
  createPlaybook: forward<(playbook: IlvyPlaybookBody) => IlvyPlaybook>(
    "POST /playbooks",
    "playbook",
  ),
  deletePlaybook: forward<(key: string) => Done>("DELETE /playbooks/:key"),
  listScheduled: forward<() => ScheduledCall[]>("GET /scheduled-calls", "scheduled"),
  createScheduled: forward<(call: ScheduledCallBody) => ScheduledCall>(
    "POST /scheduled-calls",
    "scheduled",
  ),
  cancelScheduled: forward<(id: string) => Done>("DELETE /scheduled-calls/:id"),
  listFollowupRules: forward<() => FollowupRule[]>("GET /followup-rules", "rules"),
  /** Each outcome of a playbook has at most one rule. */
  upsertFollowupRule: forward<(rule: Change<FollowupRuleBody>) => FollowupRule>(
    "PUT /followup-rules",
    "rule",
  ),
  deleteFollowupRule: forward<(outcome: string, playbookKey?: string | null) => Done>(
    "DELETE /followup-rules/:outcome?playbook_key",
  ),
  setupChat: forward<(message: SetupMessage) => { draft: SetupDraft }>("POST /ilvy-setup/chat"),
  setupListDrafts: forward<() => SetupDraft[]>("GET /ilvy-setup/drafts", "drafts"),
  setupGetDraft: forward<(id: string) => { draft: SetupDraft }>("GET /ilvy-setup/drafts/:id"),
  setupCommitDraft: forward<(id: string, body?: object) => { playbook: IlvyPlaybook }>(
    "POST /ilvy-setup/drafts/:id/commit",
  ),
  setupAbandonDraft: forward<(id: string) => Done>("DELETE /ilvy-setup/drafts/:id"),
});

export const aiCalls = group("aiCalls", {
  /** Newest first, by default 50. */
  list: forward<(limit?: number, offset?: number, contactId?: string) => AiCallsPage>(
    "GET /ai-calls?limit&offset&contact_id",
  ),
  active: forward<() => { calls: AiCall[] }>("GET /ai-calls/active"),
  stats: forward<() => AiCallStats>("GET /ai-calls/stats"),
  get: forward<(id: string) => { call: AiCallWithTranscript }>("GET /ai-calls/:id"),
  /** Hangs up. */
  end: forward<(callSid: string) => { ok: true; call_sid: string }>("POST /ai-calls/:sid/end"),
  liveTranscript: forward<(callSid: string) => { call_sid: string; turns: TranscriptTurn[] }>(
    "GET /voice/live-transcript/:sid",
  ),
  /** Fails with RECORDING_NOT_READY for a while after the call, and with NO_RECORDING if the call wasn't recorded. */
  recordingBlob:
    request<(id: string) => IpcResult<{ mime: string; bytes: Uint8Array<ArrayBuffer> }>>(),
  preflight: forward<() => AiCallPreflight>("GET /ai-calls/preflight"),
});

export const frontdesk = group("frontdesk", {
  account: forward<() => AgentAccount>("GET /frontdesk-account"),
  connectAccount: forward<(key: string) => AgentAccount>("PUT /frontdesk-account {key}"),
  disconnectAccount: forward<() => AgentAccount>("DELETE /frontdesk-account"),
  briefGet: forward<() => FrontdeskBriefReply>("GET /frontdesk-brief"),
  briefSave:
    forward<(change: Change<{ brief: FrontdeskBrief }>) => FrontdeskBriefReply>(
      "PUT /frontdesk-brief",
    ),
  numberGet: forward<() => FrontdeskNumberReply>("GET /frontdesk-number"),
  numberFind: forward<
    (country: FrontdeskCountry, areaCode?: string) => { candidates: NumberCandidate[] }
  >("GET /frontdesk-number/find?country&area_code"),
  /** Buys it with the user's Twilio account. */
  numberProvision:
    forward<(number: { country: FrontdeskCountry; phone_number: string }) => FrontdeskNumberReply>(
      "POST /frontdesk-number",
    ),
  numberRelease: forward<() => FrontdeskNumberReply>("DELETE /frontdesk-number"),
  spending: forward<() => FrontdeskSpending>("GET /frontdesk-spending"),
  saveSpending:
    forward<(caps: Change<SpendingCaps>) => FrontdeskSpending>("PUT /frontdesk-spending"),
  numbers: forward<() => { numbers: TwilioNumber[] }>("GET /twilio-numbers"),
  /** Whether she answers calls to the number. */
  answer: forward<(numberId: string, on: boolean) => NumberReply>(
    "PATCH /twilio-numbers/:id {ilvy_answers_inbound}",
  ),
});

export const frontdeskSettings = group("frontdeskSettings", {
  get: forward<() => FrontdeskModeSettings>("GET /frontdesk-settings"),
  update: forward<(changes: Change<FrontdeskModePatch>) => FrontdeskModeSettings>(
    "PATCH /frontdesk-settings",
  ),
});
