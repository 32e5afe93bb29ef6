import type { InvoiceTax } from "./api/billing/documents.ts";

export const PAYMENT_METHODS = [
  { value: "bank_transfer", label: "Bank transfer / e-Transfer" },
  { value: "card", label: "Card" },
  { value: "cash", label: "Cash" },
  { value: "cheque", label: "Cheque" },
  { value: "other", label: "Other" },
] as const;

const COMMON_TERMS_DAYS: readonly number[] = [0, 7, 14, 15, 30, 45, 60, 90];

/** Returns the common terms, and the current one if it is different. */
export function termsDayOptions(current?: number | null): number[] {
  const isValid = Number.isInteger(current) && Number(current) >= 0 && Number(current) <= 365;
  const days = new Set(isValid ? [...COMMON_TERMS_DAYS, Number(current)] : COMMON_TERMS_DAYS);
  return [...days].sort((a, b) => a - b);
}

/** Returns the local date as YYYY-MM-DD. */
export function today(at = new Date()): string {
  const month = String(at.getMonth() + 1).padStart(2, "0");
  return `${at.getFullYear()}-${month}-${String(at.getDate()).padStart(2, "0")}`;
}

/**
 * Returns new dates for a draft that is issued after its own dates, otherwise null. The old dates would put its tax
 * into a month that may have been reported, or make it overdue at once.
 */
export function datesForIssue(
  { issue_date, due_date }: { issue_date: string; due_date: string },
  day = today(),
): { issue_date: string; due_date: string } | null {
  if (issue_date.slice(0, 7) >= day.slice(0, 7) && due_date >= day) return null;
  return { issue_date: day, due_date: addDays(day, daysToPay({ issue_date, due_date })) };
}

export const daysToPay = (invoice: { issue_date: string; due_date: string }): number =>
  readDate(invoice.issue_date)?.until(invoice.due_date).days ?? 0;

export function addDays(date: string, days: number): string {
  return readDate(date)?.add({ days }).toString() ?? date;
}

const STEPS = {
  weekly: { weeks: 1 },
  monthly: { months: 1 },
  quarterly: { months: 3 },
  yearly: { years: 1 },
};

/**
 * Returns the date on which an invoice repeats next. Counts from the first date: a series that began on the 31st uses
 * the last day of shorter months, and the 31st again after them.
 */
export function nextRepeatDate(
  first: string,
  frequency: keyof typeof STEPS,
  after: string,
): string {
  const [[unit, step]] = Object.entries(STEPS[frequency]) as [[string, number]];
  for (let times = 1; ; times++) {
    const date = Temporal.PlainDate.from(first)
      .add({ [unit]: step * times })
      .toString();
    if (date > after) return date;
  }
}

const NEVER_LATE = ["paid", "void", "draft"];

/** Returns whole days since the due date, or null if the invoice isn't late. */
export function daysLate(
  dueDate: string | null | undefined,
  status: string,
  now = new Date(),
): number | null {
  const due = NEVER_LATE.includes(status) ? null : readDate(dueDate?.slice(0, 10) ?? "");
  const days = due?.until(today(now)).days ?? 0;
  return days > 0 ? days : null;
}

export interface StatusLabel {
  label: string;
  tone: "success" | "warning" | "danger" | "neutral";
}

interface DatedInvoice {
  status: string;
  due_date?: string | null;
  sent_at?: string | null;
}

export function invoiceStatusLabel(invoice: DatedInvoice, now = new Date()): StatusLabel {
  const { status, due_date, sent_at } = invoice;
  if (status === "paid") return { label: "Paid", tone: "success" };
  if (status === "void") return { label: "Void", tone: "neutral" };
  if (status === "draft") return { label: "Draft", tone: "neutral" };
  const late = daysLate(due_date, status, now);
  if (late) return { label: `${late} ${late === 1 ? "day" : "days"} late`, tone: "danger" };
  if (status === "partially_paid") return { label: "Part paid", tone: "warning" };
  return sent_at ? { label: "Sent", tone: "neutral" } : { label: "Not sent", tone: "warning" };
}

