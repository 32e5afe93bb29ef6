/** Recording and transcript of a call in a record's history. */
import { useEffect, useState } from "react";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { Modal } from "../../ui/modal.tsx";
import { callerName, callIcon, callState, transcriptNote, transcriptOf } from "./call-words.ts";
import { PlayButton } from "./play-button.tsx";
import { agentRecordingOf, recordingOf } from "./recording.ts";

export function CallTranscript({ call }: { call: CallRecord }) {
  const [isOpen, setOpen] = useState(false);
  const text = transcriptOf(call);
  const note = call.recording_url && !text ? transcriptNote(call) : null;
  if (!call.recording_url && !text) return null;
  return (
    <span className="ml-2 inline-flex items-center gap-2 align-middle">
      {call.recording_url && <PlayButton {...recordingOf(call.id)} size={24} />}
      {text && (
        <button
          type="button"
          onClick={() => setOpen(true)}
          className="rounded-sm font-medium text-second text-small hover:text-ink hover:underline"
        >
          Transcript
        </button>
      )}
      {note && <span className="text-muted text-small">{note}</span>}
      {isOpen && <TranscriptDialog call={call} onClose={() => setOpen(false)} />}
    </span>
  );
}

interface TranscriptDialogProps {
  call: CallRecord;
  onClose: () => void;
}

/** Opening a voicemail's transcript marks the voicemail as heard, like playing it. */
export function TranscriptDialog({ call, onClose }: TranscriptDialogProps) {
  const { id, voicemail_read_at } = call;
  useEffect(() => {
    if (!voicemail_read_at) apiClient.voicemail.markRead(id).catch(() => {});
  }, [id]);
  return (
    <Modal
      open
      size="wide"
      dismissOnClickOutside
      icon={callIcon(call).icon}
      title={callerName(call)}
      subtitle={`${callState(call)} · ${formatRelativeTime(call.started_at)}`}
      onClose={onClose}
    >
      <p className="whitespace-pre-line">{transcriptOf(call)}</p>
    </Modal>
  );
}

/** The play button for a log entry about a call of the AI receptionist. */
export const agentRecording = ({ ai_call_id: id }: Readonly<Record<string, unknown>>) =>
  typeof id === "string" && id ? (
    <span className="ml-2 inline-block align-middle">
      <PlayButton {...agentRecordingOf(id)} size={24} />
    </span>
  ) : undefined;
