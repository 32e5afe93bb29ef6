/** The days and hours at which a meeting type can be booked, and dates with different hours. */
import { Plus, X } from "lucide-react";
import type { DateOverride, Hours } from "../../../domain/api/calendar.ts";
import { MAX_EXTRA_HOURS, MAX_OVERRIDES } from "../../../domain/meetings.ts";
import { Button, IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { formatLocalDate } from "../../ui/durations.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import type { FieldsProps } from "./dialog.tsx";
import { nextOverride } from "./values.ts";

const DAYS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];

export function HoursFields({ values, set }: FieldsProps) {
  const { availability } = values;
  const change = (part: Partial<typeof availability>) =>
    set({ availability: { ...availability, ...part } });
  const { days, timezone, extra_windows, overrides } = availability;
  const toggle = (day: number) =>
    change({
      days: days.includes(day) ? days.filter((other) => other !== day) : [...days, day].sort(),
    });
  return (
    <>
      <div className="col-span-full flex flex-col gap-1">
        <span id="available-days" className="font-medium text-second text-small">
          Available days
        </span>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a border and a legend of its own */}
        <div role="group" aria-labelledby="available-days" className="grid grid-cols-7 gap-1">
          {DAYS.map((name, day) => (
            <button
              key={name}
              type="button"
              aria-pressed={days.includes(day)}
              onClick={() => toggle(day)}
              className={classes(
                "h-8.5 rounded-md border font-medium transition-colors",
                days.includes(day)
                  ? "border-accent bg-accent-soft text-accent-ink"
                  : "border-edge text-second hover:border-edge-strong hover:bg-quiet",
              )}
            >
              {name}
            </button>
          ))}
        </div>
      </div>
      <div className="flex flex-col gap-2">
        <div className="grid grid-cols-2 gap-2">
          {(["start", "end"] as const).map((edge) => (
            <FormField key={edge} label={edge === "start" ? "From" : "To"}>
              <TextInput
                type="time"
                value={availability[edge]}
                onChange={(event) => change({ [edge]: event.target.value })}
              />
            </FormField>
          ))}
        </div>
        <ExtraHoursEditor
          blocks={extra_windows}
          onChange={(blocks) => change({ extra_windows: blocks })}
        />
      </div>
      <FormField label="Timezone">
        <TextInput
          className="font-mono"
          placeholder="America/Toronto"
          value={timezone}
          onChange={(event) => change({ timezone: event.target.value })}
        />
      </FormField>
      <DateOverridesEditor
        overrides={overrides}
        timezone={timezone}
        onChange={(dates) => change({ overrides: dates })}
      />
    </>
  );
}

interface ExtraHoursEditorProps {
  blocks: readonly Hours[];
  onChange: (blocks: Hours[]) => void;
}

function ExtraHoursEditor({ blocks, onChange }: ExtraHoursEditorProps) {
  const rows = editableRows(blocks, onChange);
  return (
    <>
      {rows.map(({ key, value, change, remove }) => (
        <div key={key} className="flex items-center gap-2">
          <span className="text-second">and</span>
          <TimeRange hours={value} onChange={change} />
          <IconButton icon={X} size={28} label="Remove these hours" onClick={remove} />
        </div>
      ))}
      {blocks.length < MAX_EXTRA_HOURS && (
        <AddButton onClick={() => onChange([...blocks, { start: "19:00", end: "21:00" }])}>
          Add more hours
        </AddButton>
      )}
    </>
  );
}

interface DateOverridesEditorProps {
  overrides: readonly DateOverride[];
  timezone: string;
  onChange: (overrides: DateOverride[]) => void;
}

function DateOverridesEditor(props: DateOverridesEditorProps) {
  const { overrides, timezone, onChange } = props;
  const today = formatLocalDate(new Date());
  return (
    <div className="col-span-full flex flex-col gap-2">
      <span className="font-medium text-second text-small">Days off and one-off hours</span>
      {overrides.length === 0 && (
        <p className="text-muted">
          None. Add a date to take a day off or work different hours on it.
        </p>
      )}
      {editableRows(overrides, onChange).map(({ key, value, change, remove }) => {
        const hasHours = value.start !== undefined || value.end !== undefined;
        const isPast = value.date !== "" && value.date < today;
        return (
          <div key={key} className="flex flex-wrap items-center gap-2">
            <DateField
              required
              aria-label="Date"
              className={classes("w-40!", isPast && "opacity-60")}
              value={value.date}
              onChange={(date) => change({ ...value, date })}
            />
            <SelectInput
              aria-label="That day"
              className="w-38!"
              value={hasHours ? "hours" : "off"}
              onChange={({ target }) =>
                change({
                  date: value.date,
                  ...(target.value === "hours" && { start: "09:00", end: "17:00" }),
                })
              }
            >
              <option value="off">Unavailable</option>
              <option value="hours">Different hours</option>
            </SelectInput>
            {hasHours && (
              <TimeRange
                hours={{ start: value.start ?? "", end: value.end ?? "" }}
                onChange={(hours) => change({ ...value, ...hours })}
              />
            )}
            {isPast && <span className="text-muted">past</span>}
            <IconButton icon={X} size={28} label="Remove this date" onClick={remove} />
          </div>
        );
      })}
      {overrides.length < MAX_OVERRIDES && (
        <AddButton onClick={() => onChange([...overrides, nextOverride(overrides, today)])}>
          Add a date
        </AddButton>
      )}
      <p className="text-muted text-small">
        Dates and times are in {timezone || "your timezone"}. A date here replaces your usual hours
        for that day.
      </p>
    </div>
  );
}

const TimeRange = ({ hours, onChange }: { hours: Hours; onChange: (hours: Hours) => void }) => (
  <span className="flex items-center gap-2">
    <TextInput
      type="time"
      aria-label="From"
      className="w-28!"
      value={hours.start}
      onChange={(event) => onChange({ ...hours, start: event.target.value })}
    />
    <span className="text-second">to</span>
    <TextInput
      type="time"
      aria-label="To"
      className="w-28!"
      value={hours.end}
      onChange={(event) => onChange({ ...hours, end: event.target.value })}
    />
  </span>
);

export const AddButton = ({ onClick, children }: { onClick: () => void; children: string }) => (
  <span className="-ml-2">
    <Button variant="ghost" size="sm" icon={Plus} onClick={onClick}>
      {children}
    </Button>
  </span>
);

/**
 * Adds functions to each entry of a list that change or remove it. The key is the index, because entries have no ids.
 */
export function editableRows<T>(list: readonly T[], onChange: (list: T[]) => void) {
  return list.map((value, index) => ({
    key: index,
    value,
    change: (next: T) => onChange(list.with(index, next)),
    remove: () => onChange(list.toSpliced(index, 1)),
  }));
}
