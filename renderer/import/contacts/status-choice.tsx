import type { ContactStatusRecord } from "../../../domain/api/deals.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";

interface StatusChoiceProps {
  statuses: readonly ContactStatusRecord[];
  value: string;
  onChange: (status: string) => void;
  disabled: boolean;
}

export function StatusChoice({ statuses, value, onChange, disabled }: StatusChoiceProps) {
  if (statuses.length === 0) return null;
  const defaultStatus = statuses.find((status) => status.is_default);
  return (
    <div className="grid items-end gap-x-4 gap-y-1 md:grid-cols-[5fr_3fr]">
      <FormField label="Status for these contacts">
        <SelectInput
          value={value}
          disabled={disabled}
          onChange={(event) => onChange(event.target.value)}
        >
          <option value="">
            {defaultStatus
              ? `New contacts get the default (${defaultStatus.name}); existing keep theirs`
              : "New contacts get no status; existing keep theirs"}
          </option>
          {statuses.map(({ id, name }) => (
            <option key={id} value={id}>
              Everyone in this file: {name}
            </option>
          ))}
        </SelectInput>
      </FormField>
      <p className="text-second text-small md:pb-px">
        A Status column in the file, if you map one, wins for its rows.
      </p>
    </div>
  );
}
