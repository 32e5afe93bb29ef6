import { PhoneOutgoing, Trash2 } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import {
  callerName,
  callIcon,
  callState,
  isMissed,
  isVoicemail,
  otherNumber,
  transcriptNote,
  transcriptOf,
} from "../../records/calls/call-words.ts";
import { CallerAvatar } from "../../records/calls/caller-avatar.tsx";
import { PlayButton } from "../../records/calls/play-button.tsx";
import { usePlayer } from "../../records/calls/player.ts";
import { recordingOf } from "../../records/calls/recording.ts";
import { Wave } from "../../records/calls/wave.tsx";
import { IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { formatMinSec } from "../../ui/durations.ts";
import { formatPhone } from "../../ui/phone.ts";
import { callBack } from "./call-back.ts";

interface CallRowProps {
  call: CallRecord;
  onHeard: (call: CallRecord) => void;
  onDelete: (call: CallRecord) => void;
}

export function CallRow({ call, onHeard, onDelete }: CallRowProps) {
  const { contact_id: contactId, duration_seconds: length, started_at } = call;
  const number = otherNumber(call);
  const name = callerName(call);
  const isKnown = call.contact_name.trim() !== "";
  const isUnread = isVoicemail(call) && !call.voicemail_read_at;
  const { icon: Icon, colour } = callIcon(call);
  const recording = recordingOf(call.id);
  const isLoaded = usePlayer(({ key }) => key === recording.of);
  const nameClass = classes(
    "truncate rounded-sm text-left hover:underline",
    isUnread ? "font-semibold" : "font-medium",
    call.status === "missed" && "text-danger",
  );
  return (
    <article
      aria-label={name}
      className={classes(
        "group flex gap-3 border-line border-b px-3.5 py-2.5 group-last/row:border-b-0",
        isUnread ? "[background:var(--selected)]" : "hover:bg-quiet",
      )}
    >
      <span className="flex h-9 w-8 shrink-0 items-center justify-center">
        {call.recording_url ? (
          <PlayButton
            {...recording}
            size={32}
            noun={isVoicemail(call) ? "voicemail" : "recording"}
            onPlaying={() => onHeard(call)}
          />
        ) : (
          <Icon size={17} className={colour} />
        )}
      </span>
      <CallerAvatar size={36} name={isKnown ? name : null} contactId={contactId} />
      <div className="min-w-0 flex-1">
        <div className="flex items-baseline gap-3">
          <div className="flex min-w-0 flex-1">
            {contactId && isKnown ? (
              <Link to={`/contacts/${contactId}`} title="Open contact" className={nameClass}>
                {name}
              </Link>
            ) : number ? (
              <button
                type="button"
                title="Call back"
                onClick={() => callBack(call)}
                className={nameClass}
              >
                {name}
              </button>
            ) : (
              <span className={nameClass}>{name}</span>
            )}
          </div>
          <time dateTime={started_at} className="shrink-0 text-muted text-small">
            {formatRelativeTime(started_at)}
          </time>
        </div>
        <p className="truncate text-second text-small">
          <span className={classes(isMissed(call) && "text-danger")}>{callState(call)}</span>
          {isKnown && number && ` · ${formatPhone(number)}`}
          {length > 0 && ` · ${formatMinSec(length)}`}
        </p>
        {isLoaded && (
          <div className="mt-1.5">
            <Wave of={recording.of} />
          </div>
        )}
        <Transcript call={call} isOpen={isLoaded} onOpen={() => onHeard(call)} />
      </div>
      <div className="-mr-1 flex shrink-0 opacity-40 transition-opacity focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100">
        {number && (
          <IconButton
            icon={PhoneOutgoing}
            size={28}
            label="Call back"
            onClick={() => callBack(call)}
          />
        )}
        <IconButton icon={Trash2} size={28} label="Delete" onClick={() => onDelete(call)} />
      </div>
    </article>
  );
}

const COLLAPSE_ABOVE = 180;

interface TranscriptProps {
  call: CallRecord;
  isOpen: boolean;
  onOpen: () => void;
}

/** Shows two lines until the user plays the recording or clicks "Show more". */
function Transcript({ call, isOpen, onOpen }: TranscriptProps) {
  const [chosen, setChosen] = useState<boolean | null>(null);
  const text = transcriptOf(call);
  const note = transcriptNote(call);
  if (!text)
    return note && call.recording_url && <p className="mt-1 text-muted text-small">{note}</p>;
  const isWhole = chosen ?? isOpen;
  return (
    <div className="mt-1">
      <p
        className={classes(
          "whitespace-pre-line",
          isOpen ? "text-ink" : "text-second",
          !isWhole && "line-clamp-2",
        )}
      >
        {text}
      </p>
      {text.length > COLLAPSE_ABOVE && (
        <button
          type="button"
          onClick={() => {
            setChosen(!isWhole);
            if (!isWhole) onOpen();
          }}
          className="mt-0.5 rounded-sm font-medium text-small hover:underline"
        >
          {isWhole ? "Show less" : "Show more"}
        </button>
      )}
    </div>
  );
}
