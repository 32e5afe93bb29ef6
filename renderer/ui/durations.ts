/** Formats durations, and the billing state of time entries. */
import { format } from "date-fns";
import type { TimeEntry } from "../../domain/api/time.ts";
import { formatMinor, toMinorPreview } from "../../domain/money.ts";
import type { Tone } from "./pill.tsx";

export { formatDurationShort, formatHoursDecimal } from "../../domain/durations.ts";

/** Longer entries are probably forgotten timers. Invoices include them only if the user confirms. */
export const LONG_TIME_ENTRY_SECONDS = 10 * 3600;
export const LONG_TIME_ENTRY_WARNING =
  "Over 10 hours: a timer left running? Check it before billing.";

/** "1:02:05". */
export function formatElapsedClock(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  return `${Math.floor(whole / 3600)}:${twoDigits((whole / 60) % 60)}:${twoDigits(whole % 60)}`;
}

/** "62:05", also for an hour and more: how long a call lasts. */
export function formatMinSec(seconds: number | null | undefined): string {
  const whole = Math.max(0, Math.floor(seconds || 0));
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`;
}

export const timeEntryCustomerLabel = (
  entry: Pick<TimeEntry, "deal_title" | "contact_name" | "company_name">,
): string => entry.deal_title || entry.contact_name || entry.company_name || "No customer";

type Billed = Pick<TimeEntry, "invoice_id" | "invoice_status">;

/** Returns "EUR 85.00/h", or an empty text without a rate. */
export function hourlyRateText({ rate, currency }: Pick<TimeEntry, "rate" | "currency">): string {
  const minor = rate && toMinorPreview(rate, currency);
  return typeof minor === "number" ? `${currency} ${formatMinor(minor, currency)}/h` : "";
}

export const isBilled = (entry: Billed): boolean =>
  Boolean(entry.invoice_id) && entry.invoice_status !== "void";

export const isUnbilled = (entry: Billed & Pick<TimeEntry, "billable" | "running">): boolean =>
  entry.billable && !entry.running && !isBilled(entry);

export function timeEntryBillingState(
  entry: Billed & Pick<TimeEntry, "billable" | "invoice_number">,
): { label: string; tone: Tone } {
  if (!entry.billable) return { label: "Not billable", tone: "neutral" };
  if (isBilled(entry)) {
    return { label: `On ${entry.invoice_number || "a draft invoice"}`, tone: "success" };
  }
  return { label: "Unbilled", tone: "warning" };
}

/** The value of a date input. */
export const formatLocalDate = (date: Date): string => format(date, "yyyy-MM-dd");

/** The value of a time input. */
export const formatLocalTime = (date: Date): string => format(date, "HH:mm");

const twoDigits = (number: number) => String(Math.floor(number)).padStart(2, "0");
