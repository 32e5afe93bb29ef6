/** Finishes the agent's calls: stores the result, begins the follow-ups, and downloads the recording. */
import type { CallOutcome } from "../../../domain/api/frontdesk.ts";
import { storeFile } from "../../core/files/store.ts";
import { listen } from "../../core/jobs/events.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { isGone } from "../../core/providers/elevenlabs.ts";
import { agentsOf } from "../../core/providers/elevenlabs-agents.ts";
import { Refusal } from "../../core/refusal.ts";
import { softDelete, type Tx, update } from "../../core/store/account.ts";
import { connectedElevenLabs } from "../agent/account.ts";
import { savedBrief } from "../brief/brief.ts";
import { followUp } from "./followups.ts";
import { callBySid, callsWhere, storedCall, turnsOf } from "./rows.ts";
import { notifyOwner } from "./urgent.ts";

const MAX_TRIES = 6;

interface Findings {
  outcome: CallOutcome;
  summary?: string | null;
  next_steps?: string | null;
  isUrgent?: boolean;
  isRecorded?: boolean;
}

/** After incoming calls with these outcomes, the caller waits for the user. Ilvy can't change the calendar herself. */
const WAITING: readonly CallOutcome[] = [
  "message_taken",
  "callback",
  "booked",
  "rescheduled",
  "info_sent",
];

/** Call this only once for each call. */
export function finishCall(
  tx: Tx,
  id: string,
  { isUrgent = false, isRecorded = false, ...findings }: Findings,
): void {
  const isInbound = storedCall(tx, id).direction === "inbound";
  update(tx, "ai_calls", id, {
    ...findings,
    is_recorded: Number(isRecorded),
    is_waiting: isInbound && WAITING.includes(findings.outcome) && !tx.quiet,
    settled_at: tx.now,
  });
  const isHandedOff = isUrgent && savedBrief(tx)?.urgent.action === "handoff";
  const call = storedCall(tx, id);
  followUp(tx, call, isHandedOff);
  if (isHandedOff && !tx.quiet) notifyOwner(tx, call);
  completeLog(tx, call.call_sid);
  if (isRecorded) {
    schedule(tx, { kind: "frontdesk.recording", key: id, dueAt: tx.now, payload: { id } });
  }
}

/** Adds the agent's part to the log of all calls. Called for both entries, because either may be stored first. */
function completeLog(tx: Tx, sid: string): void {
  const call = callBySid(tx, sid);
  if (!call?.settled_at || !call.conversation_id) return;
  const lines = turnsOf(call).map(
    ({ role, text }) => `${role === "agent" ? "Ilvy" : "Caller"}: ${text}`,
  );
  tx.run(
    `UPDATE calls SET recording_file = coalesce(recording_file, ?), transcription_status = 'completed',
       transcription_text = ?, status = iif(status IN ('missed', 'rejected'), 'completed', status),
       answered_by = coalesce(answered_by, 'receptionist'), contact_id = ?, duration_seconds = ?, updated_at = ?
     WHERE call_sid = ? AND deleted_at IS NULL`,
    call.recording_file,
    lines.join("\n"),
    call.contact_id,
    call.duration_seconds,
    tx.now,
    sid,
  );
}

export const onCallCompleted = listen(
  ["call.completed"],
  (tx, { payload }) => completeLog(tx, payload.call_sid as string),
  {
    wants: ({ payload }) => payload.answered_by === "receptionist" && payload.call_sid,
    hearsAgain: true,
  },
);

/** Deletes the agent's part of a call, here and at ElevenLabs. Returns the file that may be deleted then. */
export function deleteAgentCall(tx: Tx, sid: string): string | null {
  const call = callBySid(tx, sid);
  if (!call) return null;
  const nothing = { recording_file: null, transcript: "[]", summary: null, next_steps: null };
  update(tx, "ai_calls", call.id, nothing);
  softDelete(tx, "ai_calls", call.id);
  if (call.conversation_id) deleteConversationLater(tx, call.conversation_id);
  return call.recording_file;
}

/** Also called for conversations that arrive after their call was deleted. */
export function deleteConversationLater(tx: Tx, conversation_id: string): void {
  const payload = { conversation_id };
  schedule(tx, { kind: "frontdesk.forget", key: conversation_id, dueAt: tx.now, payload });
}

export const deleteConversationJob: JobHandler<{ conversation_id: string }> = {
  async run({ service, account, payload: { conversation_id } }) {
    const elevenLabs = connectedElevenLabs(service, account);
    try {
      if (elevenLabs) await agentsOf(elevenLabs).removeConversation(conversation_id);
    } catch (error) {
      if (!isGone(error)) throw error;
    }
  },
};

export const fetchRecordingJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id }, job }) {
    const [call] = callsWhere(account, "a.id = ?", id);
    // The call was deleted meanwhile.
    if (!call) return;
    const { conversation_id } = storedCall(account, id);
    const elevenLabs = connectedElevenLabs(service, account);
    if (!elevenLabs || !conversation_id) return;
    try {
      const sound = await agentsOf(elevenLabs).sound(conversation_id);
      await storeFile(account, sound, (tx, recording_file) => {
        update(tx, "ai_calls", id, { recording_file });
        completeLog(tx, storedCall(tx, id).call_sid);
      });
    } catch (error) {
      if (!(error instanceof Refusal) || job.tries < MAX_TRIES) throw error;
      return (tx) => update(tx, "ai_calls", id, { is_recorded: 0 });
    }
  },
};
