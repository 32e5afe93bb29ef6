/** Reminds customers of unpaid invoices: once for each step that the user has chosen, and at most once a day. */
import { DAY_MS } from "../../../domain/durations.ts";
import { addDays } from "../../../domain/invoices.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { accountDay, accountZone } from "../../core/settings/zone.ts";
import { type Account, insert, timeIn } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { recordChange } from "../../core/store/change.ts";
import { mapWithPauses } from "../../core/store/chunks.ts";
import { timeAfter } from "../../core/store/times.ts";
import { cancelReminders } from "../emails/outcomes.ts";
import { prepareEmail } from "../emails/send.ts";
import { reminderText } from "../emails/texts.ts";
import { documentLogFields, invoiceById, loadInvoice } from "../invoices.ts";
import { type Reminders, remindersOf } from "../setup/choices.ts";
import { IS_OWED, reminderKey } from "./owed.ts";
import { mayHaveBeenSent } from "./restored.ts";

interface OpenInvoice {
  id: string;
  due_date: string;
  sent_at: string;
  /** The last step for which the customer was reminded. */
  last_step: number | null;
}

/**
 * `isSure` is false if Stripe can't say who has paid. Customers who came back from Stripe after paying, or may be
 * paying right now, then get no reminder. Stripe ends a page after a day.
 */
export async function sendReminders(
  service: Service,
  account: Account,
  { isSure = true } = {},
): Promise<void> {
  const reminders = remindersOf(account);
  if (!reminders.enabled) return;
  const today = accountDay(account);
  const openInvoices = account.all<OpenInvoice>(
    `SELECT i.id, i.due_date, i.sent_at,
       (SELECT max(r.days) FROM invoice_reminders r
        WHERE r.invoice_id = i.id AND r.deleted_at IS NULL) AS last_step
     FROM invoices i
     WHERE i.deleted_at IS NULL AND ${IS_OWED} AND i.sent_at IS NOT NULL AND i.due_date >= ?
       AND NOT EXISTS (SELECT 1 FROM invoice_reminders r WHERE r.invoice_id = i.id AND r.sent_on = ?)
       AND (? OR NOT EXISTS (SELECT 1 FROM card_checkouts c WHERE c.invoice_id = i.id AND c.state = 'open'
         AND (c.back_at IS NOT NULL OR c.updated_at > ?)))`,
    reminders.since,
    today,
    Number(isSure),
    timeAfter(timeIn(account), -DAY_MS),
  );
  const zone = accountZone(account);
  const due = await mapWithPauses(openInvoices, ({ sent_at, ...invoice }) => {
    const sentInvoice = { ...invoice, sent_on: dateKeyInZone(Date.parse(sent_at), zone) };
    const step = stepDue(reminders, sentInvoice, today);
    const isMaybeSent =
      step !== undefined && mayHaveBeenSent(account, addDays(countedFrom(sentInvoice), step));
    return { id: invoice.id, step: isMaybeSent ? undefined : step };
  });
  for (const { id, step } of due) {
    if (step !== undefined) await sendReminder(service, account, id, step);
  }
}

/** If an invoice was sent after its due date, the days count from when it was sent. */
const countedFrom = ({ due_date, sent_on }: { due_date: string; sent_on: string }): string =>
  sent_on > due_date ? sent_on : due_date;

/**
 * Returns the latest step that has come, in days after the due date. A step before the due date is skipped if the
 * invoice itself was sent on that day or later.
 */
export function stepDue(
  { days, before }: Pick<Reminders, "days" | "before">,
  {
    due_date,
    sent_on,
    last_step,
  }: Pick<OpenInvoice, "due_date" | "last_step"> & { sent_on: string },
  today: string,
): number | undefined {
  const daysLate = Temporal.PlainDate.from(countedFrom({ due_date, sent_on })).until(today).days;
  const sentAt = Temporal.PlainDate.from(due_date).until(sent_on).days;
  const steps = [...before.map((day) => -day), ...days].sort((a, b) => a - b);
  const step = steps.filter((step) => step <= daysLate).at(-1);
  if (step === undefined || step <= (last_step ?? -Infinity)) return undefined;
  const isOutdated = step < 0 && (daysLate >= 0 || sentAt >= step);
  return isOutdated ? undefined : step;
}

async function sendReminder(
  service: Service,
  account: Account,
  id: string,
  days: number,
): Promise<void> {
  const invoice = loadInvoice(account, id);
  const by = { kind: "schedule", id: "reminders", name: "Payment reminders" } as const;
  const today = accountDay(account);
  const midnight = new Date(zonedTimeToInstant(today, "00:00", accountZone(account))).toISOString();
  const step = { invoice_id: id, days, sent_on: today };
  try {
    const { write } = await prepareEmail(service, account, {
      emailedDocument: { document: "invoice", id, kind: "reminder" },
      about: { table: "invoices", id, as: reminderKey(invoice.balance.minor) },
      ...reminderText(account, invoice, today),
    });
    account.write((tx) => {
      // Sends nothing if an earlier reminder was sent today, or is being sent.
      if (!cancelReminders(tx, id, midnight)) return;
      insert(tx, "invoice_reminders", step);
      write(actingAs(tx, by));
    });
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    account.write((tx) => {
      // The step counts as done, so only the next one tries again.
      insert(tx, "invoice_reminders", step);
      const about = { ...documentLogFields(invoiceById(tx, id)), error: error.message };
      recordChange(actingAs(tx, by), {
        entity: "invoice",
        id,
        action: "reminder_failed",
        metadata: about,
      });
    });
  }
}
