/** Quotes: drafts that change at will, issuing, the customer's answer, and the invoice made of them. */
import type { ShownDraft } from "../../../domain/api/billing/documents.ts";
import type { Quote, QuoteStatus } from "../../../domain/api/billing/quotes.ts";
import { moneyValue } from "../../../domain/money.ts";
import { quoteDeposit } from "../../../domain/totals.ts";
import { refuse } from "../../ground/refusal.ts";
import { accountDay } from "../../ground/settings/zone.ts";
import { type Account, insert, softDelete, type Tx, update } from "../../ground/store/account.ts";
import { change } from "../../ground/store/change.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { checkPages } from "../cards/connection.ts";
import { documentById, draftFields, issuedFields, minorOf, shownDocument } from "../documents.ts";
import { changeDraft } from "../drafts.ts";
import { aboutDocument } from "../invoices.ts";
import type { QuoteBody } from "../payload.ts";
import { readDraft } from "../read-draft.ts";
import { columnsFor, type StoredQuote } from "../rows.ts";

export const quoteById = (db: Db, id: string): StoredQuote => documentById(db, "quotes", id);

export const shownQuote = (db: Account | Tx, id: string): Quote => quoteOf(db, quoteById(db, id));

export function quoteOf(db: Account | Tx, row: StoredQuote): Quote {
  const money = (minor: number) => moneyValue(minor, row.currency);
  const deposits = depositsOn(db, row.id);
  return {
    ...shownDocument(db, row),
    status: row.status,
    effective_status: hasRunOut(db, row) ? "expired" : row.status,
    valid_until: row.valid_until,
    internal_memo: row.internal_memo,
    deposit_percent: row.deposit_percent,
    deposit_amount: row.deposit_minor === null ? null : money(row.deposit_minor),
    deposit: money(depositOf(row)),
    deposit_paid: money(deposits.paid),
    deposit_refunded: money(deposits.refunded),
    accepted_by_name: row.accepted_by_name,
    accepted_at: row.accepted_at,
    accepted_via: row.accepted_via,
    declined_at: row.declined_at,
    declined_reason: row.declined_reason,
    voided_at: row.voided_at,
    converted_invoice_id: row.converted_invoice_id,
  };
}

/** From the end of its last day, where the account is. */
export const hasRunOut = (db: Account | Tx, { status, valid_until }: StoredQuote): boolean =>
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

/** What came in for it, less what was refunded. */
const depositsOn = (db: Db, id: string) =>
  db.get<{ paid: number; refunded: number }>(
    `SELECT coalesce(sum(amount_minor), 0) AS paid,
       coalesce(-sum(amount_minor) FILTER (WHERE method = 'refund'), 0) AS refunded
     FROM invoice_payments WHERE quote_id = ? AND reversed_at IS NULL AND deleted_at IS NULL`,
    id,
  ) ?? { paid: 0, refunded: 0 };

/** Answers its id. */
export const createQuote = (tx: Tx, body: QuoteBody): string =>
  insert(tx, "quotes", columnsFor(fieldsOf(tx, body)));

export function updateQuote(tx: Tx, id: string, body: QuoteBody): void {
  const before = quoteById(tx, id);
  if (before.status !== "draft") {
    throw refuse("CONFLICT", "This quote is issued, so nothing in it can change any more.");
  }
  changeDraft(tx, "quotes", before, fieldsOf(tx, body), body, () => quoteOf(tx, before));
}

function fieldsOf(tx: Tx, body: QuoteBody) {
  const { valid_until, deposit_percent, deposit_amount, currency } = body;
  const deposit_minor =
    deposit_amount && !deposit_percent ? minorOf(deposit_amount, currency, "deposit_amount") : null;
  return draftFields(tx, { ...readDraft(tx, body), valid_until, deposit_percent, deposit_minor });
}

/** Once, however often it is asked. */
export function issueQuote(
  tx: Tx,
  id: string,
  whyNoCard: (db: Db, minor: number, currency: string) => string | null,
  shown?: Partial<ShownDraft>,
): void {
  const draft = quoteById(tx, id);
  if (draft.status !== "draft") return;
  if (draft.valid_until < accountDay(tx)) {
    throw refuse("CONFLICT", "Its last day has passed. Choose a later one under “Valid until”.");
  }
  const issued = issuedFields(tx, "quote", draft, shown);
  const deposit = depositOf({ ...draft, ...issued });
  const problem = deposit > 0 && whyNoCard(tx, deposit, draft.currency);
  if (problem) throw refuse("CONFLICT", problem);
  update(tx, "quotes", id, columnsFor({ ...issued, status: "open" }));
  tell(tx, id, "issued");
}

/** Also after its last day: the yes came by phone, or in time by card. Who accepts online is asked `assertInTime` first. */
export function acceptQuote(
  tx: Tx,
  id: string,
  accepted: Pick<StoredQuote, "accepted_by_name" | "accepted_via">,
): void {
  const quote = quoteById(tx, id);
  if (quote.status === "accepted") return;
  assertOpen(quote);
  update(tx, "quotes", id, { ...accepted, status: "accepted", accepted_at: tx.now });
  tell(tx, id, "accepted");
}

export function declineQuote(tx: Tx, id: string, declined_reason: string | null): void {
  const quote = quoteById(tx, id);
  if (quote.status === "declined") return;
  assertOpen(quote);
  update(tx, "quotes", id, { declined_reason, status: "declined", declined_at: tx.now });
  tell(tx, id, "declined");
}

export function assertInTime(db: Account | Tx, quote: StoredQuote): void {
  if (hasRunOut(db, quote)) {
    throw refuse("CONFLICT", `This quote was valid until ${quote.valid_until}. Ask for a new one.`);
  }
}

const CLOSED: Partial<Record<QuoteStatus, string>> = {
  draft: "Issue this quote first.",
  accepted: "This quote was accepted already.",
  declined: "This quote was declined already.",
  void: "This quote was withdrawn.",
};

export function assertOpen({ status }: StoredQuote): void {
  const why = CLOSED[status];
  if (why) throw refuse("CONFLICT", why);
}

/** Deletes a draft, which has no number yet, and voids what was issued, whose number stays taken. */
export function removeQuote(tx: Tx, id: string, isConfirmed: boolean): void {
  const row = tx.get<Pick<StoredQuote, "status" | "converted_invoice_id">>(
    "SELECT status, converted_invoice_id FROM quotes WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!row || row.status === "void") return;
  if (row.status === "draft") return void softDelete(tx, "quotes", id);
  if (!isConfirmed && !row.converted_invoice_id && depositsOn(tx, id).paid > 0) {
    throw refuse(
      "CONFLICT",
      "The customer paid a deposit on this quote. Voiding it gives nothing back.",
    );
  }
  update(tx, "quotes", id, { status: "void", voided_at: tx.now });
  tell(tx, id, "voided");
}

export function tell(
  tx: Tx,
  id: string,
  what: "issued" | "accepted" | "declined" | "voided" | "converted",
): void {
  // Whoever answers or withdraws it ends a payment page that is open for its deposit.
  checkPages(tx, { quote_id: id });
  const row = quoteById(tx, id);
  const payload = quoteOf(tx, row);
  const { accepted_by_name } = row;
  const metadata = { ...aboutDocument(row), total: payload.total.display, accepted_by_name };
  const entry = { entity: "quote", id, action: `quote_${what}`, metadata };
  if (what === "voided" || what === "converted") change(tx, entry);
  else change(tx, { ...entry, event: `quote.${what}`, payload });
}
