/** Creates, changes, issues and voids quotes, and stores the customer's answer. */
import type { DraftVersion } from "../../../domain/api/billing/documents.ts";
import type { Quote, QuoteStatus } from "../../../domain/api/billing/quotes.ts";
import { moneyValue } from "../../../domain/money.ts";
import { quoteDeposit } from "../../../domain/totals.ts";
import { refuse } from "../../core/refusal.ts";
import { accountDay } from "../../core/settings/zone.ts";
import { type Account, insert, softDelete, type Tx, update } from "../../core/store/account.ts";
import { recordChange } from "../../core/store/change.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { checkOpenPageNow } from "../cards/connection.ts";
import {
  documentById,
  draftFields,
  issuedFields,
  minorOf,
  toBilledDocument,
} from "../documents.ts";
import { changeDraft } from "../drafts.ts";
import { documentLogFields } from "../invoices.ts";
import { readDraft } from "../read-draft.ts";
import type { QuoteBody } from "../request-schemas.ts";
import { type QuoteDraft, type StoredQuote, toColumns } from "../rows.ts";
import { reportAnswer } from "./answer-task.ts";

export const quoteById = (db: Db, id: string): StoredQuote => documentById(db, "quotes", id);

export const loadQuote = (db: Account | Tx, id: string): Quote => toQuote(db, quoteById(db, id));

export function toQuote(db: Account | Tx, row: StoredQuote): Quote {
  const money = (minor: number) => moneyValue(minor, row.currency);
  const deposits = depositTotals(db, row.id);
  return {
    ...toBilledDocument(db, row),
    status: row.status,
    effective_status: isExpired(db, row) ? "expired" : row.status,
    valid_until: row.valid_until,
    internal_memo: row.internal_memo,
    deposit_percent: row.deposit_percent,
    deposit_amount: row.deposit_minor === null ? null : money(row.deposit_minor),
    deposit: money(depositOf(row)),
    deposit_paid: money(deposits.paid),
    deposit_refunded: money(deposits.refunded),
    deposit_by_hand: deposits.by_hand === 1,
    accepted_by_name: row.accepted_by_name,
    accepted_at: row.accepted_at,
    accepted_via: row.accepted_via,
    declined_at: row.declined_at,
    declined_reason: row.declined_reason,
    voided_at: row.voided_at,
    converted_invoice_id: row.converted_invoice_id,
  };
}

/** A quote expires at the end of its last day, in the account's time zone. */
export const isExpired = (db: Account | Tx, { status, valid_until }: StoredQuote): boolean =>
  status === "open" && valid_until < accountDay(db);

export const depositOf = ({
  total_minor,
  deposit_percent,
  deposit_minor,
  currency,
}: StoredQuote) =>
  deposit_minor === null
    ? quoteDeposit(total_minor, { percent: deposit_percent }, currency)
    : Math.max(0, Math.min(deposit_minor, total_minor));

/** Returns the deposits that came in for a quote, less refunds. */
const depositTotals = (db: Db, id: string) =>
  db.get<{ paid: number; refunded: number; by_hand: 0 | 1 }>(
    `SELECT coalesce(sum(amount_minor), 0) AS paid,
       coalesce(-sum(amount_minor) FILTER (WHERE method = 'refund'), 0) AS refunded,
       coalesce(max(method <> 'refund' AND coalesce(reference, '') NOT GLOB 'cs_*'), 0) AS by_hand
     FROM invoice_payments WHERE quote_id = ? AND reversed_at IS NULL AND deleted_at IS NULL`,
    id,
  ) ?? { paid: 0, refunded: 0, by_hand: 0 };

export const createQuote = (tx: Tx, body: QuoteBody): string =>
  insert(tx, "quotes", toColumns(draftFields(tx, readQuote(tx, body))));

export function updateQuote(tx: Tx, id: string, body: QuoteBody): void {
  const before = quoteById(tx, id);
  if (before.status !== "draft") {
    throw refuse("CONFLICT", "This quote is issued, so nothing in it can change any more.");
  }
  const draft = draftFields(tx, readQuote(tx, body));
  changeDraft(tx, "quotes", before, draft, body, () => toQuote(tx, before));
}

