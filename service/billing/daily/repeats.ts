/** Repeats invoices: on each date of a schedule, makes a copy of its first invoice. */
import { setImmediate } from "node:timers/promises";
import type {
  Invoice,
  InvoiceSchedule,
  InvoiceScheduleBody,
} from "../../../domain/api/billing/invoices.ts";
import { addDays, daysToPay, nextRepeatDate } from "../../../domain/invoices.ts";
import type { ProblemCode } from "../../../domain/problems.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import { accountDay } from "../../core/settings/zone.ts";
import { type Account, insert, softDelete, type Tx, update } from "../../core/store/account.ts";
import { actingAs, causedBy } from "../../core/store/acting.ts";
import { CAN_WAIT } from "../../core/store/change.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { customerOf } from "../customers.ts";
import { addInvoice, invoiceById, issueInvoice } from "../invoices.ts";
import { numbering } from "../numbers.ts";
import { copyFields, type Line, type StoredInvoice } from "../rows.ts";
import { ratesOf } from "../setup/rates.ts";
import { mayHaveBeenSent } from "./restored.ts";
import { scheduleSending } from "./send-scheduled.ts";

interface ScheduleRow {
  id: string;
  invoice_id: string;
  frequency: InvoiceSchedule["frequency"];
  first_date: string;
  next_run_date: string;
  end_date: string | null;
  is_sent: 0 | 1;
  last_error: string | null;
  problem_code: Extract<ProblemCode, "CUSTOMER_GONE" | "NUMBER_UNSURE"> | null;
  last_invoice_id: string | null;
  last_run_date: string | null;
}

const SELECT_SCHEDULES = "SELECT * FROM invoice_schedules WHERE deleted_at IS NULL AND";

const rowOf = (db: Db, invoiceId: string): ScheduleRow | undefined =>
  db.get(`${SELECT_SCHEDULES} invoice_id = ?`, invoiceId);

export function scheduleOf(db: Db, invoiceId: string): InvoiceSchedule | null {
  const row = rowOf(db, invoiceId);
  if (!row) return null;
  const { frequency, next_run_date, end_date, is_sent, last_error, last_invoice_id } = row;
  return {
    frequency,
    next_run_date,
    end_date,
    auto_send: is_sent === 1,
    last_error,
    last_invoice_id,
  };
}

/** Returns the other invoices that repeat for the same customer, who would pay twice if one replaces the other. */
export const otherRepeats = (db: Db, { id, contact_id, company_id, first_invoice_id }: Invoice) =>
  db.all<Pick<Invoice, "id" | "number">>(
    `SELECT i.id, i.number FROM invoices i JOIN invoice_schedules s ON s.invoice_id = i.id AND s.deleted_at IS NULL
     WHERE i.${contact_id ? "contact" : "company"}_id = ? AND i.id NOT IN (?, ?) AND i.deleted_at IS NULL
     ORDER BY i.issue_date, i.created_at`,
    contact_id ?? company_id,
    id,
    first_invoice_id ?? "",
  );

/** If today's invoice was made already, the schedule continues with the next date. */
export function setSchedule(
  tx: Tx,
  invoiceId: string,
  { auto_send, ...body }: InvoiceScheduleBody,
): void {
  const { status, lines, issue_date, first_invoice_id } = invoiceById(tx, invoiceId);
  if (status === "void") throw refuse("CONFLICT", "This invoice is void, so it can't repeat.");
  if (lines.length > 0 && lines.every(isTimeLine)) throw refuse("CONFLICT", ONLY_TIME);
  const today = accountDay(tx);
  if (body.next_run_date < today) {
    throw refuse("INVALID_BODY", "The next invoice can't be made on a day that has passed.");
  }
  const before = rowOf(tx, invoiceId);
  if (!before && first_invoice_id && rowOf(tx, first_invoice_id)) {
    const { number } = invoiceById(tx, first_invoice_id);
    const first = number ?? "the draft from which this one was made";
    throw refuse("CONFLICT", `This invoice repeats already. Change that on ${first}.`);
  }
  const { frequency, end_date } = body;
  const isDone = before?.last_run_date === body.next_run_date;
  // A schedule for the 31st shows February 28 as its next date, but continues on the 31st.
  const dayBefore = addDays(body.next_run_date, -1);
  const first_date =
    [before?.first_date, issue_date].find(
      (first) => first && nextRepeatDate(first, frequency, dayBefore) === body.next_run_date,
    ) ?? body.next_run_date;
  const next_run_date = isDone ? nextRepeatDate(first_date, frequency, today) : body.next_run_date;
  if (end_date && next_run_date > end_date) {
    stopSchedule(tx, invoiceId);
    return;
  }
  const fields = { ...body, first_date, next_run_date, is_sent: Number(auto_send) };
  const noProblem = { last_error: null, problem_code: null };
  if (before) update(tx, "invoice_schedules", before.id, { ...fields, ...noProblem });
  else insert(tx, "invoice_schedules", { ...fields, invoice_id: invoiceId });
  if (next_run_date === today) schedule(tx, { kind: "billing.repeat", key: "", dueAt: tx.now });
}

export function stopSchedule(tx: Tx, invoiceId: string): void {
  softDelete(tx, "invoice_schedules", invoiceId, "invoice_id");
}

export const repeatJob: JobHandler = { run: ({ account }) => repeatInvoices(account) };

