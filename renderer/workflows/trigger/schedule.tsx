import { format } from "date-fns";
import type { ScheduleConfig } from "../../../domain/api/workflows.ts";
import { validateScheduleConfig } from "../../../domain/workflows/schedule.ts";
import { apiClient } from "../../api/client.ts";
import { WeekdayTray } from "../../records/messages/quiet-hours.tsx";
import { TimeZonePicker } from "../../settings/index.ts";
import { DateTimeField } from "../../ui/date-time-field.tsx";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";
import { formatRunTime } from "../times.ts";
import { RunForTagsPicker } from "./run-for-tags.tsx";

interface ScheduleProps {
  config: ScheduleConfig;
  onChange: (config: ScheduleConfig) => void;
}

const REPEATS: Record<ScheduleConfig["recurrence"], string> = {
  one_time: "Once",
  hourly: "Every hour",
  daily: "Every day",
  weekly: "Every week",
};

export function ScheduleTriggerEditor({ config, onChange }: ScheduleProps) {
  const { recurrence, run_at, time_of_day, minute_of_hour, days_of_week, timezone } = config;
  const change = (changes: Partial<ScheduleConfig>) => onChange({ ...config, ...changes });
  return (
    <div className="flex flex-col gap-3">
      <div className="grid grid-cols-2 gap-3">
        <FormField label="Repeat">
          <SelectInput
            value={recurrence}
            onChange={({ target }) =>
              change({ recurrence: target.value as ScheduleConfig["recurrence"] })
            }
          >
            {Object.entries(REPEATS).map(([value, label]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </SelectInput>
        </FormField>
        {(recurrence === "daily" || recurrence === "weekly") && (
          <FormField label="Time of day">
            <TextInput
              type="time"
              value={time_of_day ?? ""}
              onChange={({ target }) => change({ time_of_day: target.value })}
            />
          </FormField>
        )}
        {recurrence === "hourly" && (
          <FormField label="Minute of hour">
            <TextInput
              type="number"
              min={0}
              max={59}
              value={minute_of_hour ?? ""}
              placeholder="0"
              onChange={({ target }) => change({ minute_of_hour: minuteOf(target.value) })}
            />
          </FormField>
        )}
      </div>
      {recurrence === "one_time" && (
        <FormField label="When" hint="Pick the date and time the workflow should fire once.">
          <DateTimeField
            needsTime
            // `run_at` is a local time in the chosen time zone, so it is shown without conversion.
            value={run_at ? new Date(run_at).toISOString() : null}
            onChange={(at) => change({ run_at: at && format(at, "yyyy-MM-dd'T'HH:mm") })}
          />
        </FormField>
      )}
      {recurrence === "weekly" && (
        <FormField label="Days">
          <div>
            <WeekdayTray
              value={days_of_week ?? []}
              onChange={(days) => change({ days_of_week: days })}
            />
          </div>
        </FormField>
      )}
      {recurrence !== "hourly" && (
        <FormField label="Timezone">
          <TimeZonePicker
            value={timezone || "UTC"}
            onChange={(zone) => change({ timezone: zone })}
          />
        </FormField>
      )}
      <NextRuns config={config} />
      <RunForTagsPicker
        value={config.audience?.tags ?? null}
        onChange={(tags) => change({ audience: tags && { tags } })}
      />
    </div>
  );
}

const minuteOf = (text: string) =>
  text === "" ? null : Math.min(59, Math.max(0, Math.round(Number(text))));

const MAX_SHOWN = 4;

function NextRuns({ config }: { config: ScheduleConfig }) {
  const debouncedConfig = useDebounced(JSON.stringify(config), 250);
  const fires = useLoad(
    async () => {
      const schedule = JSON.parse(debouncedConfig) as ScheduleConfig;
      return validateScheduleConfig(schedule) ? [] : apiClient.workflows.previewSchedule(schedule);
    },
    [debouncedConfig],
    { keep: true },
  );
  const missing = validateScheduleConfig(config);
  const isCurrent =
    debouncedConfig === JSON.stringify(config) && fires.state === "loaded" && !fires.refreshing;
  const error = fires.state === "loading" ? null : fires.error;
  if (error) return <p className="text-danger text-small">{error}</p>;
  if (missing) return <p className="text-muted text-small">{missing}</p>;
  if (!isCurrent) return <p className="text-muted text-small">Computing next run…</p>;
  return (
    <p className="text-second text-small">
      {fires.value.length > 0
        ? `Next runs: ${fires.value.slice(0, MAX_SHOWN).map(formatRunTime).join(" · ")}`
        : "That time has passed, so it won't run."}
    </p>
  );
}
