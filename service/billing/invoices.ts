/** Creates, changes, issues and voids invoices, and keeps their balance up to date. */
import type {
  Invoice,
  InvoiceIssueBody,
  InvoiceStatus,
} from "../../domain/api/billing/invoices.ts";
import type { EventPayloads } from "../../domain/events.ts";
import { addDays, daysToPay } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { withCurrency } from "../../domain/papers.ts";
import { changesOf } from "../core/records/changes.ts";
import { refuse } from "../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { checkOpenPageNow } from "./cards/connection.ts";
import {
  documentById,
  draftFields,
  isExempt,
  issuedFields,
  type LastKnown,
  toBilledDocument,
} from "./documents.ts";
import { changeDraft } from "./drafts.ts";
import { readDraft } from "./read-draft.ts";
import { calculateTotals } from "./reckoning.ts";
import { completeRefundTask, createRefundTask } from "./refund-task.ts";
import { assertNotAhead, type InvoiceBody } from "./request-schemas.ts";
import {
  type DocumentFields,
  type InvoiceDraft,
  type Line,
  type StoredInvoice,
  toColumns,
} from "./rows.ts";
import { linkBilledTime, unlinkBilledTime } from "./time/billed-time.ts";

export const invoiceById = (db: Db, id: string): StoredInvoice => documentById(db, "invoices", id);

export const loadInvoice = (db: Db, id: string): Invoice => toInvoice(db, invoiceById(db, id));

export function toInvoice(db: Db, row: StoredInvoice): Invoice {
  return {
    ...toBilledDocument(db, row),
    status: row.status,
    due_date: row.due_date,
    amount_paid: moneyValue(row.paid_minor, row.currency),
    balance: moneyValue(balanceOf(row), row.currency),
    first_invoice_id: row.first_invoice_id,
  };
}

const balanceOf = ({ status, total_minor, paid_minor }: StoredInvoice): number =>
  status === "void" ? 0 : Math.max(0, total_minor - paid_minor);

export const createInvoice = (tx: Tx, body: InvoiceBody): string =>
  addInvoice(tx, readInvoice(tx, body));

export function addInvoice(
  tx: Tx,
  draft: InvoiceDraft & LastKnown & { first_invoice_id?: string },
): string {
  const id = insert(tx, "invoices", toColumns(draftFields(tx, draft)));
  linkBilledTime(tx, id, draft.lines);
  return id;
}

export function updateInvoice(tx: Tx, id: string, body: InvoiceBody): void {
  const before = invoiceById(tx, id);
  if (before.status !== "draft") throw alreadyIssued();
  const draft = draftFields(tx, readInvoice(tx, body));
  const received = moneyValue(receivedFor(tx, id), before.currency);
  if (draft.currency !== before.currency && received.minor !== 0) {
    const message = `${withCurrency(before, received)} was paid on this already, so it stays in ${before.currency}.`;
    throw refuse("CONFLICT", message);
  }
  const isChanged = changeDraft(tx, "invoices", before, draft, body, () => toInvoice(tx, before));
  if (isChanged) linkBilledTime(tx, id, draft.lines);
}

/** Replaces the lines of a draft, and links the time entries in them. */
export function changeLines(tx: Tx, { id, ...draft }: StoredInvoice, lines: Line[]): void {
  if (draft.status !== "draft") throw alreadyIssued();
  update(tx, "invoices", id, toColumns(calculateTotals({ ...draft, lines }, isExempt(tx, draft))));
  linkBilledTime(tx, id, lines);
}

const alreadyIssued = () =>
  refuse("CONFLICT", "This invoice is issued, so nothing in it can change any more.");

const readInvoice = (tx: Tx, body: InvoiceBody): InvoiceDraft => ({
  ...readDraft(tx, body),
  due_date: body.due_date,
});

/** Does nothing if the invoice is issued already. */
export function issueInvoice(
  tx: Tx,
  id: string,
  { issue_date, ...seen }: Partial<InvoiceIssueBody> = {},
): void {
  const draft = invoiceById(tx, id);
  if (draft.status !== "draft") return;
  if (issue_date) assertNotAhead(tx, "issue_date", issue_date);
  const issued = issuedFields(tx, "invoice", draft, seen);
  const dates = issue_date && { issue_date, due_date: addDays(issue_date, daysToPay(draft)) };
  update(tx, "invoices", id, toColumns({ ...issued, ...dates, status: "issued" }));
  logInvoice(tx, id, "invoice_issued", "invoice.issued");
  const invoice = updateBalance(tx, id);
  const surplus = invoice.paid_minor - invoice.total_minor;
  // The deposit of a quote may be more than its first invoice.
  if (surplus > 0) {
    createRefundTask(
      tx,
      invoice,
      surplus,
      (paid) =>
        `${paid} more than invoice ${invoice.number} asks for. Give it back, or take it off the next invoice by a discount without tax.`,
    );
  }
}