function readQuote(tx: Tx, body: QuoteBody): QuoteDraft {
  const { valid_until, deposit_percent, deposit_amount, currency } = body;
  const deposit_minor =
    deposit_amount && !deposit_percent ? minorOf(deposit_amount, currency, "deposit_amount") : null;
  return { ...readDraft(tx, body), valid_until, deposit_percent, deposit_minor };
}

/** Does nothing if the quote is issued already. `cardProblem` is passed in, because its module imports this one. */
export function issueQuote(
  tx: Tx,
  id: string,
  cardProblem: (db: Db, minor: number, currency: string) => string | null,
  seen?: Partial<DraftVersion>,
): void {
  const draft = quoteById(tx, id);
  if (draft.status !== "draft") return;
  if (draft.valid_until < accountDay(tx)) {
    throw refuse("CONFLICT", "Its last day has passed. Choose a later one under “Valid until”.");
  }
  const issued = issuedFields(tx, "quote", draft, seen);
  const deposit = depositOf({ ...draft, ...issued });
  const problem = deposit > 0 && cardProblem(tx, deposit, draft.currency);
  if (problem) throw refuse("CONFLICT", problem);
  update(tx, "quotes", id, toColumns({ ...issued, status: "open" }));
  logQuote(tx, id, "issued");
}

/**
 * Accepts an expired quote, too, because the customer may have agreed by phone, or paid in time. Before a customer
 * accepts online, call `assertNotExpired`.
 */
export function acceptQuote(
  tx: Tx,
  id: string,
  accepted: Pick<StoredQuote, "accepted_by_name" | "accepted_via">,
): void {
  const quote = quoteById(tx, id);
  if (quote.status === "accepted") return;
  assertOpen(quote);
  update(tx, "quotes", id, { ...accepted, status: "accepted", accepted_at: tx.now });
  logQuote(tx, id, "accepted");
}

export function declineQuote(tx: Tx, id: string, declined_reason: string | null): void {
  const quote = quoteById(tx, id);
  if (quote.status === "declined") return;
  assertOpen(quote);
  update(tx, "quotes", id, { declined_reason, status: "declined", declined_at: tx.now });
  logQuote(tx, id, "declined");
}

export function assertNotExpired(db: Account | Tx, quote: StoredQuote): void {
  if (isExpired(db, quote)) {
    throw refuse("CONFLICT", `This quote was valid until ${quote.valid_until}. Ask for a new one.`);
  }
}

const WHY_NOT_OPEN: Partial<Record<QuoteStatus, string>> = {
  draft: "Issue this quote first.",
  accepted: "This quote was accepted already.",
  declined: "This quote was declined already.",
  void: "This quote was withdrawn.",
};

export function assertOpen({ status }: StoredQuote): void {
  const why = WHY_NOT_OPEN[status];
  if (why) throw refuse("CONFLICT", why);
}

/** Deletes a draft. An issued quote is voided instead, because its number stays taken. */
export function removeQuote(tx: Tx, id: string, isConfirmed: boolean): void {
  const row = tx.get<Pick<StoredQuote, "status" | "converted_invoice_id">>(
    "SELECT status, converted_invoice_id FROM quotes WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!row || row.status === "void") return;
  if (row.status === "draft") return void softDelete(tx, "quotes", id);
  if (!isConfirmed && !row.converted_invoice_id && depositTotals(tx, id).paid > 0) {
    throw refuse(
      "CONFLICT",
      "The customer paid a deposit on this quote. Voiding it gives nothing back.",
    );
  }
  update(tx, "quotes", id, { status: "void", voided_at: tx.now });
  logQuote(tx, id, "voided");
}

export function logQuote(
  tx: Tx,
  id: string,
  what: "issued" | "accepted" | "declined" | "voided" | "converted",
): void {
  // Any answer ends an open payment page for the deposit.
  checkOpenPageNow(tx, { quote_id: id });
  const row = quoteById(tx, id);
  const payload = toQuote(tx, row);
  const { accepted_by_name } = row;
  const metadata = { ...documentLogFields(row), total: payload.total.display, accepted_by_name };
  const entry = { entity: "quote", id, action: `quote_${what}`, metadata };
  if (what === "voided" || what === "converted") recordChange(tx, entry);
  else recordChange(tx, { ...entry, event: `quote.${what}`, payload });
  if (what === "accepted" || what === "declined") reportAnswer(tx, payload);
}
