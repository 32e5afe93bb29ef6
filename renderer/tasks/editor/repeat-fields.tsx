import { REPEAT_PRESETS, type RepeatPreset } from "../../../domain/recurrence.ts";
import { Radio } from "../../ui/choice.tsx";
import { DateField } from "../../ui/date-time-field.tsx";
import { FormField } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { defaultRepeatEndDate, REPEAT_LABELS } from "../repeats.ts";
import type { TaskValues } from "./values.ts";

interface RepeatFieldsProps {
  values: TaskValues;
  set: (change: Partial<TaskValues>) => void;
  endError?: string;
}

export function RepeatFields({ values, set, endError }: RepeatFieldsProps) {
  const { kind, due, repeat, repeatEnd } = values;
  const lack = `Set a ${kind === "task" ? "due date" : "start time"} to enable recurrence`;
  return (
    <>
      <FormField
        label="Repeat"
        span={kind !== "task"}
        hint={
          !due
            ? `${lack}.`
            : repeat &&
              kind === "task" &&
              "A new task spawns automatically when this one is completed."
        }
      >
        <SelectInput
          value={repeat}
          disabled={!due}
          title={due ? undefined : lack}
          onChange={({ target }) => {
            const next = target.value as RepeatPreset | "";
            set({ repeat: next, repeatEnd: next ? repeatEnd : null });
          }}
        >
          <option value="">Never</option>
          {REPEAT_PRESETS.map((preset) => (
            <option key={preset} value={preset}>
              {REPEAT_LABELS[preset]}
            </option>
          ))}
        </SelectInput>
      </FormField>
      {repeat && due && (
        <FormField span error={endError}>
          <fieldset className="flex flex-wrap items-center gap-x-5 gap-y-2">
            <legend className="mb-1 font-medium text-second text-small">Ends</legend>
            <Radio
              name="repeat-end"
              label="Never"
              checked={!repeatEnd}
              onChoose={() => set({ repeatEnd: null })}
            />
            <Radio
              name="repeat-end"
              label="On date"
              checked={Boolean(repeatEnd)}
              onChoose={() => set({ repeatEnd: defaultRepeatEndDate(due) })}
            />
            <div className="w-44">
              <DateField
                aria-label="Last date"
                disabled={!repeatEnd}
                placeholder="Pick an end date"
                value={repeatEnd ?? ""}
                onChange={(day) => set({ repeatEnd: day || null })}
              />
            </div>
          </fieldset>
        </FormField>
      )}
    </>
  );
}
