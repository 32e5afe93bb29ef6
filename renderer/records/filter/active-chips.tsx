/** The active filter conditions, each as a chip with a button to remove it. */
import { ListFilter } from "lucide-react";
import { ChipRemoveButton } from "../../ui/pill.tsx";
import {
  describeCondition,
  type FilterCondition,
  type FilterField,
  type RecordFilter,
  withConditions,
} from "./model.ts";

interface ActiveFilterChipsProps<F extends RecordFilter> {
  fields: readonly FilterField[];
  value: F;
  onChange: (filter: F) => void;
}

export function ActiveFilterChips<F extends RecordFilter>(props: ActiveFilterChipsProps<F>) {
  const { fields, value, onChange } = props;
  const { conditions = [] } = value;
  if (conditions.length === 0) return null;
  return (
    <div className="flex min-h-10 shrink-0 flex-wrap items-center gap-2 border-line border-t px-(--content-inset) py-1.5">
      <ListFilter size={14} className="text-second" />
      {conditions.map((condition) => (
        <ConditionChip
          key={condition.id}
          condition={condition}
          field={fields.find(({ key }) => key === condition.fieldKey)}
          onRemove={() =>
            onChange(
              withConditions(
                value,
                conditions.filter((other) => other !== condition),
              ),
            )
          }
        />
      ))}
      {conditions.length > 1 && (
        <button
          type="button"
          onClick={() => onChange(withConditions(value, []))}
          className="px-1 font-medium text-second text-small hover:text-ink"
        >
          Clear all
        </button>
      )}
    </div>
  );
}

interface ConditionChipProps {
  condition: FilterCondition;
  field?: FilterField;
  onRemove: () => void;
}

function ConditionChip({ condition, field, onRemove }: ConditionChipProps) {
  const { text, value } = describeCondition(condition, field);
  return (
    <span className="inline-flex h-7 max-w-full items-center gap-1.5 rounded-md bg-fill pr-1 pl-2.5 text-second text-small">
      <span className="truncate">
        {text}
        {value !== undefined && (
          <>
            {" "}
            <span className="font-medium text-ink">"{value}"</span>
          </>
        )}
      </span>
      <ChipRemoveButton
        label="Remove condition"
        onClick={onRemove}
        className="text-second hover:bg-pressed hover:text-ink"
      />
    </span>
  );
}
