import { ConciergeBell } from "lucide-react";
import type { AiCallWithTranscript } from "../../domain/api/frontdesk.ts";
import { formatDateText } from "../ui/dates.ts";
import { formatMinSec } from "../ui/durations.ts";
import { Modal } from "../ui/modal.tsx";
import { StatusPill } from "../ui/pill.tsx";
import { inDollars, nameOf, OUTCOMES } from "./call-texts.ts";
import { Transcript } from "./transcript.tsx";

interface CallDialogProps {
  call: AiCallWithTranscript;
  onClose: () => void;
}

export function CallDialog({ call, onClose }: CallDialogProps) {
  const { summary_text: summary, summary_next_steps: next, summary_outcome: outcome } = call;
  const details = [
    formatDateText(call.started_at, "MMM d, yyyy, h:mm a"),
    formatMinSec(call.duration_sec),
    call.retail_cents !== null && inDollars(call.retail_cents),
  ];
  return (
    <Modal
      open
      size="wide"
      dismissOnClickOutside
      icon={ConciergeBell}
      title={nameOf(call)}
      subtitle={details.filter(Boolean).join(" · ")}
      onClose={onClose}
    >
      {summary && (
        <section className="mb-4 border-line border-b pb-4">
          <h3 className="mb-1 flex items-center gap-2 font-semibold">
            Summary
            {outcome && (
              <StatusPill tone={OUTCOMES[outcome].tone}>{OUTCOMES[outcome].badge}</StatusPill>
            )}
          </h3>
          <p>{summary}</p>
          {next && (
            <p className="mt-1">
              <strong>Next:</strong> {next}
            </p>
          )}
        </section>
      )}
      {call.transcript.length > 0 ? (
        <Transcript turns={call.transcript} />
      ) : (
        <p className="text-muted">No transcript captured for this call.</p>
      )}
    </Modal>
  );
}
