/** The field behind all date fields: reads what the user types, and opens the calendar. */
import { addDays, startOfDay } from "date-fns";
import { Calendar } from "lucide-react";
import { Popover } from "radix-ui";
import { type FocusEvent, type KeyboardEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { DAY_MS } from "../../domain/durations.ts";
import { classes } from "./classes.ts";
import { atTime, DateTimePickerPanel, focusCalendar, timeOf } from "./date-time-picker.tsx";
import { isWholeDay } from "./dates.ts";
import { useHeldForm } from "./held-form.tsx";
import { TextInput } from "./input.tsx";
import { FLOAT_CLASS } from "./menu.tsx";
import { usePanelPosition } from "./panel-position.ts";
import { isSaveKey } from "./shortcut.ts";
import { readTypedDate, writeDate } from "./typed-date.ts";

export interface FieldProps {
  disabled?: boolean;
  placeholder?: string;
  className?: string;
  id?: string;
  "aria-label"?: string;
  "aria-describedby"?: string;
  "aria-invalid"?: boolean;
}

interface PickerFieldProps extends FieldProps {
  value: Date | null;
  onChange: (value: Date | null) => void;
  required?: boolean;
  dateOnly?: boolean;
  needsTime?: boolean;
  min?: Date | null;
  max?: Date | null;
  start?: Date | null;
  onUnclear?: (isInvalid: boolean) => void;
}

export function PickerField(props: PickerFieldProps) {
  const { value, onChange, onUnclear, required, dateOnly, needsTime, ...others } = props;
  const { min, max, start, className, ...input } = others;
  const [open, setOpen] = useState(false);
  /** Null while nothing is being typed. */
  const [typed, setTyped] = useState<string | null>(null);
  /** The text was still invalid when the user left the field or submitted the form. */
  const [showsError, setShowsError] = useState(false);
  const panel = useRef<HTMLDivElement>(null);

  const parsed = typed ? readTypedDate(typed, { hasDay: !dateOnly && value !== null }) : null;
  // If only a day was typed, keep the former time.
  const defaultTime = needsTime ? (value ? timeOf(value) : "09:00") : null;
  const time = dateOnly ? null : (parsed?.time ?? defaultTime);
  const parsedDay =
    parsed && (parsed.day ?? (time ? dayForTime(time, value, { start, min }) : null));
  const parsedValue = parsedDay && atTime(parsedDay, time);
  const isAllowed =
    parsedValue &&
    !(min && parsedValue < min) &&
    !(max && startOfDay(parsedValue) > startOfDay(max));
  const canApply = typed === "" ? !required : isAllowed;
  const invalidText = canApply ? "" : (typed?.trim() ?? "");
  const isInvalid = invalidText !== "";
  const { input: field } = useHeldForm(invalidText, () => {
    setShowsError(true);
    // Wait, because the click on "Save" closes an open panel first.
    setTimeout(show);
  });
  const { anchor, side, findSide } = usePanelPosition(field);
  useEffect(() => {
    onUnclear?.(isInvalid);
    return () => onUnclear?.(false);
  }, [onUnclear, isInvalid]);

  function show() {
    // Select the text, so that the next key replaces it.
    if (typed === null) field.current?.select();
    findSide();
    setOpen(true);
  }
  function apply() {
    if (typed !== null && canApply) onChange(parsedValue);
    setTyped(null);
  }
  /** Text that can't be used stays in the field, so that the user notices and can correct it. */
  function leave() {
    if (isInvalid) setShowsError(true);
    else apply();
  }
  const latestLeave = useRef(leave);
  latestLeave.current = leave;
  // Another field may set the date, as the payment terms of an invoice do. It replaces the text that was left here.
  useEffect(() => {
    if (showsError) setTyped(null);
  }, [value?.getTime()]);
  function close() {
    setTyped(null);
    setOpen(false);
  }
  function onBlur({ relatedTarget }: FocusEvent) {
    // The user can still change the date in the calendar.
    if (panel.current?.contains(relatedTarget)) return;
    if (isInvalid || !isSubmitButton(relatedTarget, field.current)) leave();
  }
  // Take the date on submit, not on blur: the form's height could change then, and the click would miss its button.
  useEffect(() => {
    const input = typed !== null && canApply ? field.current : null;
    const form = input?.form;
    const applyNow = () => flushSync(apply);
    const applyOnSaveKey = (event: globalThis.KeyboardEvent) => isSaveKey(event) && applyNow();
    form?.addEventListener("submit", applyNow);
    input?.addEventListener("keydown", applyOnSaveKey);
    return () => {
      form?.removeEventListener("submit", applyNow);
      input?.removeEventListener("keydown", applyOnSaveKey);
    };
  });
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "ArrowDown") {
      event.preventDefault();
      show();
      // Wait until the calendar is rendered.
      setTimeout(() => focusCalendar(panel.current));
    }
    if (typed === null) return;
    // Do this before the focus moves on, since the next field may be disabled without a date.
    if (event.key === "Tab" && canApply) apply();
    if (event.key !== "Enter") return;
    event.preventDefault();
    if (!canApply) {
      setShowsError(isInvalid);
      return field.current?.select();
    }
    apply();
    setOpen(false);
  }

  return (
    <Popover.Root open={open} onOpenChange={setOpen}>
      <Popover.Anchor virtualRef={anchor} />
      <span className={classes("relative block w-full min-w-0", className)}>
        <TextInput
          placeholder="Pick a date"
          {...input}
          ref={field}
          role="combobox"
          aria-haspopup="dialog"
          aria-expanded={open}
          autoComplete="off"
          value={typed ?? (value ? writeDate(value, needsTime || !isWholeDay(value)) : "")}
          aria-invalid={input["aria-invalid"] || (showsError && typed !== null) || undefined}
          onChange={({ target }) => {
            setTyped(target.value);
            setShowsError(false);
          }}
          // Clear the selection first. Otherwise the browser does so after the click, and undoes the one that `show`
          // makes.
          onPointerDown={({ currentTarget }) => currentTarget.setSelectionRange(0, 0)}
          onClick={show}
          onBlur={onBlur}
          onKeyDown={onKeyDown}
          className={classes("pr-8", open && "border-ink! shadow-focus")}
        />
        <Calendar
          size={14}
          className="pointer-events-none absolute inset-y-0 right-2.5 my-auto text-muted"
        />
      </span>
      <Popover.Portal>
        <Popover.Content
          ref={panel}
          side={side}
          align="start"
          sideOffset={side === "bottom" ? 4 : 8}
          collisionPadding={8}
          aria-label="Pick a date"
          className={classes(
            FLOAT_CLASS,
            "max-h-(--radix-popover-content-available-height) overflow-y-auto",
          )}
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            const focused = document.activeElement;
            if (focused === field.current || isSubmitButton(focused, field.current)) return;
            latestLeave.current();
            if (focused === document.body) field.current?.focus();
          }}
          onEscapeKeyDown={() => setTyped(null)}
          onInteractOutside={(event) => {
            if (event.target === field.current) event.preventDefault();
          }}
        >
          <DateTimePickerPanel
            value={isAllowed ? parsedValue : value}
            dateOnly={dateOnly}
            needsTime={needsTime}
            required={required}
            min={min}
            max={max}
            onCancel={close}
            onChange={(next) => {
              onChange(next);
              close();
            }}
          />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

const isSubmitButton = (target: Element | null, field: HTMLInputElement | null): boolean =>
  target instanceof HTMLButtonElement &&
  target.type === "submit" &&
  target.form?.contains(field) === true;

/**
 * Returns the day for a time that was typed alone: the field's own day, or the next one if that is too early. An end
 * within 24 hours is the next such time after the start, so that "5 pm" also corrects a mistaken "2 am".
 */
function dayForTime(
  time: string,
  value: Date | null,
  { start, min }: Pick<PickerFieldProps, "start" | "min">,
): Date {
  const isWithinDay = value && start && value.getTime() - start.getTime() < DAY_MS;
  const day = startOfDay((isWithinDay ? start : value) ?? start ?? new Date());
  const earliest = start ?? min;
  return earliest && atTime(day, time) < earliest ? addDays(day, 1) : day;
}
