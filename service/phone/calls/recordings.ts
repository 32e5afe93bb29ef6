/**
 * Recordings of calls, and messages that callers leave. They are downloaded once, and transcribed if the user wants
 * that.
 */

import { readFile, storeFile } from "../../core/files/store.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { Refusal } from "../../core/refusal.ts";
import { type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { connectedElevenLabs } from "../../frontdesk/agent/account.ts";
import { twilioIfAny } from "../connection.ts";
import { storeRecording } from "./calls.ts";
import { callSettings } from "./settings.ts";
import { reportLostMessage } from "./waiting.ts";

const INTERVAL_MS = 20_000;
/** Twilio may need some minutes for a long call. */
const MAX_LOOKS = 30;
const MAX_TRIES = 5;

interface RecordingPayload {
  id: string;
  recorded: string[];
  looks?: number;
}

export function scheduleRecording(tx: Tx, payload: RecordingPayload): void {
  const { status } = storedCall(tx, payload.id) ?? {};
  const isWanted =
    status === "voicemail" || (status === "completed" && callSettings(tx).call_recording_enabled);
  if (!isWanted) return;
  schedule(tx, {
    kind: "phone.recording",
    key: payload.id,
    dueAt: payload.looks ? INTERVAL_MS : tx.now,
    payload,
  });
}

export const fetchRecordingJob: JobHandler<RecordingPayload> = {
  async run({ service, account, payload }) {
    const { id, recorded, looks = 0 } = payload;
    const twilio = twilioIfAny(service, account);
    const call = storedCall(account, id);
    if (!twilio) return (tx) => reportLostMessage(tx, id);
    const calls = callsOf(twilio);
    for (const leg of recorded) {
      const found = await calls.recordings(leg);
      const done = found.find(({ status }) => status === "completed");
      if (!done) continue;
      // The call was deleted before its recording was ready.
      if (!call) return calls.removeRecording(done.path);
      const sound = await calls.sound(done);
      await storeFile(account, sound, (tx, file) => {
        const isPending =
          connectedElevenLabs(service, account) !== undefined && wantsTranscript(tx, call.status);
        update(tx, "calls", id, { recording_url: done.path });
        storeRecording(service, tx, id, { file, isPending });
        if (isPending)
          schedule(tx, { kind: "phone.transcript", key: id, dueAt: tx.now, payload: { id } });
      });
      return;
    }
    return (tx) => {
      if (looks < MAX_LOOKS) scheduleRecording(tx, { ...payload, looks: looks + 1 });
      else reportLostMessage(tx, id);
    };
  },
};

/** Deletes the recording of a deleted call at Twilio, as soon as Twilio can be reached. */
export const deleteRecordingJob: JobHandler<{ path: string }> = {
  async run({ service, account, payload: { path } }) {
    const twilio = twilioIfAny(service, account);
    try {
      if (twilio) await callsOf(twilio).removeRecording(path);
    } catch (error) {
      const isGone = error instanceof Refusal && error.code === "TWILIO_REFUSED";
      if (!isGone) throw error;
    }
  },
};

export const transcribeJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id }, job }) {
    const elevenLabs = connectedElevenLabs(service, account);
    const file = storedCall(account, id)?.recording_file;
    if (!file) return;
    try {
      const text = await elevenLabs?.transcribe(await readFile(account, file));
      return (tx) => {
        const transcription_status = text ? "completed" : "unavailable";
        update(tx, "calls", id, { transcription_status, transcription_text: text || null });
      };
    } catch (error) {
      if (!(error instanceof Refusal) || job.tries < MAX_TRIES) throw error;
      return (tx) => update(tx, "calls", id, { transcription_status: "failed" });
    }
  },
};

function wantsTranscript(db: Db, status: string): boolean {
  const settings = callSettings(db);
  return status === "voicemail"
    ? settings.voicemail_transcription_enabled
    : settings.call_transcription_enabled;
}

const storedCall = (db: Db, id: string) =>
  db.get<{ status: string; recording_file: string | null }>(
    "SELECT status, recording_file FROM calls WHERE id = ? AND deleted_at IS NULL",
    id,
  );
