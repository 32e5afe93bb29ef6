/** A field that shows a date (and time) and opens the picker. */
import { Calendar } from "lucide-react";
import { useState } from "react";
import { classes } from "./classes.ts";
import { DateTimePickerPanel } from "./date-time-picker.tsx";
import { isWholeDay } from "./dates.ts";
import { FIELD_CLASS } from "./input.tsx";
import { Popover } from "./menu.tsx";

interface DateTimeFieldProps {
  /** An instant as ISO text. */
  value: string | null;
  onChange: (value: string | null) => void;
  disabled?: boolean;
  placeholder?: string;
  dateOnly?: boolean;
  /** The picker in place, without a field, as in the snooze menu. */
  inline?: boolean;
  id?: string;
}

export function DateTimeField(props: DateTimeFieldProps) {
  const { value, disabled, placeholder = "Pick a date", dateOnly, inline } = props;
  const [open, setOpen] = useState(false);
  const date = value ? new Date(value) : null;
  const picked = date && !Number.isNaN(date.getTime()) ? date : null;
  const panel = (
    <DateTimePickerPanel
      value={picked}
      dateOnly={dateOnly}
      onCancel={() => setOpen(false)}
      onChange={(next) => {
        props.onChange(next?.toISOString() ?? null);
        setOpen(false);
      }}
    />
  );
  if (inline) return panel;
  const trigger = (
    <button
      type="button"
      id={props.id}
      disabled={disabled}
      className={classes(
        FIELD_CLASS,
        "flex h-8.5 items-center justify-between gap-2 text-left max-md:h-11.5",
      )}
    >
      <span className={classes("truncate", !picked && "text-muted")}>
        {picked ? pickedDateLabel(picked) : placeholder}
      </span>
      <Calendar size={14} className="text-muted" />
    </button>
  );
  return (
    <Popover trigger={trigger} open={open} onOpenChange={setOpen} label="Pick a date">
      {panel}
    </Popover>
  );
}

/** "May 14, 2026 · 1:30 PM"; at local midnight the day alone. */
export function pickedDateLabel(date: Date): string {
  const day = date.toLocaleDateString(undefined, {
    month: "short",
    day: "numeric",
    year: "numeric",
  });
  if (isWholeDay(date)) return day;
  return `${day} · ${date.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" })}`;
}
