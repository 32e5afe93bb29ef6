/** The status that a contact has to move into, which is one of the workflow's conditions. */
import type { WorkflowCondition } from "../../../domain/api/workflows.ts";
import { ChoiceSelect, useStatuses } from "../steps/pickers.tsx";

interface StatusBecomesProps {
  conditions: readonly WorkflowCondition[];
  onChange: (conditions: WorkflowCondition[]) => void;
}

const FIELD = "trigger.payload.to_status_id";

export function StatusBecomesPicker({ conditions, onChange }: StatusBecomesProps) {
  const load = useStatuses();
  const chosen = conditions.find(({ field, op }) => field === FIELD && op === "equals");
  return (
    <ChoiceSelect
      label="Status becomes"
      load={load}
      value={chosen && String(chosen.value ?? "")}
      none="Any status"
      hint="Runs when a contact moves into this status — by hand, from a form, a connection or another workflow. Bulk edits don't start it."
      onPick={(status) => {
        const others = conditions.filter(({ field }) => field !== FIELD);
        onChange(status ? [...others, { field: FIELD, op: "equals", value: status.id }] : others);
      }}
    />
  );
}
