/** Edits the days and hours in which automated messages may be sent. */
import type { SendWindow } from "../../../domain/due-times.ts";
import { hasOpenHours } from "../../../domain/due-times.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { ChoiceTray } from "../../ui/tray.tsx";

const WEEKDAYS = [
  { value: 1, label: "Mon" },
  { value: 2, label: "Tue" },
  { value: 3, label: "Wed" },
  { value: 4, label: "Thu" },
  { value: 5, label: "Fri" },
  { value: 6, label: "Sat" },
  { value: 0, label: "Sun" },
];

const DEFAULT_WINDOW: SendWindow = { days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 };

interface QuietHoursEditorProps {
  /** Null means any time. */
  value: SendWindow | null;
  onChange: (value: SendWindow | null) => void;
}

export function QuietHoursEditor({ value, onChange }: QuietHoursEditorProps) {
  return (
    <div>
      <Checkbox
        checked={value !== null}
        onChange={(isOn) => onChange(isOn ? DEFAULT_WINDOW : null)}
        label={
          <>
            <span className="mr-3 font-medium">Only send during set hours</span>
            <span className="inline-block text-second text-small">
              Anything due outside the window waits for the next open hour. Nothing is skipped or
              failed.
            </span>
          </>
        }
      />
      {value && (
        <div className="mt-2 ml-6 flex flex-wrap items-center gap-x-5 gap-y-2">
          <WeekdayTray
            value={value.days}
            onChange={(days) => days.length > 0 && onChange({ ...value, days })}
          />
          <span className="flex flex-wrap items-center gap-2 text-second">
            Between
            <HourSelect
              label="From"
              first={0}
              value={value.start_hour}
              onChange={(start_hour) => onChange({ ...value, start_hour })}
            />
            and
            <HourSelect
              label="Until"
              first={1}
              value={value.end_hour}
              onChange={(end_hour) => onChange({ ...value, end_hour })}
            />
            your local time
          </span>
          {!hasOpenHours(value) && (
            <p role="alert" className="w-full text-danger text-small">
              The end hour has to be after the start hour.
            </p>
          )}
        </div>
      )}
    </div>
  );
}

interface WeekdayTrayProps {
  /** Sorted, from 0 for Sunday to 6. */
  value: readonly number[];
  onChange: (days: number[]) => void;
}

export const WeekdayTray = ({ onChange, ...tray }: WeekdayTrayProps) => (
  <ChoiceTray
    {...tray}
    aria-label="Days"
    options={WEEKDAYS}
    onChange={(days) => onChange(days.toSorted((a, b) => a - b))}
  />
);

interface HourSelectProps {
  label: string;
  /** The first of the 24 hours to choose from. */
  first: number;
  value: number;
  onChange: (hour: number) => void;
}

const HourSelect = ({ label, first, value, onChange }: HourSelectProps) => (
  <SelectInput
    aria-label={label}
    value={value}
    onChange={({ target }) => onChange(Number(target.value))}
    className="h-7! w-20!"
  >
    {Array.from({ length: 24 }, (_, hour) => (
      <option key={hour} value={hour + first}>
        {hourLabel(hour + first)}
      </option>
    ))}
  </SelectInput>
);

function hourLabel(hour: number): string {
  if (hour === 24) return "midnight";
  if (hour === 12) return "noon";
  return `${hour % 12 || 12}${hour < 12 ? "am" : "pm"}`;
}
