/** Selects that also show a stored value if it isn't one of their options. */
import type { ReactNode } from "react";
import { MEETING_REMINDERS } from "../../../domain/meetings.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import type { FieldsProps } from "./dialog.tsx";
import { DURATIONS, parseLength } from "./values.ts";

interface NumberSelectProps {
  label: string;
  hint?: ReactNode;
  value: number;
  options: Record<string, number>;
  /** Returns the label of a stored value that isn't an option. */
  otherLabel: (value: number) => string;
  onChange: (value: number) => void;
}

export function NumberSelect({
  label,
  hint,
  value,
  options,
  otherLabel,
  onChange,
}: NumberSelectProps) {
  const isKnown = Object.values(options).includes(value);
  const all = isKnown ? options : { ...options, [otherLabel(value)]: value };
  return (
    <FormField label={label} hint={hint}>
      <SelectInput value={value} onChange={(event) => onChange(Number(event.target.value))}>
        {Object.entries(all).map(([name, number]) => (
          <option key={name} value={number}>
            {name}
          </option>
        ))}
      </SelectInput>
    </FormField>
  );
}

export function LengthField({ values, set }: FieldsProps) {
  const { duration_min, customLength } = values;
  const choose = (choice: string) =>
    choice === "custom"
      ? set({ customLength: String(duration_min) })
      : set({ customLength: null, duration_min: Number(choice) });
  const applyLength = () => {
    const length = parseLength(customLength ?? "", duration_min);
    set({ duration_min: length, customLength: String(length) });
  };
  return (
    <div className="flex min-w-0 items-end gap-2">
      <FormField label="Duration" className="flex-1">
        <SelectInput
          value={customLength === null ? duration_min : "custom"}
          onChange={(event) => choose(event.target.value)}
        >
          {DURATIONS.map((minutes) => (
            <option key={minutes} value={minutes}>
              {minutes} minutes
            </option>
          ))}
          <option value="custom">Custom…</option>
        </SelectInput>
      </FormField>
      {customLength !== null && (
        <span className="flex items-center gap-2">
          <TextInput
            type="number"
            min={5}
            max={480}
            step={5}
            aria-label="Meeting length in minutes"
            className="w-18"
            value={customLength}
            onChange={(event) => set({ customLength: event.target.value })}
            onBlur={applyLength}
          />
          <span className="text-second">minutes</span>
        </span>
      )}
    </div>
  );
}

export function RemindersField({ values, set }: FieldsProps) {
  const stored = values.reminder_sms_hours;
  const preset = MEETING_REMINDERS.find(({ hours }) => hours.join() === stored.join());
  return (
    <FormField
      label="Reminders"
      hint="Sent by email if they give one — from your connected mailbox (Settings → Email), or from Halvery on your behalf if you haven't connected one — and by text if they give a mobile number and you have a number to text from. The confirmation goes out the moment they book, whatever you pick here."
    >
      <SelectInput
        value={stored.join()}
        onChange={(event) =>
          set({ reminder_sms_hours: event.target.value.split(",").filter(Boolean).map(Number) })
        }
      >
        {MEETING_REMINDERS.map(({ hours, label }) => (
          <option key={label} value={hours.join()}>
            {label}
          </option>
        ))}
        {!preset && <option value={stored.join()}>{stored.join(" + ")} hours before</option>}
      </SelectInput>
    </FormField>
  );
}
