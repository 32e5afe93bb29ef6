/** The "Filter" button of list pages, and its popover with the conditions. Every change applies at once. */
import { ListFilter, Plus, X } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "../../ui/button.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { Popover } from "../../ui/menu.tsx";
import { ToolbarButton } from "../list/buttons.tsx";
import {
  type FilterCondition,
  type FilterEntity,
  type FilterField,
  isValuelessOperator,
  newConditionId,
  OPERATOR_LABELS,
  operatorsFor,
  type RecordFilter,
  withConditions,
} from "./model.ts";
import type { FilterFields } from "./use-filter-fields.ts";
import { ConditionValueInput } from "./value-input.tsx";

const NOUNS = { contact: "contacts", company: "companies", deal: "deals", task: "tasks" };

interface FilterBuilderProps<F extends RecordFilter> {
  entity: FilterEntity;
  filterFields: FilterFields;
  value: F;
  onChange: (filter: F) => void;
}

export function FilterBuilder<F extends RecordFilter>(props: FilterBuilderProps<F>) {
  const { entity, filterFields, value, onChange } = props;
  const { fields, refresh } = filterFields;
  const [open, setOpen] = useState(false);
  const { conditions = [] } = value;
  const count = conditions.length;
  const set = (next: FilterCondition[]) => onChange(withConditions(value, next));

  const trigger = (
    <ToolbarButton
      icon={ListFilter}
      active={count > 0}
      count={count > 0 && `· ${count}`}
      title="Build a multi-condition filter"
    >
      Filter
    </ToolbarButton>
  );
  return (
    <Popover
      trigger={trigger}
      open={open}
      onOpenChange={(to) => {
        setOpen(to);
        refresh();
      }}
      align="end"
      width={580}
      label={`Filter ${NOUNS[entity]}`}
      className="p-0!"
    >
      <header className="flex items-center gap-2 border-line border-b px-4 py-2.5">
        <ListFilter size={14} className="text-second" />
        <h2 className="text-lead">Filter {NOUNS[entity]}</h2>
        <span className="flex-1 text-muted text-small">{conditionCount(count)}</span>
        {count > 0 && (
          <Button size="sm" variant="ghost" onClick={() => set([])}>
            Clear all
          </Button>
        )}
      </header>
      <div className="flex flex-col gap-2 px-4 py-3">
        {count === 0 && (
          <p className="py-3 text-center text-second">
            No conditions yet. Click <strong className="font-semibold">Add condition</strong> to
            start filtering.
          </p>
        )}
        {conditions.map((condition, index) => (
          <ConditionRow
            key={condition.id}
            condition={condition}
            fields={fields}
            first={index === 0}
            onChange={(change) =>
              set(
                conditions.map((other) => (other === condition ? { ...other, ...change } : other)),
              )
            }
            onRemove={() => set(conditions.filter((other) => other !== condition))}
          />
        ))}
      </div>
      <footer className="flex items-center justify-between border-line border-t px-4 py-2.5">
        <Button
          size="sm"
          variant="ghost"
          icon={Plus}
          onClick={() => set([...conditions, newCondition(fields[0])])}
        >
          Add condition
        </Button>
        <Button size="sm" onClick={() => setOpen(false)}>
          Done
        </Button>
      </footer>
    </Popover>
  );
}

function conditionCount(count: number): string {
  if (count === 0) return "no conditions";
  return `${count} ${count === 1 ? "condition" : "conditions"} · AND`;
}

/** A condition on the field with its first operator and no value yet. */
function emptyCondition(field: FilterField | undefined, fieldKey: string) {
  return {
    fieldKey,
    operator: field ? (operatorsFor(field.type)[0] ?? "eq") : ("eq" as const),
    value: field?.type === "tags" ? [] : "",
  };
}

function newCondition(field: FilterField | undefined): FilterCondition {
  return { id: newConditionId(), ...emptyCondition(field, field?.key ?? "first_name") };
}

interface ConditionRowProps {
  condition: FilterCondition;
  fields: readonly FilterField[];
  first: boolean;
  onChange: (change: Partial<FilterCondition>) => void;
  onRemove: () => void;
}

function ConditionRow({ condition, fields, first, onChange, onRemove }: ConditionRowProps) {
  const field = fields.find(({ key }) => key === condition.fieldKey);
  const operators = field ? operatorsFor(field.type) : [];
  return (
    <div className="flex flex-wrap items-start gap-2">
      <span className="w-10 shrink-0 pt-2 text-right text-muted text-small">
        {first ? "where" : "AND"}
      </span>
      <SelectInput
        aria-label="Field"
        value={condition.fieldKey}
        onChange={({ target }) =>
          onChange(
            emptyCondition(
              fields.find(({ key }) => key === target.value),
              target.value,
            ),
          )
        }
        className="w-40! shrink-0"
      >
        {!field && <option value={condition.fieldKey}>{condition.fieldKey}</option>}
        {fields.map(({ key, label, custom }) => (
          <option key={key} value={key}>
            {label}
            {custom && " ·"}
          </option>
        ))}
      </SelectInput>
      <SelectInput
        aria-label="Comparison"
        value={condition.operator}
        disabled={!field}
        onChange={({ target }) => {
          const operator = target.value as FilterCondition["operator"];
          onChange(isValuelessOperator(operator) ? { operator, value: "" } : { operator });
        }}
        className="w-[150px]! shrink-0"
      >
        {operators.map((operator) => (
          <option key={operator} value={operator}>
            {OPERATOR_LABELS[operator]}
          </option>
        ))}
      </SelectInput>
      <div className="min-w-32 flex-1">
        {isValuelessOperator(condition.operator) ? (
          <span className="block pt-1.5 text-muted italic">—</span>
        ) : (
          field && (
            <ConditionValueInput
              condition={condition}
              field={field}
              onChange={(value) => onChange({ value })}
            />
          )
        )}
      </div>
      <IconButton icon={X} label="Remove condition" title="Remove" size={34} onClick={onRemove} />
    </div>
  );
}