/** Deletes a draft. An issued invoice is voided instead, because its number stays taken. */
export function removeInvoice(tx: Tx, id: string, isConfirmed: boolean): void {
  if (!tx.get("SELECT 1 FROM invoices WHERE id = ? AND deleted_at IS NULL", id)) return;
  const row = invoiceById(tx, id);
  if (row.status === "void") return;
  if (row.status === "draft") {
    tx.run("UPDATE invoice_payments SET invoice_id = NULL WHERE invoice_id = ?", id);
    softDelete(tx, "invoices", id);
  } else {
    const received = moneyValue(receivedFor(tx, id), row.currency);
    if (!isConfirmed && received.minor > 0) {
      throw refuse(
        "INVOICE_HAS_PAYMENTS",
        `${withCurrency(row, received)} was paid on this invoice.`,
      );
    }
    update(tx, "invoices", id, { status: "void" });
    updateBalance(tx, id);
    softDelete(tx, "invoice_schedules", id, "invoice_id");
    logInvoice(tx, id, "invoice_voided", "invoice.voided");
  }
  const surplus = row.paid_minor - row.total_minor;
  if (releaseQuote(tx, id) && surplus > 0) completeRefundTask(tx, row, surplus);
  unlinkBilledTime(tx, id);
}

/** The quote can become another invoice, which then gets all that was paid on this one. Returns false if there is none. */
function releaseQuote(tx: Tx, invoiceId: string): boolean {
  tx.run(
    `UPDATE invoice_payments SET quote_id = q.id FROM quotes q
     WHERE q.converted_invoice_id = ?1 AND q.status = 'accepted' AND q.deleted_at IS NULL
       AND invoice_id = ?1 AND quote_id IS NULL AND invoice_payments.currency = q.currency
       AND method <> 'credit_note' AND reversed_at IS NULL AND invoice_payments.deleted_at IS NULL`,
    invoiceId,
  );
  const release = "UPDATE quotes SET converted_invoice_id = NULL WHERE converted_invoice_id = ?";
  return tx.run(release, invoiceId) > 0;
}

/** Returns the money received, less refunds. Credit notes don't count. */
export const receivedFor = (db: Db, id: string): number =>
  db.get<{ minor: number }>(
    `SELECT coalesce(sum(amount_minor), 0) AS minor FROM invoice_payments
     WHERE invoice_id = ? AND method <> 'credit_note' AND reversed_at IS NULL AND deleted_at IS NULL`,
    id,
  )?.minor ?? 0;

/** Recalculates what is paid and owed. Call this after each change to the ledger. */
export function updateBalance(tx: Tx, id: string): StoredInvoice {
  const before = invoiceById(tx, id);
  const after = updateBalanceSilently(tx, before);
  const { status, paid_minor: paid } = after;
  // A workflow may thank the customer for paying, which would be wrong if the invoice was only written off.
  const isWrittenOff = paid > 0 && receivedFor(tx, id) <= 0;
  if (status === "paid" && before.status !== "paid" && !isWrittenOff) {
    const payload = loadInvoice(tx, id);
    recordChange(tx, {
      entity: "invoice",
      id,
      action: "paid",
      logged: false,
      event: "invoice.paid",
      payload,
    });
  }
  return after;
}

/** Recalculates the balance without an event, so that no workflow starts. */
export function updateBalanceSilently(tx: Tx, before: StoredInvoice): StoredInvoice {
  const { id } = before;
  const { paid } = tx.get<{ paid: number }>(
    `SELECT coalesce(sum(amount_minor), 0) AS paid FROM invoice_payments
     WHERE invoice_id = ? AND reversed_at IS NULL AND deleted_at IS NULL`,
    id,
  ) as { paid: number };
  const after = { ...before, status: statusAfter(before, paid), paid_minor: paid };
  const { status } = after;
  const changes = changesOf(before, { status, paid_minor: paid, balance_minor: balanceOf(after) });
  if (changes) {
    update(tx, "invoices", id, { ...changes });
    checkOpenPageNow(tx, { invoice_id: id });
  }
  return { ...before, ...changes };
}

function statusAfter({ status, total_minor }: StoredInvoice, paid: number): InvoiceStatus {
  if (status === "draft" || status === "void") return status;
  if (paid >= total_minor) return "paid";
  return paid > 0 ? "partially_paid" : "issued";
}

/** The details that the activity log stores about an invoice or quote. */
export const documentLogFields = ({
  number,
  customer,
  contact_id,
  company_id,
  currency,
}: DocumentFields) => ({
  number,
  customer_name: customer.name,
  contact_id,
  company_id,
  currency,
});

function logInvoice(
  tx: Tx,
  id: string,
  action: string,
  event: Extract<keyof EventPayloads, "invoice.issued" | "invoice.voided">,
): void {
  const row = invoiceById(tx, id);
  const payload = toInvoice(tx, row);
  const metadata = { ...documentLogFields(row), total: payload.total.display };
  recordChange(tx, { entity: "invoice", id, action, metadata, event, payload });
}