/** Makes an invoice for each date that has come, also for those while the program was closed. */
export async function repeatInvoices(account: Account): Promise<void> {
  const due = account.all<ScheduleRow>(
    `${SELECT_SCHEDULES} next_run_date <= ? ORDER BY next_run_date`,
    accountDay(account),
  );
  for (const { id, problem_code } of due) {
    const waitedForNumber = problem_code === "NUMBER_UNSURE";
    try {
      while (account.write((tx) => runSchedule(tx, id, waitedForNumber)));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // The schedule is tried again each morning.
      const { message: last_error, details } = error;
      const { problem_code = null } = details as Partial<ScheduleRow>;
      account.write((tx) => update(tx, "invoice_schedules", id, { last_error, problem_code }));
    }
    // Lets other requests run in between, because hundreds may be due on the first of a month.
    await setImmediate();
  }
}

/** Counts the invoices that would have been issued and sent if the next number were certain. */
export function countWaitingForNumber(account: Account): number {
  if (!numbering(account, "invoice").is_unsure) return 0;
  const today = accountDay(account);
  const due = account.all<ScheduleRow>(
    `${SELECT_SCHEDULES} is_sent = 1 AND next_run_date <= ?`,
    today,
  );
  return due.reduce((count, { first_date, frequency, next_run_date, end_date }) => {
    const last = end_date && end_date < today ? end_date : today;
    let dates = 0;
    for (
      let date = next_run_date;
      date <= last;
      date = nextRepeatDate(first_date, frequency, date)
    ) {
      if (!mayHaveBeenSent(account, date)) dates++;
    }
    return count + dates;
  }, 0);
}

/**
 * After these days, nobody expects an invoice any more. This also keeps a wrong clock from billing customers for years.
 */
const MAX_DAYS_LATE = 31;
const TOO_LATE =
  "Its day was long over when Halvery could make this one. Look through the draft, and send it yourself.";
const RESTORED =
  "A backup was put back, so this one may have gone out before. Look through the draft, and send it yourself if it hasn't.";
const UNNUMBERED =
  "It waits until you confirm the next number under Settings → Invoicing → Numbering & defaults.";
const CUSTOMER_DELETED = "Its customer was deleted.";
const ONLY_TIME = "This invoice bills only worked time, and that is billed once.";
const CUSTOMER_RESTORED =
  "Its customer was deleted when this one fell due. Look through the draft, and send it yourself.";

/**
 * Returns whether another date is due. `waitedForNumber` means that only the next number was missing, so all dates are
 * billed.
 */
function runSchedule(tx: Tx, id: string, waitedForNumber: boolean): boolean {
  const row = tx.get<ScheduleRow>(`${SELECT_SCHEDULES} id = ?`, id);
  const today = accountDay(tx);
  if (!row || row.next_run_date > today) return false;
  const source = invoiceById(tx, row.invoice_id);
  const by = { kind: "schedule", id, name: `Repeats ${source.number ?? "a draft"}` } as const;
  const copyId = copyInvoice(actingAs(tx, by), source, today);
  const isTooLate = !waitedForNumber && addDays(row.next_run_date, MAX_DAYS_LATE) < today;
  // A customer who was restored must not get all missed invoices at once.
  const wasGone = row.problem_code === "CUSTOMER_GONE" && row.next_run_date < today;
  const whyLate = wasGone ? CUSTOMER_RESTORED : isTooLate && TOO_LATE;
  const whyNotSent = mayHaveBeenSent(tx, row.next_run_date) ? RESTORED : whyLate;
  if (row.is_sent && !whyNotSent) {
    if (numbering(tx, "invoice").is_unsure) {
      throw refuse("CONFLICT", UNNUMBERED, { problem_code: "NUMBER_UNSURE" });
    }
    issueInvoice(causedBy(actingAs(tx, by), [CAN_WAIT]), copyId);
    scheduleSending(tx, copyId, by);
  }
  const next_run_date = nextRepeatDate(row.first_date, row.frequency, row.next_run_date);
  const last_error = (row.is_sent && whyNotSent) || null;
  update(tx, "invoice_schedules", id, {
    last_invoice_id: copyId,
    last_error,
    problem_code: wasGone ? "CUSTOMER_GONE" : null,
    last_run_date: row.next_run_date,
    next_run_date,
  });
  const isOver = row.end_date !== null && next_run_date > row.end_date;
  if (isOver) softDelete(tx, "invoice_schedules", id);
  return !isOver && next_run_date <= today;
}

/**
 * Copies the invoice for the same customer, with today's date and as many days to pay. Time entries are left out,
 * because they are billed once.
 */
function copyInvoice(tx: Tx, source: StoredInvoice, today: string): string {
  const { currency, exchange_rate } = source;
  if (!customerOf(tx, source))
    throw refuse("CONFLICT", CUSTOMER_DELETED, { problem_code: "CUSTOMER_GONE" });
  const lines = source.lines.filter((line) => !isTimeLine(line));
  if (lines.length === 0) throw refuse("CONFLICT", ONLY_TIME);
  return addInvoice(tx, {
    ...copyFields(source),
    first_invoice_id: source.id,
    lines,
    exchange_rate: exchange_rate && (ratesOf(tx)[currency] || exchange_rate),
    issue_date: today,
    due_date: addDays(today, daysToPay(source)),
  });
}

const isTimeLine = ({ time_entry_id }: Line): boolean => time_entry_id !== null;
