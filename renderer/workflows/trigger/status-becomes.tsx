/** Chooses the status that a contact must change to. It is stored as one of the workflow's conditions. */
import type { WorkflowCondition, WorkflowConditionGroup } from "../../../domain/api/workflows.ts";
import { ChoiceSelect, useStatuses } from "../steps/pickers.tsx";

interface StatusBecomesProps {
  condition: WorkflowConditionGroup;
  onChange: (condition: WorkflowConditionGroup) => void;
}

const FIELD = "trigger.payload.to_status_id";

const without = (rows: WorkflowCondition[]) => rows.filter(({ field }) => field !== FIELD);

export function StatusBecomesPicker({ condition, onChange }: StatusBecomesProps) {
  const load = useStatuses();
  const { all = [], any = [] } = condition;
  const chosen = [...all, ...any].find(({ field, op }) => field === FIELD && op === "equals");
  return (
    <ChoiceSelect
      label="Status becomes"
      load={load}
      value={chosen && String(chosen.value ?? "")}
      none="Any status"
      hint="Runs when a contact moves into this status — by hand, from a form, a connection or another workflow. Bulk edits don't start it."
      onPick={(status) => {
        const becomes = { field: FIELD, op: "equals", value: status?.id } as const;
        // In `all`, the condition must match even if any one of the others is enough.
        onChange({ all: [...without(all), ...(status ? [becomes] : [])], any: without(any) });
      }}
    />
  );
}
