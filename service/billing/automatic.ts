/**
 * Mails about invoices that go out without anybody pressing a button: those of a schedule, and reminders. Each is written
 * in the transaction that notes it, so it goes out once.
 */
import type { Invoice } from "../../domain/api/billing/invoices.ts";
import { writeToCustomer } from "../email/customers.ts";
import { type JobHandler, schedule } from "../jobs/jobs.ts";
import { bodyOf } from "../mail/mail.ts";
import { Refusal, refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { type Account, type Actor, type Tx, update } from "../store/account.ts";
import { change } from "../store/change.ts";
import { customerOf } from "./customers.ts";
import { aboutInvoice, invoiceById, shownInvoice } from "./invoices.ts";
import { businessOf } from "./settings.ts";
import { invoiceLetter, priced } from "./wording.ts";

interface ToSend {
  id: string;
  by: Actor;
}

export function sendLater(tx: Tx, id: string, by: Actor): void {
  schedule(tx, { kind: "billing.send", key: id, dueAt: tx.now, payload: { id, by } });
}

/** Sends an invoice that its schedule has issued. Where that can't be, the schedule says why. */
export const sendJob: JobHandler<ToSend> = {
  async run({ service, account, payload: { id, by } }) {
    const invoice = shownInvoice(account, id);
    if (invoice.status === "void" || invoice.sent_at) return;
    const { subject, message } = invoiceLetter(account, invoice);
    try {
      await mailInvoice(service, account, invoice, by, { subject, text: [message] }, (tx, to) => {
        update(tx, "invoices", id, { sent_at: tx.now });
        const metadata = { ...aboutInvoice(invoiceById(tx, id)), sent_to: to };
        change(tx, { entity: "invoice", id, action: "invoice_sent", metadata });
      });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const last_error = `${invoice.number} was issued, but not sent: ${error.message}`;
      account.write((tx) => update(tx, "invoice_schedules", by.id, { last_error }));
    }
  },
};

/** Refuses where nobody can send it, or nobody could get it. `note` says in the same transaction that it went out. */
export async function mailInvoice(
  service: Service,
  account: Account,
  invoice: Invoice,
  by: Actor,
  { subject, text }: { subject: string; text: string[] },
  note: (tx: Tx, to: string) => void,
): Promise<void> {
  const paragraphs = [
    ...text.flatMap((one) => one.split(/\n{2,}/)),
    ...breakdown(account, invoice),
  ];
  const body = await bodyOf({ text: paragraphs });
  account.write((plain) => {
    const tx = { ...plain, by };
    const customer = customerOf(tx, invoice);
    if (!customer?.email) {
      throw refuse("CONFLICT", `There is no e-mail address of ${invoice.customer_name}.`);
    }
    const to = [{ email: customer.email, name: customer.name }];
    writeToCustomer(service, tx, { to, subject, body, contact_id: invoice.contact_id });
    note(tx, customer.email);
  });
}

/** What is billed, owed, and how to pay it. */
function breakdown(account: Account, invoice: Invoice): string[] {
  const { payment_instructions } = invoiceById(account, invoice.id).business ?? businessOf(account);
  return [
    ...invoice.lines.map(({ name, net }) => `${name}: ${priced(invoice, net)}`),
    ...invoice.charges.map(({ label, amount }) => `${label}: ${priced(invoice, amount)}`),
    ...invoice.tax_breakdown.map(({ name, tax }) => `${name}: ${priced(invoice, tax)}`),
    `Total: ${priced(invoice, invoice.total)}`,
    `Amount due: ${priced(invoice, invoice.balance)}`,
    ...(payment_instructions ? [`How to pay: ${payment_instructions}`] : []),
  ];
}
