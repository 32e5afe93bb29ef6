/**
 * Payment pages at Stripe. A document has one open at a time, which can be paid once, however many windows lead there.
 * What was paid is always asked of Stripe itself, so it doesn't matter who says so, or how often.
 */
import { currencyDigits, moneyValue } from "../../../domain/money.ts";
import { priced } from "../../../domain/papers.ts";
import { type Checkout, toStripeAmount } from "../../providers/stripe.ts";
import { refuse } from "../../refusal.ts";
import type { Service } from "../../service.ts";
import { type Account, type Actor, insert, type Tx, update } from "../../store/account.ts";
import type { Db } from "../../store/sqlite.ts";
import { newTask } from "../../tasks/fields.ts";
import { createTask } from "../../tasks/tasks.ts";
import { invoiceById } from "../invoices.ts";
import { ledgerOf, recordDeposit, recordPayment } from "../payments.ts";
import { acceptQuote, depositOf, hasRunOut, quoteById } from "../quotes/quotes.ts";
import type { DocumentFields } from "../rows.ts";
import { canTakeCards, disconnect, lookSoon, openCards } from "./connection.ts";

export interface CheckoutRow {
  id: string;
  invoice_id: string | null;
  quote_id: string | null;
  amount_minor: number;
  currency: string;
  accepted_by_name: string | null;
  state: "open" | "paid" | "over";
  session: string | null;
  url: string | null;
  intent: string | null;
  created_at: string;
}

export type Paid = { invoice_id: string } | { quote_id: string };

/** What a card can pay now: nothing without Stripe, or where Stripe can't charge exactly that. */
export function payableByCard(db: Account | Tx, on: Paid): number {
  const [minor, { currency }] = dueOn(db, on);
  const isExact = toStripeAmount(minor, currency, currencyDigits(currency)) !== null;
  return minor > 0 && canTakeCards(db) && isExact ? minor : 0;
}

function dueOn(db: Account | Tx, on: Paid): [minor: number, document: DocumentFields] {
  if ("invoice_id" in on) {
    const invoice = invoiceById(db, on.invoice_id);
    const isIssued = invoice.status === "issued" || invoice.status === "partially_paid";
    return [isIssued ? invoice.balance_minor : 0, invoice];
  }
  const quote = quoteById(db, on.quote_id);
  return [quote.status === "open" && !hasRunOut(db, quote) ? depositOf(quote) : 0, quote];
}

/** Answers where the customer pays. */
export async function checkoutFor(
  service: Service,
  account: Account,
  on: Paid,
  returnTo: string,
  accepted_by_name: string | null = null,
): Promise<string> {
  const cards = openCards(service, account);
  // The first page may be over, the next one is new.
  for (let times = 0; times < 3; times++) {
    await endOutdated(service, account, on);
    const row = account.write((tx) => openRow(tx, on, accepted_by_name));
    const known = row.session ? await cards.checkout(row.session) : null;
    const checkout =
      known ??
      (await cards.openCheckout({
        id: row.id,
        account: account.id,
        title: titleOf(account, on),
        amount: toStripeAmount(row.amount_minor, row.currency, currencyDigits(row.currency)) ?? 0,
        currency: row.currency,
        returnTo,
      }));
    const isKept = account.write((tx) => settleCheckout(tx, row.id, checkout));
    if (checkout.state === "paid") return returnTo;
    // What is due has changed meanwhile.
    if (!isKept) await cards.endCheckout(checkout.session);
    else if (checkout.state === "open" && checkout.url) return checkout.url;
  }
  throw refuse("STRIPE_FAILED", "Stripe opened no payment page. Try again in a few minutes.");
}

function titleOf(db: Account, on: Paid): string {
  const [, { number }] = dueOn(db, on);
  return "invoice_id" in on ? `Invoice ${number}` : `Deposit on quote ${number}`;
}

const OPEN = "SELECT * FROM card_checkouts WHERE state = 'open' AND deleted_at IS NULL";

export const openCheckouts = (db: Db): CheckoutRow[] => db.all(OPEN);

const openOn = (db: Db, on: Paid): CheckoutRow[] => {
  const [[column, id]] = Object.entries(on) as [[string, string]];
  return db.all(`${OPEN} AND ${column} = ?`, id);
};

/** The same row, and with it the same page, for all who press at once. */
function openRow(tx: Tx, on: Paid, accepted_by_name: string | null): CheckoutRow {
  const amount_minor = payableByCard(tx, on);
  if (!amount_minor) throw refuse("CONFLICT", "There is nothing left to pay by card here.");
  const [known] = openOn(tx, on);
  const [, { currency }] = dueOn(tx, on);
  if (known && known.amount_minor !== amount_minor) {
    throw refuse("CONFLICT", "What is due has just changed. Try again in a minute.");
  }
  if (known) update(tx, "card_checkouts", known.id, { accepted_by_name });
  const id =
    known?.id ?? insert(tx, "card_checkouts", { ...on, amount_minor, currency, accepted_by_name });
  lookSoon(tx);
  return tx.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE id = ?", id) as CheckoutRow;
}

