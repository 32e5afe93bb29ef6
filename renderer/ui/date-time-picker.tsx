/** A calendar with an optional time of day. Local midnight means a day without a time. */
import { addDays, endOfDay, format, startOfDay } from "date-fns";
import { ChevronLeft, ChevronRight } from "lucide-react";
import { type ComponentProps, type KeyboardEvent, useState } from "react";
import { DayPicker } from "react-day-picker";
import { buttonClass, PrimaryButton, SecondaryButton } from "./button.tsx";
import { Checkbox } from "./choice.tsx";
import { classes } from "./classes.ts";
import { isWholeDay } from "./dates.ts";
import { TextInput } from "./input.tsx";
import { ChipButton } from "./pill.tsx";

const TIME_PRESETS = ["09:00", "12:00", "13:00", "15:00", "17:00"];

interface DateTimePickerPanelProps {
  value: Date | null;
  onChange: (value: Date | null) => void;
  onCancel: () => void;
  /** Without the time row. */
  dateOnly?: boolean;
  /** A day without a time isn't enough. */
  needsTime?: boolean;
  /** Can't be cleared. */
  required?: boolean;
  /** The earliest time and the last day that can be chosen. */
  min?: Date | null;
  max?: Date | null;
  /** The buttons' labels, if choosing a date starts an action at once. Hides "Clear". */
  action?: { apply: string; cancel: string };
}

export function DateTimePickerPanel(props: DateTimePickerPanelProps) {
  const { value, onChange, onCancel, dateOnly = false, needsTime, min, max, action } = props;
  const hasTime = (date: Date | null) => !dateOnly && (needsTime || !date || !isWholeDay(date));
  const [given, setGiven] = useState(value);
  const [pending, setPending] = useState(value);
  const [month, setMonth] = useState(value ?? new Date());
  const [time, setTime] = useState(value ? timeOf(value) : "09:00");
  const [withTime, setWithTime] = useState(hasTime(value));
  if (given?.getTime() !== value?.getTime()) {
    setGiven(value);
    setPending(value);
    if (value) {
      setMonth(value);
      setTime(timeOf(value));
      setWithTime(hasTime(value));
    }
  }

  function switchTime(on: boolean) {
    setWithTime(on);
    if (pending) setPending(atTime(pending, on ? time : null));
  }
  function changeTime(next: string) {
    setTime(next);
    if (pending) setPending(atTime(pending, next));
  }
  function pickDay(day: Date) {
    setPending(atTime(day, withTime ? time : null));
    setMonth(day);
  }
  const isTooEarly = Boolean(min && pending && pending < min);
  const isOutside = (day: Date) =>
    Boolean((min && endOfDay(day) < min) || (max && startOfDay(day) > max));

  function apply() {
    if (pending && !isTooEarly) onChange(pending);
  }
  /** Enter applies the date, because the button is many Tab stops away. */
  function onKeyDown(event: KeyboardEvent) {
    const isTime = event.target instanceof HTMLInputElement && event.target.type === "time";
    const isDone = isTime || isChosenDay(event.target) || event.ctrlKey || event.metaKey;
    if (event.key !== "Enter" || !isDone) return;
    event.preventDefault();
    event.stopPropagation();
    apply();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: everything inside also works without these shortcuts
    <div
      onKeyDown={onKeyDown}
      onDoubleClick={({ target }) => isChosenDay(target) && apply()}
      className="flex w-72.5 flex-col gap-3 px-3 pt-3"
    >
      <div className="flex gap-1.5">
        {QUICK_DAYS.map(({ label, days }) => {
          const day = addDays(startOfDay(new Date()), days);
          return (
            <QuickDateChip key={label} disabled={isOutside(day)} onClick={() => pickDay(day)}>
              {label}
            </QuickDateChip>
          );
        })}
      </div>
      <DayPicker
        {...CALENDAR}
        month={month}
        onMonthChange={setMonth}
        {...yearsAround(pending)}
        disabled={isOutside}
        selected={pending ?? undefined}
        onSelect={pickDay}
      />
      {!dateOnly && (
        <div className="flex flex-col gap-2">
          <div className="flex h-8.5 items-center justify-between">
            {needsTime ? (
              "Time"
            ) : (
              <Checkbox checked={withTime} onChange={switchTime} label="Set time" />
            )}
            {withTime && (
              <TextInput
                type="time"
                aria-label="Time"
                value={time}
                onChange={(event) => changeTime(event.target.value)}
                className="w-28!"
              />
            )}
          </div>
          {isTooEarly && (
            <p role="alert" className="text-small text-warning">
              Choose a later time.
            </p>
          )}
          {withTime && pending && time && timeOf(pending) !== time && (
            <p role="alert" className="text-small text-warning">
              The clocks skip {time} on this day. It becomes {timeOf(pending)}.
            </p>
          )}
          {withTime && (
            <div className="flex justify-between">
              {TIME_PRESETS.map((preset) => (
                <ChipButton
                  key={preset}
                  active={preset === time}
                  onClick={() => changeTime(preset)}
                >
                  {preset}
                </ChipButton>
              ))}
            </div>
          )}
        </div>
      )}
      <div className="sticky -bottom-1 flex items-center gap-2 border-line border-t bg-float py-3">
        {!action && !props.required && (
          <button
            type="button"
            className={classes(buttonClass("ghost", "sm"), "mr-auto")}
            onClick={() => {
              onChange(null);
              onCancel();
            }}
          >
            Clear
          </button>
        )}
        <SecondaryButton
          size="sm"
          onClick={onCancel}
          className={classes((action || props.required) && "mr-auto")}
        >
          {action?.cancel ?? "Cancel"}
        </SecondaryButton>
        <PrimaryButton size="sm" type="button" disabled={!pending || isTooEarly} onClick={apply}>
          {action?.apply ?? "Apply"}
        </PrimaryButton>
      </div>
    </div>
  );
}