interface DatedQuote {
  /** "expired" for an open quote after its last day. */
  effective_status: string;
  valid_until: string;
}

const CLOSED_QUOTES: Readonly<Record<string, StatusLabel | undefined>> = {
  draft: { label: "Draft", tone: "neutral" },
  accepted: { label: "Accepted", tone: "success" },
  declined: { label: "Declined", tone: "neutral" },
  void: { label: "Void", tone: "neutral" },
  expired: { label: "Expired", tone: "danger" },
};

/** Shows the remaining days when there are three or fewer. */
export function quoteStatusLabel(quote: DatedQuote, now = new Date()): StatusLabel {
  const closed = CLOSED_QUOTES[quote.effective_status];
  if (closed) return closed;
  const days = quoteDaysLeft(quote, now) ?? 0;
  if (days > 3) return { label: "Open", tone: "neutral" };
  return { label: days > 0 ? `${days}d left` : "Expires today", tone: "warning" };
}

/** Returns 0 on the last day, and null unless the quote is open. */
export function quoteDaysLeft(quote: DatedQuote, now = new Date()): number | null {
  if (CLOSED_QUOTES[quote.effective_status]) return null;
  return readDate(today(now))?.until(quote.valid_until.slice(0, 10)).days ?? 0;
}

/** Turns "05.50 %" into "5.5". Returns an empty text if it isn't a rate from 0 to 100 with at most four decimals. */
export function normalizeTaxRate(text: string): string {
  const rate = text.trim().replace(/\s*%$/, "");
  return /^\d{1,3}(\.\d{1,4})?$/.test(rate) && Number(rate) <= 100 ? String(Number(rate)) : "";
}

interface TaxedDocument {
  taxes?: readonly InvoiceTax[] | null;
}

/**
 * Adds the rate if several taxes of a document have the same name: "20% VAT" and "5% VAT". The rate comes first, because
 * narrow columns cut off the end.
 */
export function distinctTaxName(
  { id, name, rate }: InvoiceTax,
  taxes: readonly InvoiceTax[],
): string {
  const isShared = taxes.some((other) => other.id !== id && other.name.trim() === name.trim());
  return isShared && rate ? `${rate}% ${name.trim()}` : name.trim();
}

/** Returns "Taxed: GST + PST", or "Taxed at 13%" on older documents. */
export function lineTaxLabel(
  { taxes }: TaxedDocument,
  line: { tax_ids?: readonly string[] | null; tax_rate?: string | null },
): string | null {
  if (!taxes?.length) return line.tax_rate ? `Taxed at ${line.tax_rate}%` : null;
  const names = taxes
    .filter(({ id }) => line.tax_ids?.includes(id))
    .map((tax) => distinctTaxName(tax, taxes));
  return names.length ? `Taxed: ${names.join(" + ")}` : null;
}

interface LedgerEntry {
  method?: string | null;
  reversed?: boolean | 0 | 1 | null;
  amount: { minor: number };
}

/** Separates received money from credit notes. `paidMinor` contains both. */
export function settledSplit(
  paidMinor: number,
  ledger: readonly LedgerEntry[],
): { paidMinor: number; creditedMinor: number } {
  const credits = ledger.filter(({ method, reversed }) => method === "credit_note" && !reversed);
  const sum = credits.reduce((total, { amount }) => total + amount.minor, 0);
  const creditedMinor = Math.max(0, sum);
  return { paidMinor: paidMinor - creditedMinor, creditedMinor };
}

/** Whether Stripe received the payment and can refund it. */
export const isStripeCardPayment = ({ reference }: { reference?: string | null }): boolean =>
  reference?.startsWith("cs_") ?? false;

/** Reads the answer to "How much?". Without an amount, the whole payment is refunded. */
export function refundAmountFromPrompt(
  answer: string | null,
  fullAmount: string,
): { refund: false } | { refund: true; amount?: string } {
  const amount = answer?.trim();
  if (!amount) return { refund: false };
  return amount === fullAmount ? { refund: true } : { refund: true, amount };
}

function readDate(date: string): Temporal.PlainDate | null {
  try {
    return Temporal.PlainDate.from(date);
  } catch {
    return null;
  }
}
