import { PhoneOff } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { AiCall } from "../../domain/api/frontdesk.ts";
import { apiClient } from "../api/client.ts";
import { CallerAvatar } from "../records/calls/caller-avatar.tsx";
import { SecondaryButton } from "../ui/button.tsx";
import { confirm } from "../ui/confirm.ts";
import { parseTimestamp } from "../ui/dates.ts";
import { formatMinSec } from "../ui/durations.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useLoad } from "../ui/use-load.ts";
import { usePoll } from "../ui/use-poll.ts";
import { useSecondsSince } from "../ui/use-seconds.ts";
import { nameOf } from "./call-texts.ts";
import { Transcript } from "./transcript.tsx";

const POLL_MS = 2_000;

interface LiveCallProps {
  call: AiCall;
  onEnded: () => void;
}

export function LiveCall({ call, onEnded }: LiveCallProps) {
  const { call_sid: sid, contact_id, contact_name, started_at } = call;
  const transcript = useLoad(
    async () => (await apiClient.aiCalls.liveTranscript(sid)).turns,
    [sid],
  );
  usePoll(transcript.reload, POLL_MS);
  const turns = transcript.state === "loaded" ? transcript.value : [];
  const seconds = useSecondsSince(parseTimestamp(started_at));
  const [isEnding, setEnding] = useState(false);
  const name = nameOf(call);

  const log = useRef<HTMLDivElement>(null);
  useEffect(() => {
    log.current?.scrollTo(0, log.current.scrollHeight);
  }, [turns.length]);

  async function end() {
    const title = `End the call to ${name} right now?`;
    if (!(await confirm({ title, confirmLabel: "End" }))) return;
    setEnding(true);
    try {
      await apiClient.aiCalls.end(sid);
      toast("Call ended.");
      onEnded();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Couldn't end the call."));
      setEnding(false);
    }
  }
  return (
    <article aria-label={name} className="rounded-lg border border-edge bg-sheet px-4">
      <header className="flex h-14 items-center gap-3 border-line border-b">
        <CallerAvatar size={36} name={contact_name} contactId={contact_id} />
        <h3 className="min-w-0 truncate text-lead">{name}</h3>
        <span role="timer" className="flex items-center gap-1.5 text-second">
          <span className="size-1.5 animate-breathe rounded-full bg-danger" />
          {formatMinSec(seconds)}
        </span>
        <SecondaryButton
          danger
          icon={PhoneOff}
          disabled={isEnding}
          onClick={end}
          className="ml-auto"
        >
          {isEnding ? "Ending…" : "End call"}
        </SecondaryButton>
      </header>
      <div ref={log} role="log" aria-label="Transcript" className="max-h-80 overflow-y-auto py-3">
        {turns.length > 0 ? (
          <Transcript turns={turns} />
        ) : (
          <p className="text-muted">
            {transcript.state === "loaded"
              ? "The words show here as they are spoken."
              : "Connecting…"}
          </p>
        )}
      </div>
    </article>
  );
}