/** Ends pages that ask for more or less than is due now. */
export async function endOutdated(service: Service, account: Account, on: Paid): Promise<void> {
  for (const row of openOn(account, on)) {
    if (row.amount_minor === payableByCard(account, on)) continue;
    const ended = row.session && (await openCards(service, account).endCheckout(row.session));
    account.write((tx) => settleCheckout(tx, row.id, ended || OVER));
  }
}

const OVER: Checkout = { session: "", url: null, state: "over", intent: null };

/** Looks whether the customers who were led to Stripe have paid. */
export async function lookAt(service: Service, account: Account, row: CheckoutRow): Promise<void> {
  if (!row.session) return;
  const checkout = await openCards(service, account).checkout(row.session);
  account.write((tx) => settleCheckout(tx, row.id, checkout));
}

/** Ends the open pages first, since afterwards nobody would hear of a payment. */
export async function leaveStripe(service: Service, account: Account): Promise<void> {
  // Where Stripe refuses the key there is nothing to end.
  await endAll(service, account).catch(() => {});
  await disconnect(service, account);
}

async function endAll(service: Service, account: Account): Promise<void> {
  for (const { id, session } of openCheckouts(account)) {
    const ended = session ? await openCards(service, account).endCheckout(session) : OVER;
    account.write((tx) => settleCheckout(tx, id, ended));
  }
}

export async function lookAtAll(service: Service, account: Account, on: Paid): Promise<void> {
  for (const row of openOn(account, on)) await lookAt(service, account, row);
}

/**
 * Writes down what Stripe says of a page: money that has come counts once, whatever became of the document meanwhile.
 * Answers false where the page is over for us.
 */
function settleCheckout(tx: Tx, id: string, { session, url, state, intent }: Checkout): boolean {
  const row = tx.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE id = ?", id);
  if (!row || row.state === "paid" || (row.state === "over" && state !== "paid")) return false;
  update(tx, "card_checkouts", id, { session: session || row.session, url, state, intent });
  if (state === "paid") notePayment(tx, row, session);
  return true;
}

function notePayment(tx: Tx, row: CheckoutRow, session: string): void {
  const { id } = row;
  const { amount_minor, invoice_id, quote_id } = row;
  const payment = {
    method: "card",
    amount_minor,
    reference: session,
    outside_id: session,
  } as const;
  if (invoice_id) {
    const { customer } = invoiceById(tx, invoice_id);
    recordPayment(by(tx, id, customer.name), invoice_id, payment);
    tellSurplus(tx, invoice_id, amount_minor);
  } else if (quote_id) {
    const quote = quoteById(tx, quote_id);
    const accepted_by_name = row.accepted_by_name ?? quote.customer.name;
    const guest = by(tx, id, accepted_by_name);
    recordDeposit(guest, quote, payment);
    // It was in time when they pressed.
    if (quote.status === "open") {
      acceptQuote(guest, quote_id, { accepted_by_name, accepted_via: "online" });
    } else
      remind(
        tx,
        quote,
        amount_minor,
        `deposit on quote ${quote.number}, which wasn't open any more`,
      );
  }
}

function by(tx: Tx, id: string, name: string): Tx {
  const guest: Actor = { kind: "guest", id, name };
  return { ...tx, by: guest };
}

/** Money that came too late or twice isn't only in the ledger: somebody has to decide about it. */
function tellSurplus(tx: Tx, invoiceId: string, paid: number): void {
  const { overpaid } = ledgerOf(tx, invoiceId);
  const invoice = invoiceById(tx, invoiceId);
  if (!overpaid) return;
  const why = invoice.status === "void" ? "which is void" : "more than was owed";
  remind(tx, invoice, Math.min(paid, overpaid.minor), `invoice ${invoice.number}, ${why}`);
}

function remind(tx: Tx, document: DocumentFields, minor: number, what: string): void {
  const { contact_id, company_id, customer, currency } = document;
  const amount = priced({ currency }, moneyValue(minor, currency));
  createTask(
    tx,
    newTask.parse({
      title: `Give ${amount} back, or settle it with ${customer.name}`.slice(0, 200),
      description: `${customer.name} paid ${amount} by card on ${what}. Refund it from the payments of the document, or in Stripe.`,
      due_at: tx.now,
      ...(contact_id && { contact_id }),
      ...(company_id && { company_id }),
    }),
  );
}
