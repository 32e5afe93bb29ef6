/** The date fields: typed into, or chosen in the calendar that opens beside them. */
import { format, parse, startOfDay } from "date-fns";
import { Calendar } from "lucide-react";
import { Popover } from "radix-ui";
import {
  type FocusEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { classes } from "./classes.ts";
import { atTime, DateTimePickerPanel, focusCalendar, timeOf } from "./date-time-picker.tsx";
import { isWholeDay } from "./dates.ts";
import { useHeldForm } from "./held-form.tsx";
import { TextInput } from "./input.tsx";
import { FLOAT_CLASS } from "./menu.tsx";
import { readTypedDate } from "./typed-date.ts";

interface FieldProps {
  disabled?: boolean;
  placeholder?: string;
  /** Sizes the whole. */
  className?: string;
  id?: string;
  "aria-label"?: string;
  "aria-describedby"?: string;
  "aria-invalid"?: boolean;
}

interface DateFieldProps extends FieldProps {
  /** `YYYY-MM-DD`, or empty. */
  value: string;
  onChange: (day: string) => void;
  /** Can't be emptied. */
  required?: boolean;
  /** The first and the last day that can be chosen. */
  min?: string;
  max?: string;
}

/** A day. */
export function DateField({ value, onChange, min, max, ...field }: DateFieldProps) {
  return (
    <PickerField
      {...field}
      dateOnly
      value={dayOf(value)}
      min={dayOf(min)}
      max={dayOf(max)}
      onChange={(day) => onChange(day ? format(day, "yyyy-MM-dd") : "")}
    />
  );
}

interface DateTimeFieldProps extends FieldProps {
  /** An instant as ISO text; local midnight stands for the day alone. */
  value: string | null;
  onChange: (value: string | null) => void;
  /** A day alone isn't enough. */
  needsTime?: boolean;
  /** The first moment that can be chosen. */
  min?: Date;
  /** Told whether something stands there that can't be taken: nothing may go out at once where a time was meant. */
  onUnclear?: (isUnclear: boolean) => void;
}

/** A day and, if wanted, its time. */
export function DateTimeField({ value, onChange, ...field }: DateTimeFieldProps) {
  const date = value ? new Date(value) : null;
  return (
    <PickerField
      {...field}
      value={date && !Number.isNaN(date.getTime()) ? date : null}
      onChange={(next) => onChange(next?.toISOString() ?? null)}
    />
  );
}

interface PickerFieldProps extends FieldProps {
  value: Date | null;
  onChange: (value: Date | null) => void;
  required?: boolean;
  dateOnly?: boolean;
  needsTime?: boolean;
  min?: Date | null;
  max?: Date | null;
  onUnclear?: (isUnclear: boolean) => void;
}

function PickerField(props: PickerFieldProps) {
  const { value, onChange, onUnclear, required, dateOnly, needsTime, min, max, ...others } = props;
  const { className, ...input } = others;
  const [open, setOpen] = useState(false);
  /** Null while nothing is being typed. */
  const [typed, setTyped] = useState<string | null>(null);
  /** What was typed could not be taken when the field was left, or its form sent. */
  const [isRefused, setRefused] = useState(false);
  const panel = useRef<HTMLDivElement>(null);

  const read = typed ? readTypedDate(typed) : null;
  // Where a day alone isn't enough, the time that stood there goes on to hold.
  const otherwise = needsTime ? (value ? timeOf(value) : "09:00") : null;
  const time = dateOnly ? null : (read?.time ?? otherwise);
  const readValue = read && atTime(read.day, time);
  const isAllowed =
    readValue && !(min && readValue < min) && !(max && startOfDay(readValue) > startOfDay(max));
  const canTake = typed === "" ? !required : isAllowed;
  const unclear = canTake ? "" : (typed?.trim() ?? "");
  const isUnclear = unclear !== "";
  const { input: field } = useHeldForm(unclear, () => {
    setRefused(true);
    show();
  });
  const { anchor, side, findSide } = usePlace(field);
  useEffect(() => {
    onUnclear?.(isUnclear);
    return () => onUnclear?.(false);
  }, [onUnclear, isUnclear]);

  function show() {
    // What is typed next takes the place of the whole.
    if (typed === null) field.current?.select();
    findSide();
    setOpen(true);
  }
  function take() {
    if (typed !== null && canTake) onChange(readValue);
    setTyped(null);
  }
  function close() {
    setTyped(null);
    setOpen(false);
  }
  function onBlur({ relatedTarget }: FocusEvent) {
    // There the typed day can still be changed or dropped.
    if (panel.current?.contains(relatedTarget)) return;
    const isSending = sends(relatedTarget, field.current);
    // Where no other day comes back in its place, it would vanish unseen.
    if (isUnclear && (!value || isSending)) setRefused(true);
    else if (!isSending) take();
  }
  // Taken before that, it could change the form's height, and the press would miss its button.
  useEffect(() => {
    const form = typed !== null && canTake ? field.current?.form : null;
    const takeAlong = () => flushSync(take);
    form?.addEventListener("submit", takeAlong);
    return () => form?.removeEventListener("submit", takeAlong);
  });
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "ArrowDown") {
      event.preventDefault();
      show();
      // Once it is drawn.
      setTimeout(() => focusCalendar(panel.current));
    }
    if (typed === null) return;
    // Before the focus moves on, as the next field may be open only once there is a day.
    if (event.key === "Tab" && canTake) take();
    if (event.key !== "Enter") return;
    event.preventDefault();
    if (!canTake) return field.current?.select();
    take();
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
          value={typed ?? (value ? pickedDateLabel(value, needsTime) : "")}
          aria-invalid={input["aria-invalid"] || (isRefused && typed !== null) || undefined}
          onChange={({ target }) => {
            setTyped(target.value);
            setRefused(false);
          }}
          // A press into what is selected would end the selection after the click.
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
            if (focused === field.current || sends(focused, field.current)) return;
            if (!isRefused) setTyped(null);
            if (focused === document.body) field.current?.focus();
          }}
          onEscapeKeyDown={() => setTyped(null)}
          onInteractOutside={(event) => {
            if (event.target === field.current) event.preventDefault();
          }}
        >
          <DateTimePickerPanel
            value={isAllowed ? readValue : value}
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

