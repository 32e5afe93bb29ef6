/** What a workflow has done lately, step by step. */
import type { RunStatus, StepResult, WorkflowRun } from "../../../domain/api/workflows.ts";
import { actionOf } from "../../../domain/workflows/actions.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { StatusPill, type Tone } from "../../ui/pill.tsx";
import type { Load } from "../../ui/use-load.ts";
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

const MOST_RUNS = 30;

export function RunHistory({ load }: { load: Load<readonly WorkflowRun[]> }) {
  if (load.state === "loading") return <p className="py-1 text-muted">Loading runs…</p>;
  if (load.state === "failed") {
    return <FailureLine onRetry={load.reload}>The runs didn’t load ({load.error}).</FailureLine>;
  }
  if (load.value.length === 0) {
    return (
      <p className="py-1 text-second">
        No runs yet. The workflow fires automatically when its trigger event happens.
      </p>
    );
  }
  return (
    <ol>
      {load.value.slice(0, MOST_RUNS).map((run) => (
        <li key={run.id} className="border-line border-t py-2 first:border-t-0">
          <p className="flex items-center gap-2">
            <StatusPill tone={TONES[run.status]}>{run.status}</StatusPill>
            <span className="min-w-0 flex-1 truncate">{run.triggered_by}</span>
            <time className="shrink-0 text-muted text-small">
              {formatUnixShort(run.started_at)}
            </time>
          </p>
          {run.step_results.map((result) => (
            <StepLine key={result.id} result={result} />
          ))}
          {run.error && <p className="mt-0.5 text-danger text-small">{run.error}</p>}
        </li>
      ))}
    </ol>
  );
}

const StepLine = ({ result: { type, status, detail, error } }: { result: StepResult }) => (
  <p className="mt-0.5 text-second text-small">
    <span className="text-muted">→</span> {actionOf(type)?.label ?? type}{" "}
    <span className={STEP_TONES[status]}>{status}</span>
    {detail && ` ${detail}`}
    {error && <span className="text-danger"> {error}</span>}
  </p>
);
