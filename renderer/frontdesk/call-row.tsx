import { ChevronRight } from "lucide-react";
import type { AiCall } from "../../domain/api/frontdesk.ts";
import { PlayButton } from "../records/calls/play-button.tsx";
import { agentRecordingOf } from "../records/calls/recording.ts";
import { Wave } from "../records/calls/wave.tsx";
import { classes } from "../ui/classes.ts";
import { formatMinSec } from "../ui/durations.ts";
import { StatusPill } from "../ui/pill.tsx";
import { formatTimeAgo, inDollars, nameOf, OUTCOMES, STATES, scriptName } from "./call-texts.ts";

interface CallRowProps {
  call: AiCall;
  onOpen: () => void;
}

const SUMMARY_TIMEOUT_MS = 5 * 60_000;

export function CallRow({ call, onOpen }: CallRowProps) {
  const { playbook_key: script, summary_outcome: outcome, summary_text: summary } = call;
  const [state, colour] = STATES[call.terminal_status];
  const recording = agentRecordingOf(call.id);
  const isSummarizing =
    call.ended_at && Date.now() - Date.parse(call.ended_at) < SUMMARY_TIMEOUT_MS;
  return (
    <li className="relative flex gap-3 border-line border-b px-4 py-2.5 last:border-b-0 hover:bg-quiet">
      <span className={classes("w-17 shrink-0 text-small leading-5", colour)}>{state}</span>
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-3">
          <span className="flex min-w-0 flex-1 items-center gap-2.5">
            {/* This button covers the whole row, except the elements with `z-1`. */}
            <button
              type="button"
              onClick={onOpen}
              className="truncate text-left font-semibold after:absolute after:inset-0"
            >
              {nameOf(call)}
            </button>
            {script && (
              <span className="shrink-0 rounded-sm bg-fill px-1.5 text-[11.5px] text-second leading-5 max-md:hidden">
                {scriptName(script)}
              </span>
            )}
          </span>
          <span className="w-22 shrink-0 max-sm:hidden">
            {outcome && (
              <StatusPill tone={OUTCOMES[outcome].tone}>{OUTCOMES[outcome].badge}</StatusPill>
            )}
          </span>
          <span className="w-10 shrink-0 text-right">{formatMinSec(call.duration_sec)}</span>
          <span className="w-11 shrink-0 text-right max-md:hidden">
            {call.retail_cents === null ? "—" : inDollars(call.retail_cents)}
          </span>
          <span className="w-14 shrink-0 text-right text-muted text-small">
            {formatTimeAgo(call.started_at)}
          </span>
          <span className="relative z-1 flex w-6 shrink-0">
            {call.has_recording && <PlayButton {...recording} plain size={24} />}
          </span>
          <ChevronRight size={14} className="shrink-0 text-muted" />
        </div>
        {summary ? (
          <p className="line-clamp-2 pr-10 text-second">{summary}</p>
        ) : (
          isSummarizing && <p className="text-muted">Summarizing…</p>
        )}
        <div className="relative z-1 mt-1 empty:hidden">
          <Wave of={recording.of} />
        </div>
      </div>
    </li>
  );
}
