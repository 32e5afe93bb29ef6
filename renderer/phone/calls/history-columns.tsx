import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import { callState, isMissed, otherNumber, transcriptOf } from "../../records/calls/call-words.ts";
import { PlayButton } from "../../records/calls/play-button.tsx";
import { recordingOf } from "../../records/calls/recording.ts";
import { TextCell } from "../../records/list/cells.tsx";
import { tableColumns } from "../../records/list/record-table.tsx";
import { formatDateText } from "../../ui/dates.ts";
import { formatMinSec } from "../../ui/durations.ts";
import { formatPhone } from "../../ui/phone.ts";
import { callBack } from "./call-back.ts";

const WHEN = "MMM d, yyyy · h:mmaaa";

export const columnsWith = (onRead: (call: CallRecord) => void) =>
  tableColumns<CallRecord>({
    when: {
      label: "When",
      width: 190,
      render: ({ started_at }) => <TextCell>{formatDateText(started_at, WHEN)}</TextCell>,
    },
    number: {
      label: "Number",
      width: 150,
      render: (call) => (
        <TextCell>
          {otherNumber(call) && (
            <button
              type="button"
              title="Call back"
              onClick={() => callBack(call)}
              className="rounded-sm hover:underline"
            >
              {formatPhone(otherNumber(call))}
            </button>
          )}
        </TextCell>
      ),
    },
    status: {
      label: "Status",
      width: 110,
      render: (call) => (
        <span className={isMissed(call) ? "text-danger" : "text-second"}>{callState(call)}</span>
      ),
    },
    length: {
      label: "Length",
      width: 80,
      align: "right",
      render: ({ duration_seconds: seconds }) => (
        <TextCell>{seconds > 0 && formatMinSec(seconds)}</TextCell>
      ),
    },
    recording: {
      label: "Recording",
      width: 170,
      render: (call) =>
        call.recording_url ? (
          <span className="flex items-center gap-2">
            <PlayButton {...recordingOf(call.id)} size={24} />
            {transcriptOf(call) && (
              <button
                type="button"
                onClick={() => onRead(call)}
                className="rounded-sm text-second hover:text-ink hover:underline"
              >
                Transcript
              </button>
            )}
          </span>
        ) : (
          <TextCell muted>{call.status === "voicemail" && "no recording"}</TextCell>
        ),
    },
  });
