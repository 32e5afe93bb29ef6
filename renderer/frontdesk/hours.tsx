/** When calls ring the user first, day by day. */
import { useState } from "react";
import type { FrontdeskHours, FrontdeskModeSettings } from "../../domain/api/frontdesk.ts";
import { PrimaryButton } from "../ui/button.tsx";
import { Checkbox } from "../ui/choice.tsx";
import { classes } from "../ui/classes.ts";
import { TextInput } from "../ui/input.tsx";

const WEEKDAYS = [
  ["1", "Mon"],
  ["2", "Tue"],
  ["3", "Wed"],
  ["4", "Thu"],
  ["5", "Fri"],
  ["6", "Sat"],
  ["0", "Sun"],
] as const;

export const HoursSummary = ({ hours, timezone }: { hours: FrontdeskHours; timezone: string }) => (
  <ul className="grid grid-cols-2 gap-1.5 text-small max-xl:grid-cols-4 max-md:grid-cols-2">
    {WEEKDAYS.map(([key, label]) => {
      const ranges = hours.days[key] ?? [];
      return (
        <li key={key} className="flex gap-2 rounded-sm bg-fill px-2 py-1">
          <span className="font-medium">{label}</span>
          <span className={classes(ranges.length === 0 && "text-muted")}>
            {ranges.map(([start, end]) => `${start}–${end}`).join(", ") || "—"}
          </span>
        </li>
      );
    })}
    <li className="truncate px-2 py-1 text-muted">{timezone}</li>
  </ul>
);

interface Day {
  isOn: boolean;
  start: string;
  end: string;
}

interface HoursEditorProps {
  settings: FrontdeskModeSettings;
  isSaving: boolean;
  onSave: (hours: FrontdeskHours | null) => void;
}

export function HoursEditor({ settings, isSaving, onSave }: HoursEditorProps) {
  const [days, setDays] = useState<Record<string, Day>>(() =>
    Object.fromEntries(
      WEEKDAYS.map(([key]) => {
        const [first] = settings.hours?.days[key] ?? [];
        const [start, end] = first ?? ["09:00", "17:00"];
        return [key, { isOn: first !== undefined, start, end }];
      }),
    ),
  );
  const open = Object.entries(days).filter(([, { isOn }]) => isOn);
  const isBackwards = open.some(([, { start, end }]) => !start || !end || start >= end);
  const edit = (key: string, change: Partial<Day>) =>
    setDays((now) => ({ ...now, [key]: { ...(now[key] as Day), ...change } }));

  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        const chosen = open.map(([key, { start, end }]) => [key, [[start, end]]]);
        onSave(open.length > 0 ? { days: Object.fromEntries(chosen) } : null);
      }}
    >
      {WEEKDAYS.map(([key, label]) => {
        const { isOn, start, end } = days[key] as Day;
        return (
          <div key={key} className="flex h-8.5 items-center gap-2">
            <Checkbox
              label={label}
              checked={isOn}
              onChange={(on) => edit(key, { isOn: on })}
              className="w-16 shrink-0"
            />
            {(["start", "end"] as const).map((edge) => (
              <TextInput
                key={edge}
                type="time"
                aria-label={`${label}, ${edge === "start" ? "from" : "to"}`}
                disabled={!isOn}
                value={edge === "start" ? start : end}
                onChange={({ target }) => edit(key, { [edge]: target.value })}
                className="h-7! max-w-30 px-1.5!"
              />
            ))}
          </div>
        );
      })}
      {isBackwards && (
        <p role="alert" className="mt-1 text-danger text-small">
          Each day has to begin before it ends.
        </p>
      )}
      <div className="mt-3 flex flex-wrap items-center gap-3">
        <PrimaryButton size="sm" disabled={isBackwards} loading={isSaving}>
          Save hours
        </PrimaryButton>
        <span className="text-muted text-small">Times are in {settings.timezone}.</span>
      </div>
    </form>
  );
}
