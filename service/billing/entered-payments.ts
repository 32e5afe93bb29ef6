/** Records payments that the user enters, and sends a receipt if wanted. */
import { z } from "zod";
import type { PaymentReply } from "../../domain/api/billing/payments.ts";
import { PAYMENT_FIELDS, type PaymentNotes } from "../../domain/fields/payments.ts";
import { PAYMENT_METHODS } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { withCurrency } from "../../domain/papers.ts";
import { type line, text } from "../core/http/read.ts";
import { fieldSchemas } from "../core/records/request-schemas.ts";
import { refuse, refuseField } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { runOnce } from "../core/store/once.ts";
import { minorOf } from "./documents.ts";
import { sendReceipt } from "./emails/receipts.ts";
import { invoiceById } from "./invoices.ts";
import { assertPayable, paymentById, recordPayment, toPayment } from "./payments.ts";
import { assertNotAhead, date, amount as typedAmount } from "./request-schemas.ts";

const notes = fieldSchemas(PAYMENT_FIELDS) as Record<keyof PaymentNotes, ReturnType<typeof line>>;

export const enteredPayment = z.object({
  ...notes,
  request_id: text(100).optional(),
  amount: typedAmount,
  balance: z.int().optional(),
  method: z.enum(PAYMENT_METHODS.map(({ value }) => value)),
  // A time is accepted, too, but only its day counts.
  received_at: text(40)
    .transform((typed) => typed.slice(0, 10))
    .pipe(date),
  send_receipt: z.boolean().default(false),
});

export async function enterPayment(
  service: Service,
  account: Account,
  invoiceId: string,
  {
    request_id,
    send_receipt,
    balance: shownBalance,
    amount,
    ...payment
  }: z.output<typeof enteredPayment>,
): Promise<PaymentReply["payment"]> {
  const { id } = account.write((tx) =>
    runOnce(tx, request_id, () => {
      assertPayable(tx, invoiceId);
      const invoice = invoiceById(tx, invoiceId);
      const { currency, balance_minor: balance } = invoice;
      // Two people may enter the same payment from a bank statement.
      if (shownBalance !== undefined && shownBalance !== balance) {
        const remaining =
          balance > 0 ? withCurrency(invoice, moneyValue(balance, currency)) : "nothing";
        const message = `Somebody else has recorded something here meanwhile, and ${remaining} is left to pay. Record again if this is another payment.`;
        throw refuse("CHANGED", message, { present: { balance } });
      }
      const amount_minor = minorOf(amount, currency, "amount");
      if (amount_minor <= 0) throw refuseField("amount", "is not above 0");
      assertNotAhead(tx, "received_at", payment.received_at);
      return recordPayment(tx, invoiceId, { ...payment, amount_minor });
    }),
  );
  const receipt = send_receipt
    ? await sendReceipt(service, account, id)
    : { receipt_number: null, receipt_error: null };
  return { ...toPayment(paymentById(account, id)), ...receipt };
}
