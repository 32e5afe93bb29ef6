import { Copy, Pause, Pencil, Play, Trash2, Zap } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useNavigate } from "react-router";
import type { TriggerType, WorkflowSummary } from "../../../domain/api/workflows.ts";
import { isSpentOneTimeWorkflow } from "../../../domain/workflows/schedule.ts";
import {
  formatEventName,
  lowerFirstUnlessSms,
  TRIGGER_TYPE_LABELS,
} from "../../../domain/workflows/triggers.ts";
import { apiClient } from "../../api/client.ts";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { findContacts } from "../../records/picks.ts";
import { type PickedRecord, RecordPicker } from "../../records/record-picker.tsx";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { focusFirst } from "../../ui/focus.ts";
import { StatusPill } from "../../ui/pill.tsx";
import { FoldRow } from "../fold-row.tsx";
import { formatUnixShort } from "../times.ts";
import { useAct } from "../use-act.ts";
import { runNow } from "./run-now.ts";
import { RunHistory } from "./runs.tsx";

interface WorkflowRowProps {
  workflow: WorkflowSummary;
  isOpen: boolean;
  onToggle: () => void;
  isLinked: boolean;
  isPicking: boolean;
  onPick: (isPicking: boolean) => void;
  onChanged: () => void;
}

export function WorkflowRow(props: WorkflowRowProps) {
  const { workflow, isOpen, onToggle, isLinked, isPicking, onPick, onChanged } = props;
  const { id, name, is_active, trigger_type } = workflow;
  const navigate = useNavigate();
  const [isRunning, setRunning] = useState(false);
  const { isBusy, act } = useAct(onChanged);

  async function run(contact?: PickedRecord) {
    setRunning(true);
    if (await runNow(workflow, contact)) {
      onPick(false);
      onChanged();
    }
    setRunning(false);
  }
  async function remove() {
    const isSure = await confirm({
      title: `Delete "${name}"?`,
      body: `It stops firing immediately. Its run history goes with it.${waitingWords(workflow)} There is no undo.`,
      confirmLabel: "Delete workflow",
    });
    if (isSure)
      await act(() => apiClient.workflows.delete(id), {
        done: "Workflow deleted",
        failed: "Failed to delete",
      });
  }

  const tool = { size: 28, disabled: isBusy || isRunning } as const;
  const needsContact = trigger_type === "entity_event";
  return (
    <FoldRow
      name={name}
      log="run history"
      badges={<Badges workflow={workflow} />}
      facts={factsOf(workflow)}
      isOpen={isOpen}
      onToggle={onToggle}
      isLinked={isLinked}
      tools={
        <>
          {is_active && (needsContact || trigger_type === "manual") && (
            <IconButton
              {...tool}
              icon={Zap}
              label={needsContact ? "Run now on a contact you pick" : "Run now"}
              onClick={() => (needsContact ? onPick(!isPicking) : run())}
            />
          )}
          <IconButton
            {...tool}
            icon={is_active ? Pause : Play}
            label={is_active ? "Pause" : "Resume"}
            onClick={() =>
              act(
                () =>
                  apiClient.workflows.update(id, {
                    is_active: !is_active,
                    reset_failures: !is_active,
                    before: { is_active },
                  }),
                { failed: "Failed to update" },
              )
            }
          />
          <IconButton
            {...tool}
            icon={Pencil}
            label="Edit"
            onClick={() => navigate(`/workflows/${id}`, FROM_LIST)}
          />
          <IconButton
            {...tool}
            icon={Copy}
            label="Duplicate"
            onClick={() => navigate(`/workflows/new?copy=${id}`, FROM_LIST)}
          />
          <IconButton {...tool} icon={Trash2} label="Delete workflow" onClick={remove} />
        </>
      }
      below={
        isPicking && (
          // biome-ignore lint/a11y/noStaticElementInteractions: the key is a second way to a button
          <div
            ref={focusWithin}
            onKeyDown={({ key }) => key === "Escape" && onPick(false)}
            className="flex gap-2"
          >
            <div className="max-w-100 flex-1">
              <RecordPicker
                aria-label="Contact"
                placeholder="Run on which contact? Type a name or email"
                value={null}
                find={findContacts}
                onChange={(contact) => contact && run(contact)}
              />
            </div>
            <SecondaryButton onClick={() => onPick(false)}>Cancel</SecondaryButton>
          </div>
        )
      }
    >
      <RunHistory workflow={workflow} />
    </FoldRow>
  );
}

const focusWithin = (row: HTMLElement | null) => void (row && focusFirst(row));

const waitingWords = ({ paused_runs: runs }: WorkflowSummary): string =>
  runs > 0
    ? ` ${countOf(runs, "run is", "runs are")} waiting on a delay and will be closed as failed.`
    : "";

const BADGE_AFTER_FAILURES = 5;

function Badges({ workflow }: { workflow: WorkflowSummary }) {
  const { is_active, consecutive_failures: fails, last_status, paused_runs, problem } = workflow;
  return (
    <>
      {!is_active && <StatusPill>Paused</StatusPill>}
      {is_active && fails >= BADGE_AFTER_FAILURES && (
        <StatusPill tone="danger">{fails} fails</StatusPill>
      )}
      {!is_active && last_status === "auto_paused" && !problem && fails > 0 && (
        <span title="The engine paused it after 20 failed runs in a row. Open the run history, fix the cause, then resume — or it pauses again.">
          <StatusPill tone="danger">Paused by the engine · {fails} failed runs</StatusPill>
        </span>
      )}
      {problem && <span className="text-danger text-small">{problem}</span>}
      {paused_runs > 0 && (
        <span title="Runs waiting on a delay step">
          <StatusPill tone="info">{paused_runs} waiting</StatusPill>
        </span>
      )}
    </>
  );
}

function factsOf(workflow: WorkflowSummary): ReactNode[] {
  const { description, trigger_type: type, trigger_event: event, steps, last_run_at } = workflow;
  return [
    description,
    startWords(type, event),
    countOf(steps.length, "step"),
    `Last run ${formatUnixShort(last_run_at)}`,
    type === "scheduled" && workflow.is_active && nextWords(workflow),
  ];
}

function startWords(type: TriggerType, event: string | null): ReactNode {
  if (type === "entity_event") return `On ${lowerFirstUnlessSms(formatEventName(event ?? ""))}`;
  if (type !== "inbound_webhook" || event) return TRIGGER_TYPE_LABELS[type];
  return <span className="text-danger">The inbound webhook that started it is gone</span>;
}

function nextWords(workflow: WorkflowSummary): ReactNode {
  if (workflow.next_fire_at) return `Next ${formatUnixShort(workflow.next_fire_at)}`;
  if (isSpentOneTimeWorkflow(workflow)) return "Fired once — done";
  return <span className="text-danger">Will not fire — check the schedule</span>;
}