/** Whether it is the button that sends the form around the field. */
const sends = (target: Element | null, field: HTMLInputElement | null): boolean =>
  target instanceof HTMLButtonElement &&
  target.type === "submit" &&
  target.form?.contains(field) === true;

/** The panel's width with its distance from the dialog and from the window's edge. */
const ROOM = 314;

/** Beside its dialog where there is room, so that the rest of the form stays in sight; else below the field. */
function usePlace(field: RefObject<HTMLInputElement | null>) {
  const [side, setSide] = useState<"left" | "right" | "bottom">("bottom");
  const dialog = () => field.current?.closest('[role="dialog"]')?.getBoundingClientRect();
  const place = useRef({
    /** Beside a dialog: as wide as that, as high as the field. */
    getBoundingClientRect() {
      const own = field.current?.getBoundingClientRect() ?? new DOMRect();
      const around = dialog();
      if (!around || around.left < ROOM) return own;
      return new DOMRect(around.left, own.top, around.width, own.height);
    },
    /** What scrolls it, moves the panel too. */
    get contextElement() {
      return field.current ?? undefined;
    },
  });
  function findSide() {
    const around = dialog();
    const own = field.current?.getBoundingClientRect();
    if (!own || !around || around.left < ROOM) return setSide("bottom");
    const isRight = own.left + own.width / 2 > around.left + around.width / 2 + 1;
    setSide(isRight ? "right" : "left");
  }
  return { anchor: place, side, findSide };
}

const dayOf = (key: string | undefined): Date | null => {
  const day = key ? parse(key, "yyyy-MM-dd", new Date()) : null;
  return day && !Number.isNaN(day.getTime()) ? day : null;
};

/** "May 14, 2026 · 1:30 PM"; at local midnight the day alone, unless that is a time there. */
function pickedDateLabel(date: Date, needsTime = false): string {
  const day = date.toLocaleDateString(undefined, {
    month: "short",
    day: "numeric",
    year: "numeric",
  });
  if (isWholeDay(date) && !needsTime) return day;
  return `${day} · ${date.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" })}`;
}
