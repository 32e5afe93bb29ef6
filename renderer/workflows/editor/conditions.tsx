/** Rows of conditions, for a whole workflow and for each branch. */
import { Plus, X } from "lucide-react";
import { useState } from "react";
import type { ComparisonOp, WorkflowCondition } from "../../../domain/api/workflows.ts";
import { COMPARISONS, needsValue } from "../../../domain/workflows/conditions.ts";
import { CONDITION_FIELD_SUGGESTIONS } from "../../../domain/workflows/variables.ts";
import { IconButton } from "../../ui/button.tsx";
import { CardAction } from "../../ui/card.tsx";
import { Combobox } from "../../ui/combobox.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { matching } from "../matching.ts";
import { ConditionReference } from "./condition-reference.tsx";
import { useSurroundings } from "./surroundings.ts";

export type Match = "all" | "any";

interface ConditionListProps {
  title: string;
  conditions: readonly WorkflowCondition[];
  onChange: (conditions: WorkflowCondition[]) => void;
  match: Match;
  onMatch: (match: Match) => void;
  /** What it means that there are none. */
  none: string;
}

export function ConditionListEditor(props: ConditionListProps) {
  const { title, conditions, onChange, match, onMatch, none } = props;
  const [isExplained, explain] = useState(false);
  const change = (at: number, changes: Partial<WorkflowCondition>) =>
    onChange(conditions.map((one, i) => (i === at ? { ...one, ...changes } : one)));
  return (
    <section aria-label={title} className="@container">
      <header className="mb-1 flex h-6 items-center gap-3 text-small">
        <h3 className="min-w-0 flex-1 truncate font-medium text-second">{title}</h3>
        {conditions.length === 1 && <span className="text-muted">all must match</span>}
        {conditions.length > 1 && (
          <SelectInput
            aria-label="How many must match"
            title="Whether every condition must pass, or just one"
            value={match}
            onChange={({ target }) => onMatch(target.value as Match)}
            className="h-6! w-auto! border-transparent! bg-position-[right_center]! pr-4! pl-0! text-small! text-second!"
          >
            <option value="all">all must match</option>
            <option value="any">any can match</option>
          </SelectInput>
        )}
        <CardAction
          aria-expanded={isExplained}
          onClick={() => explain(!isExplained)}
          className="mr-0! px-0!"
        >
          {isExplained ? "Hide reference" : "What can I use?"}
        </CardAction>
      </header>
      <ul className="flex flex-col gap-3 @min-[480px]:gap-1.5">
        {conditions.map((condition, at) => (
          <ConditionRow
            key={at}
            condition={condition}
            onChange={(changes) => change(at, changes)}
            onRemove={() => onChange(conditions.filter((_, i) => i !== at))}
          />
        ))}
      </ul>
      {conditions.length === 0 && <p className="text-muted">{none}</p>}
      <CardAction
        icon={Plus}
        onClick={() => onChange([...conditions, { field: "entity.", op: "equals", value: "" }])}
        className="mt-1.5 mr-0! -ml-1.5"
      >
        Add condition
      </CardAction>
      {isExplained && <ConditionReference />}
    </section>
  );
}

interface ConditionRowProps {
  condition: WorkflowCondition;
  onChange: (changes: Partial<WorkflowCondition>) => void;
  onRemove: () => void;
}

const NEVER_CONTACTED = /^(entity|contact)\.last_contacted_at$/;

function ConditionRow({ condition, onChange, onRemove }: ConditionRowProps) {
  const { ownFields } = useSurroundings();
  const { field, op, value } = condition;
  const fields = [
    ...CONDITION_FIELD_SUGGESTIONS,
    ...ownFields.map(({ field_key }) => `contact.cf.${field_key}`),
  ];
  const labelOf = (comparison: { op: ComparisonOp; label: string }) =>
    comparison.op === "older_than_days" && NEVER_CONTACTED.test(field.trim())
      ? `${comparison.label} (includes never contacted)`
      : comparison.label;
  const options = (ordered?: true) =>
    COMPARISONS.filter((comparison) => comparison.ordered === ordered).map((comparison) => (
      <option key={comparison.op} value={comparison.op}>
        {labelOf(comparison)}
      </option>
    ));
  return (
    <li className="grid grid-cols-[112px_minmax(0,1fr)_28px] items-center gap-1.5 @min-[480px]:grid-cols-[minmax(0,2fr)_minmax(112px,1fr)_minmax(0,1fr)_28px]">
      <div className="col-span-2 @min-[480px]:col-span-1">
        <Combobox
          aria-label="Field"
          placeholder="entity.source"
          spellCheck={false}
          value={field}
          onText={(text) => onChange({ field: text })}
          allowsOther
          find={() => matching(fields, field)}
          onPick={({ label }) => onChange({ field: label })}
        />
      </div>
      <SelectInput
        aria-label="Comparison"
        value={op}
        onChange={({ target }) => onChange({ op: target.value as ComparisonOp })}
      >
        {options()}
        <optgroup label="Numbers & dates">{options(true)}</optgroup>
      </SelectInput>
      {needsValue(op) && (
        <TextInput
          aria-label="Value"
          placeholder="value"
          value={String(value ?? "")}
          onChange={({ target }) => onChange({ value: target.value })}
        />
      )}
      <IconButton
        icon={X}
        label="Remove condition"
        size={28}
        onClick={onRemove}
        className="col-start-3 row-start-1 @min-[480px]:col-start-4"
      />
    </li>
  );
}
