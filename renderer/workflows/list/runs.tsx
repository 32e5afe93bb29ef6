import { Link } from "react-router";
import type {
  RunStatus,
  StepResult,
  WorkflowRun,
  WorkflowSummary,
} from "../../../domain/api/workflows.ts";
import { formatEventName } from "../../../domain/workflows/triggers.ts";
import { apiClient } from "../../api/client.ts";
import { StatusPill, type Tone } from "../../ui/pill.tsx";
import { Log } from "../log.tsx";
import { stepKind } from "../steps/kinds.tsx";
import { formatUnixShort } from "../times.ts";

const TONES: Record<RunStatus, Tone> = {
  completed: "success",
  skipped: "neutral",
  failed: "danger",
  running: "warning",
  paused: "info",
  expired: "neutral",
};

const STEP_TONES: Record<StepResult["status"], string> = {
  ok: "text-muted",
  skipped: "text-muted",
  failed: "text-danger",
  paused: "text-info",
};

export const RunHistory = ({ workflow }: { workflow: WorkflowSummary }) => (
  <Log<WorkflowRun>
    of={workflow}
    read={() => apiClient.workflows.runs(workflow.id)}
    noun="runs"
    maxRows={30}
    none="No runs yet. The workflow fires automatically when its trigger event happens."
  >
    {(run) => (
      <>
        <p className="flex items-center gap-2">
          <StatusPill tone={TONES[run.status]}>{run.status}</StatusPill>
          <span className="min-w-0 flex-1 truncate">
            {formatEventName(run.triggered_by)}
            {run.contact && (
              <>
                {" · "}
                <Link to={`/contacts/${run.contact.id}`}>{run.contact.name}</Link>
              </>
            )}
          </span>
          <time className="shrink-0 text-muted text-small">{formatUnixShort(run.started_at)}</time>
        </p>
        {run.step_results.map((result) => (
          <StepLine key={result.id} result={result} />
        ))}
        {reasonOf(run)}
      </>
    )}
  </Log>
);

/** Shows why a run ended or is waiting, unless one of its steps shows it already. */
function reasonOf({ status, error, step_results: steps }: WorkflowRun) {
  if (error) {
    const isShown = steps.some((step) => step.error === error);
    const tone = status === "failed" ? "text-danger" : "text-second";
    return !isShown && <p className={`mt-0.5 text-small ${tone}`}>{error}</p>;
  }
  const isIdle = status === "skipped" && steps.length === 0;
  return isIdle && <p className="mt-0.5 text-second text-small">The condition did not match.</p>;
}

const StepLine = ({ result: { type, status, detail, error } }: { result: StepResult }) => (
  <p className="mt-0.5 text-second text-small">
    <span className="text-muted">→</span> {stepKind(type).label}{" "}
    <span className={STEP_TONES[status]}>{status}</span>
    {detail && ` ${detail}`}
    {error && <span className="text-danger"> {error}</span>}
  </p>
);
