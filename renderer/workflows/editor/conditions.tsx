import { Plus, X } from "lucide-react";
import { useState } from "react";
import type {
  ComparisonOp,
  WorkflowCondition,
  WorkflowConditionGroup,
} from "../../../domain/api/workflows.ts";
import { COMPARISONS, needsValue } from "../../../domain/workflows/conditions.ts";
import { offeredConditionFields } from "../../../domain/workflows/offered-fields.ts";
import { IconButton } from "../../ui/button.tsx";
import { CardAction } from "../../ui/card.tsx";
import { Combobox } from "../../ui/combobox.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { matching } from "../matching.ts";
import { ConditionReference } from "./condition-reference.tsx";
import { useEditorContext } from "./editor-context.ts";

interface ConditionGroupProps {
  title: string;
  group: WorkflowConditionGroup | null | undefined;
  onChange: (group: WorkflowConditionGroup) => void;
  /** Explains what happens without conditions. */
  none: string;
}

export function ConditionGroupEditor({ title, group, onChange, none }: ConditionGroupProps) {
  const { all = [], any = [] } = group ?? {};
  const [isExplained, explain] = useState(false);
  const rows = [...all, ...any];
  // Other programs may send both. Then all conditions in `all` must match, and at least one in `any`.
  const isBoth = all.length > 0 && any.length > 0;
  const match = any.length > 0 ? "any" : "all";
  return (
    <section aria-label={title} className="@container">
      <header className="mb-1 flex h-6 items-center gap-3 text-small">
        <h3 className="min-w-0 flex-1 truncate font-medium text-second">{title}</h3>
        {rows.length === 1 && <span className="text-muted">all must match</span>}
        {rows.length > 1 && (
          <SelectInput
            aria-label="How many must match"
            title="Whether every condition must pass, or just one"
            value={isBoth ? "both" : match}
            onChange={({ target }) => onChange({ [target.value]: rows })}
            className="h-6! w-auto! border-transparent! bg-position-[right_center]! pr-4! pl-0! text-small! text-second!"
          >
            {isBoth && <option value="both">mixed</option>}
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
      {rows.length === 0 && <p className="text-muted">{none}</p>}
      {isBoth ? (
        <>
          <ConditionRows rows={all} onChange={(changed) => onChange({ any, all: changed })} />
          <p className="mt-2 mb-1.5 text-second text-small">And at least one of these:</p>
          <ConditionRows rows={any} onChange={(changed) => onChange({ all, any: changed })} />
        </>
      ) : (
        <ConditionRows rows={rows} onChange={(changed) => onChange({ [match]: changed })} />
      )}
      {isExplained && <ConditionReference />}
    </section>
  );
}

interface ConditionRowsProps {
  rows: readonly WorkflowCondition[];
  onChange: (rows: WorkflowCondition[]) => void;
}

/** Each new condition begins with it. While nothing follows, all fields are offered. */
const NEW_FIELD = "entity.";

const ConditionRows = ({ rows, onChange }: ConditionRowsProps) => (
  <>
    <ul className="flex flex-col gap-3 @min-[480px]:gap-1.5">
      {rows.map((condition, at) => (
        <ConditionRow
          key={at}
          condition={condition}
          onChange={(changes) => onChange(rows.with(at, { ...condition, ...changes }))}
          onRemove={() => onChange(rows.toSpliced(at, 1))}
        />
      ))}
    </ul>
    <CardAction
      icon={Plus}
      onClick={() => onChange([...rows, { field: NEW_FIELD, op: "equals", value: "" }])}
      className="mt-1.5 mr-0! -ml-1.5"
    >
      Add condition
    </CardAction>
  </>
);

interface ConditionRowProps {
  condition: WorkflowCondition;
  onChange: (changes: Partial<WorkflowCondition>) => void;
  onRemove: () => void;
}

const NEVER_CONTACTED = /^(entity|contact)\.last_contacted_at$/;

function ConditionRow({ condition, onChange, onRemove }: ConditionRowProps) {
  const { event, recordFields, ownFields, tags } = useEditorContext();
  const { field, op, value } = condition;
  const fields = [
    ...offeredConditionFields(event),
    ...recordFields.map(({ field_key }) => `entity.cf.${field_key}`),
    ...ownFields.map(({ field_key }) => `contact.cf.${field_key}`),
  ];
  const tag = String(value ?? "").trim();
  const isUnknownTag =
    op === "includes_tag" &&
    tag !== "" &&
    tags.length > 0 &&
    !tags.some((known) => known.toLowerCase() === tag.toLowerCase());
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
          find={() => matching(fields, field === NEW_FIELD ? "" : field)}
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
      {isUnknownTag && (
        <p className="col-span-full text-small text-warning">No tag is called "{tag}" now.</p>
      )}
    </li>
  );
}
