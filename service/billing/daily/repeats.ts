/** Invoices that come again: on each date of its schedule a new one is made from the first. */
import { setImmediate } from "node:timers/promises";
import type { InvoiceSchedule, InvoiceScheduleBody } from "../../../domain/api/billing/invoices.ts";
import { addDays, dateAfter, daysToPay } from "../../../domain/invoices.ts";
import type { ProblemCode } from "../../../domain/problems.ts";
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import { accountDay } from "../../ground/settings/zone.ts";
import { type Account, insert, softDelete, type Tx, update } from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { customerOf } from "../customers.ts";
import { addInvoice, invoiceById, issueInvoice } from "../invoices.ts";
import { numbering } from "../numbers.ts";
import { copyOf, type Line, type StoredInvoice } from "../rows.ts";
import { ratesOf } from "../setup/rates.ts";
import { sendLater } from "./automatic.ts";
import { mayHaveGoneOut } from "./restored.ts";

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

const LIVING = "SELECT * FROM invoice_schedules WHERE deleted_at IS NULL AND";

const rowOf = (db: Db, invoiceId: string): ScheduleRow | undefined =>
  db.get(`${LIVING} invoice_id = ?`, invoiceId);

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

/** Asked once more after it has made today's invoice, it goes on from there. */
export function setSchedule(
  tx: Tx,
  invoiceId: string,
  { auto_send, ...body }: InvoiceScheduleBody,
): void {
  const { status, lines, issue_date } = invoiceById(tx, invoiceId);
  if (status === "void") throw refuse("CONFLICT", "This invoice is void, so it can't repeat.");
  if (lines.length > 0 && lines.every(isWorked)) throw refuse("CONFLICT", ONLY_TIME);
  const today = accountDay(tx);
  if (body.next_run_date < today) {
    throw refuse("INVALID_BODY", "The next invoice can't be made on a day that has passed.");
  }
  const before = rowOf(tx, invoiceId);
  const { frequency, end_date } = body;
  const isServed = before?.last_run_date === body.next_run_date;
  // In February a 31st stands as the 28th, and goes on as the 31st.
  const dayBefore = addDays(body.next_run_date, -1);
  const first_date =
    [before?.first_date, issue_date].find(
      (first) => first && dateAfter(first, frequency, dayBefore) === body.next_run_date,
    ) ?? body.next_run_date;
  const next_run_date = isServed ? dateAfter(first_date, frequency, today) : body.next_run_date;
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

/** Makes one for each date that has come, also for those that passed while nobody was there. */
export async function repeatInvoices(account: Account): Promise<void> {
  const due = account.all<ScheduleRow>(
    `${LIVING} next_run_date <= ? ORDER BY next_run_date`,
    accountDay(account),
  );
  for (const { id, problem_code } of due) {
    const hasWaited = problem_code === "NUMBER_UNSURE";
    try {
      while (account.write((tx) => runSchedule(tx, id, hasWaited)));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // It is tried again each day.
      const { message: last_error, details } = error;
      const { problem_code = null } = details as Partial<ScheduleRow>;
      account.write((tx) => update(tx, "invoice_schedules", id, { last_error, problem_code }));
    }
    // On the first of a month there may be hundreds.
    await setImmediate();
  }
}

/** How many would be issued and sent by now if the next number were sure. */
export function countUnnumbered(account: Account): number {
  if (!numbering(account, "invoice").is_unsure) return 0;
  const today = accountDay(account);
  const due = account.all<ScheduleRow>(`${LIVING} is_sent = 1 AND next_run_date <= ?`, today);
  return due.reduce((count, { first_date, frequency, next_run_date, end_date }) => {
    const last = end_date && end_date < today ? end_date : today;
    let dates = 0;
    for (let date = next_run_date; date <= last; date = dateAfter(first_date, frequency, date)) {
      if (!mayHaveGoneOut(account, date)) dates++;
    }
    return count + dates;
  }, 0);
}

/** Days after which nobody expects an invoice any more. A wrong clock must not bill customers for years either. */
const LONGEST_SLEEP = 31;
const FORGOTTEN =
  "Its day was long over when Halvery could make this one. Look through the draft, and send it yourself.";
const RESTORED =
  "A backup was put back, so this one may have gone out before. Look through the draft, and send it yourself if it hasn't.";
const UNNUMBERED =
  "It waits until you confirm the next number under Settings → Invoicing → Numbering & defaults.";
const GONE = "Its customer was deleted.";
const ONLY_TIME = "This invoice bills only worked time, and that is billed once.";
const CAME_BACK =
  "Its customer was deleted when this one fell due. Look through the draft, and send it yourself.";

/** Answers whether another date is due. `hasWaited` says that only the next number was missing: all of them are owed. */
function runSchedule(tx: Tx, id: string, hasWaited: boolean): boolean {
  const row = tx.get<ScheduleRow>(`${LIVING} id = ?`, id);
  const today = accountDay(tx);
  if (!row || row.next_run_date > today) return false;
  const source = invoiceById(tx, row.invoice_id);
  const by = { kind: "schedule", id, name: `Repeats ${source.number ?? "a draft"}` } as const;
  const made = copyInvoice(actingAs(tx, by), source, today);
  const isForgotten = !hasWaited && addDays(row.next_run_date, LONGEST_SLEEP) < today;
  // Nobody wants all of them at once on the day that they are brought back.
  const wasGone = row.problem_code === "CUSTOMER_GONE" && row.next_run_date < today;
  const whyLate = wasGone ? CAME_BACK : isForgotten && FORGOTTEN;
  const whyNotSent = mayHaveGoneOut(tx, row.next_run_date) ? RESTORED : whyLate;
  if (row.is_sent && !whyNotSent) {
    if (numbering(tx, "invoice").is_unsure) {
      throw refuse("CONFLICT", UNNUMBERED, { problem_code: "NUMBER_UNSURE" });
    }
    issueInvoice(actingAs(tx, by), made);
    sendLater(tx, made, by);
  }
  const next_run_date = dateAfter(row.first_date, row.frequency, row.next_run_date);
  const last_error = (row.is_sent && whyNotSent) || null;
  update(tx, "invoice_schedules", id, {
    last_invoice_id: made,
    last_error,
    problem_code: wasGone ? "CUSTOMER_GONE" : null,
    last_run_date: row.next_run_date,
    next_run_date,
  });
  const isOver = row.end_date !== null && next_run_date > row.end_date;
  if (isOver) softDelete(tx, "invoice_schedules", id);
  return !isOver && next_run_date <= today;
}

/** The same for the same customer, dated today, with as many days to pay, but without its worked time: that is billed once. */
function copyInvoice(tx: Tx, source: StoredInvoice, today: string): string {
  const { currency, exchange_rate } = source;
  if (!customerOf(tx, source)) throw refuse("CONFLICT", GONE, { problem_code: "CUSTOMER_GONE" });
  const lines = source.lines.filter((line) => !isWorked(line));
  if (lines.length === 0) throw refuse("CONFLICT", ONLY_TIME);
  return addInvoice(tx, {
    ...copyOf(source),
    lines,
    exchange_rate: exchange_rate && (ratesOf(tx)[currency] || exchange_rate),
    issue_date: today,
    due_date: addDays(today, daysToPay(source)),
  });
}

const isWorked = ({ time_entry_id }: Line): boolean => time_entry_id !== null;
