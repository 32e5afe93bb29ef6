/** Shows and edits the hours in which calls ring the user first. */
import type { FormEvent } from "react";
import { toast } from "sonner";
import type { FrontdeskHours, FrontdeskModeSettings } from "../../domain/api/frontdesk.ts";
import { apiClient } from "../api/client.ts";
import { TheirChanges } from "../records/form/their-changes.tsx";
import { useSharedForm } from "../records/form/use-shared-form.ts";
import { PrimaryButton } from "../ui/button.tsx";
import { Checkbox } from "../ui/choice.tsx";
import { classes } from "../ui/classes.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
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

type Days = Record<string, Day>;

const daysOf = ({ hours }: FrontdeskModeSettings): Days =>
  Object.fromEntries(
    WEEKDAYS.map(([key]) => {
      const [first] = hours?.days[key] ?? [];
      const [start, end] = first ?? ["09:00", "17:00"];
      return [key, { isOn: first !== undefined, start, end }];
    }),
  );

const openDays = (days: Days) => Object.entries(days).filter(([, { isOn }]) => isOn);

function hoursOf(days: Days): { hours: FrontdeskHours | null } {
  const open = openDays(days).map(([key, { start, end }]) => [key, [[start, end]]]);
  return { hours: open.length > 0 ? { days: Object.fromEntries(open) } : null };
}

interface HoursEditorProps {
  settings: FrontdeskModeSettings;
  onSaved: (settings: FrontdeskModeSettings) => void;
}

export function HoursEditor({ settings, onSaved }: HoursEditorProps) {
  const { get, update } = apiClient.frontdeskSettings;
  const form = useSharedForm({
    name: "frontdesk hours",
    start: daysOf(settings),
    read: async () => daysOf(await get()),
  });
  const { values: days } = form;
  const hasInvalidDay = openDays(days).some(
    ([, { start, end }]) => !start || !end || start === end,
  );
  const edit = (key: string, change: Partial<Day>) =>
    form.set((now) => ({ [key]: { ...(now[key] as Day), ...change } }));

  async function save(event: FormEvent) {
    event.preventDefault();
    try {
      const saved = await form.save(hoursOf, update, daysOf);
      if (saved) {
        onSaved(saved);
        toast.success(
          saved.hours ? "Hours saved." : "Hours cleared — Frontdesk answers everything.",
        );
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save hours."));
    }
  }

  return (
    <form onSubmit={save}>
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
      {hasInvalidDay && (
        <p role="alert" className="mt-1 text-danger text-small">
          Each day needs a time at which it begins, and another at which it ends.
        </p>
      )}
      <TheirChanges form={form} />
      <div className="mt-3 flex flex-wrap items-center gap-3">
        <PrimaryButton size="sm" disabled={hasInvalidDay} loading={form.isSaving}>
          Save hours
        </PrimaryButton>
        <span className="text-muted text-small">
          Times are in {settings.timezone}. What ends before it begins ends the next day.
        </span>
      </div>
    </form>
  );
}