const QUICK_DAYS = [
  { label: "Today", days: 0 },
  { label: "Tomorrow", days: 1 },
  { label: "+1 week", days: 7 },
];

function QuickDateChip({ className, ...button }: ComponentProps<"button">) {
  return (
    <button
      type="button"
      {...button}
      className={classes(
        "h-6.5 rounded-full border border-edge px-2.5 font-medium text-second text-small not-disabled:hover:border-edge-strong not-disabled:hover:text-ink disabled:opacity-40",
        className,
      )}
    />
  );
}

const isChosenDay = (target: EventTarget) =>
  target instanceof Element && target.closest('[role="gridcell"][aria-selected="true"]') !== null;

/** Focuses the day from which the arrow keys move on. */
export const focusCalendar = (panel: HTMLElement | null) =>
  panel?.querySelector<HTMLElement>('[role="gridcell"] [tabindex="0"]')?.focus();

/** Five years before and after now, and more if the chosen day needs it. */
function yearsAround(chosen: Date | null) {
  const now = new Date().getFullYear();
  const year = chosen?.getFullYear() ?? now;
  return {
    startMonth: new Date(Math.min(now - 5, year), 0),
    endMonth: new Date(Math.max(now + 5, year), 11),
  };
}

const CALENDAR = {
  mode: "single",
  // A click on the chosen day doesn't clear it.
  required: true,
  showOutsideDays: true,
  weekStartsOn: 0,
  captionLayout: "dropdown",
  components: {
    Chevron: ({ orientation }: { orientation?: string }) =>
      orientation === "left" ? <ChevronLeft size={16} /> : <ChevronRight size={16} />,
  },
  classNames: {
    months: "relative",
    month_caption: "flex h-7 items-center px-8",
    dropdowns: "mx-auto flex gap-1",
    dropdown_root: "relative",
    dropdown: "hv-select h-7 rounded-sm border-0 pl-2 font-semibold hover:bg-fill",
    caption_label: "hidden",
    nav: "absolute inset-x-0 top-0 flex justify-between",
    button_previous: "flex size-7 items-center justify-center rounded-md text-second hover:bg-fill",
    button_next: "flex size-7 items-center justify-center rounded-md text-second hover:bg-fill",
    month_grid: "mt-2 w-full border-collapse",
    weekday: "h-6 font-normal text-muted text-small",
    day: "p-0 text-center",
    day_button: "size-8 rounded-md hover:bg-fill disabled:opacity-40",
    today: "font-semibold text-accent-ink",
    outside: "text-muted",
    selected: "*:bg-accent! *:font-semibold *:text-on-accent",
  },
} as const;

export const timeOf = (date: Date) => format(date, "HH:mm");

/** Sets the time ("HH:mm"), or midnight for null. */
export function atTime(day: Date, time: string | null): Date {
  if (time === null) return startOfDay(day);
  const [hours = 0, minutes = 0] = time.split(":").map((part) => Number.parseInt(part, 10) || 0);
  return new Date(new Date(day).setHours(hours, minutes, 0, 0));
}
