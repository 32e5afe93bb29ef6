import { useState } from "react";
import type { StepConfig, StopIf } from "../../../domain/api/workflows.ts";
import {
  CLEAR_WAIT_UNTIL,
  formatDelaySeconds,
  isShortWait,
  secondsOf,
  splitDelaySeconds,
  type WaitUnit,
} from "../../../domain/workflows/waits.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { VariableTextInput } from "../editor/variable-input.tsx";
import type { StepFormProps } from "./form-props.ts";

type Mode = "length" | "time" | "date";

const MODES: Record<Mode, string> = {
  length: "Wait for a length of time",
  time: "Wait until a time of day",
  date: "Wait until a date",
};

/** If `until_date` is empty, the user hasn't picked the date yet. */
function modeOf({ until_date, until_time }: StepConfig): Mode {
  if (until_date != null) return "date";
  return until_time ? "time" : "length";
}

const DAY_SECONDS = 86_400;
const USUAL_TIME = "09:00";

function configFor(mode: Mode, { delay_seconds, until_time }: StepConfig): Partial<StepConfig> {
  if (mode === "length")
    return { ...CLEAR_WAIT_UNTIL, delay_seconds: delay_seconds || DAY_SECONDS };
  const time = { delay_seconds: null, until_time: until_time || USUAL_TIME };
  if (mode === "time") return { ...CLEAR_WAIT_UNTIL, ...time };
  return { ...time, until_date: "", until_offset_days: 0 };
}

export function WaitStepEditor(props: StepFormProps) {
  const { step, onConfig, isNested } = props;
  const { config } = step;
  const mode = modeOf(config);
  return (
    <div className="flex flex-col gap-3">
      <div className="flex flex-wrap items-center gap-2">
        <SelectInput
          aria-label="How long"
          value={mode}
          onChange={({ target }) => onConfig(configFor(target.value as Mode, config))}
          className="w-60!"
        >
          {Object.entries(MODES).map(([value, label]) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </SelectInput>
        {mode === "length" && <Length {...props} />}
        {mode === "time" && (
          <>
            <span className="text-second">Until the next</span>
            <TimeOfDay {...props} />
          </>
        )}
      </div>
      {mode === "date" && <UntilDate {...props} />}
      <p className="text-muted text-small">{isNested ? NESTED_NOTE : NOTES[mode]}</p>
      {!isNested && <Stops {...props} />}
    </div>
  );
}

const NESTED_NOTE =
  "Inside a branch a wait takes 60 seconds at most. Put longer ones at the top level of the workflow.";

const NOTES: Record<Mode, string> = {
  length:
    'Delays up to 60 seconds sleep inline. Longer waits park the run and resume by themselves — a "3 day" wait wakes up within about a minute of the deadline.',
  time: "In your account's timezone: later today if it hasn't come yet, otherwise tomorrow.",
  date: "A fixed date, or a date field from the record (pick one with + Variable). In your account's timezone. A date that has already passed carries straight on; a contact with no date in that field stops the run there, shown as skipped.",
};

const UNITS: WaitUnit[] = ["seconds", "minutes", "hours", "days"];

function Length({ step, onConfig, isNested }: StepFormProps) {
  const seconds = step.config.delay_seconds ?? 0;
  /** The text as typed, so that "60 minutes" doesn't become "1 hour" while the user types. */
  const [typed, setTyped] = useState<{ value: string; unit: WaitUnit } | null>(null);
  const { value, unit } = typed ?? shownLength(seconds, isNested);
  const wait = (count: number, of: WaitUnit) =>
    onConfig({ ...CLEAR_WAIT_UNTIL, delay_seconds: secondsOf(count, of) });
  return (
    <>
      <TextInput
        aria-label="Length"
        type="number"
        min={0}
        value={value}
        onChange={({ target }) => {
          setTyped({ value: target.value, unit });
          wait(Number(target.value), unit);
        }}
        onBlur={() => setTyped(null)}
        className="w-20!"
      />
      <SelectInput
        aria-label="Unit"
        value={unit}
        onChange={({ target }) => wait(Number(value), target.value as WaitUnit)}
        className="w-28!"
      >
        {UNITS.map((option) => (
          <option key={option}>{option}</option>
        ))}
      </SelectInput>
      <span className="text-muted">= {formatDelaySeconds(seconds)}</span>
    </>
  );
}

/** Inside a branch only seconds are allowed, so an empty wait is shown in seconds. */
const shownLength = (
  seconds: number,
  isNested = false,
): { value: string | number; unit: WaitUnit } =>
  isNested && seconds === 0 ? { value: 0, unit: "seconds" } : splitDelaySeconds(seconds);

const TimeOfDay = ({ step, onConfig }: StepFormProps) => (
  <TextInput
    aria-label="Time"
    type="time"
    value={step.config.until_time || USUAL_TIME}
    onChange={({ target }) => onConfig({ until_time: target.value || USUAL_TIME })}
    className="w-28!"
  />
);

const SIDES = { on: "On the day", before: "days before", after: "days after" };

function UntilDate(props: StepFormProps) {
  const { step, onConfig, priorSteps } = props;
  const offset = step.config.until_offset_days ?? 0;
  const side = offset === 0 ? "on" : offset < 0 ? "before" : "after";
  const days = Math.abs(offset) || 1;
  const move = (to: string, by: number) =>
    onConfig({ until_offset_days: to === "on" ? 0 : to === "before" ? -by : by });
  return (
    <div className="flex flex-wrap items-end gap-2">
      <VariableTextInput
        label="Date"
        placeholder="2026-11-03 or {{contact.cf.renewal_date}}"
        value={step.config.until_date ?? ""}
        onChange={(until_date) => onConfig({ until_date })}
        priorSteps={priorSteps}
        className="min-w-60 flex-1"
      />
      {side !== "on" && (
        <TextInput
          aria-label="Days"
          type="number"
          min={1}
          max={365}
          value={days}
          onChange={({ target }) => move(side, Math.min(365, Number(target.value) || 1))}
          className="w-18!"
        />
      )}
      <SelectInput
        aria-label="Before or after"
        value={side}
        onChange={({ target }) => move(target.value, days)}
        className="w-32!"
      >
        {Object.entries(SIDES).map(([value, label]) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </SelectInput>
      <span className="flex h-8.5 items-center text-second">at</span>
      <TimeOfDay {...props} />
    </div>
  );
}

const STOPS: Record<keyof StopIf, string> = {
  reply: "Replied — a text or an email from them since the run started",
  meeting: "Booked a meeting",
  optout: "Opted out — texted STOP or unsubscribed",
};

function Stops({ step: { config }, onConfig }: StepFormProps) {
  const isShort = isShortWait(config);
  return (
    <fieldset className="flex flex-col items-start gap-1.5">
      <legend className="mb-1.5 font-medium text-second text-small">
        Stop the run instead if, by the time the wait is over, the contact has…
      </legend>
      {Object.entries(STOPS).map(([key, label]) => (
        <Checkbox
          key={key}
          label={label}
          disabled={isShort}
          checked={config.stop_if?.[key as keyof StopIf] === true}
          onChange={(isOn) => onConfig({ stop_if: { ...config.stop_if, [key]: isOn } })}
        />
      ))}
      <p className="text-muted text-small">
        {isShort
          ? "Needs a wait longer than a minute — shorter waits run inline and never look at the contact again."
          : "Checked once, when the wait ends. A stopped run shows as skipped with the reason."}
      </p>
    </fieldset>
  );
}
