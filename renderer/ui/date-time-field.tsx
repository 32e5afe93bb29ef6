/** Date fields: the user types a date, or picks it in a calendar. */
import { format, parse } from "date-fns";
import { type FieldProps, PickerField } from "./picker-field.tsx";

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
  /** An ISO time. Local midnight means the whole day. */
  value: string | null;
  onChange: (value: string | null) => void;
  /** A day without a time isn't enough. */
  needsTime?: boolean;
  /** The earliest time that can be chosen. */
  min?: Date;
  /** The start, if this is an end. If somebody types only "2 am" after a start at 2 PM, that is the next day. */
  start?: string | null;
  /**
   * Reports whether the field holds text that is no date. Don't treat that as empty: a message planned for later would
   * be sent at once.
   */
  onUnclear?: (isInvalid: boolean) => void;
}

/** A day with an optional time. */
export function DateTimeField({ value, onChange, start, ...field }: DateTimeFieldProps) {
  const date = value ? new Date(value) : null;
  return (
    <PickerField
      {...field}
      value={date && !Number.isNaN(date.getTime()) ? date : null}
      start={start ? new Date(start) : undefined}
      onChange={(next) => onChange(next?.toISOString() ?? null)}
    />
  );
}

const dayOf = (key: string | undefined): Date | null => {
  const day = key ? parse(key, "yyyy-MM-dd", new Date()) : null;
  return day && !Number.isNaN(day.getTime()) ? day : null;
};
