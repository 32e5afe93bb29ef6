/** Holds a payment while the user enters it. */
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { Invoice } from "../../domain/api/billing/invoices.ts";
import type { PaymentMethod, PaymentReply } from "../../domain/api/billing/payments.ts";
import { PAYMENT_KEYS, type PaymentKey } from "../../domain/fields/payments.ts";
import { today } from "../../domain/invoices.ts";
import { fromMinorPreview } from "../../domain/money.ts";
import { apiClient } from "../api/client.ts";
import { changedMeanwhile } from "../records/form/changed-meanwhile.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { paidAmountFault } from "./amounts.ts";

const BLANK = Object.fromEntries(PAYMENT_KEYS.map((key) => [key, ""])) as Record<
  PaymentKey,
  string
>;

/** The amount starts with all that is still owed. */
export function usePayment(
  { id, currency, balance }: Pick<Invoice, "id" | "currency" | "balance">,
  onRecorded: () => void,
) {
  const [values, setValues] = useState({
    amount: fromMinorPreview(balance.minor, currency),
    ...BLANK,
    method: "bank_transfer" as PaymentMethod,
    received_at: today(),
    send_receipt: true,
  });
  const [knownBalance, setKnownBalance] = useState(balance.minor);
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const amount = values.amount.trim();
  const fault = paidAmountFault(amount, currency);

  async function record(event: FormEvent) {
    event.preventDefault();
    if (isSaving || !amount || fault) return;
    setSaving(true);
    setProblem(null);
    // Empty fields aren't sent.
    const typed = Object.entries({ ...values, amount }).flatMap(([name, value]) =>
      typeof value !== "string" ? [[name, value]] : value.trim() ? [[name, value.trim()]] : [],
    );
    try {
      const payment = { ...(Object.fromEntries(typed) as typeof values), balance: knownBalance };
      const reply = await apiClient.invoices.recordPayment(id, payment);
      showResult(reply.payment, values.send_receipt);
      onRecorded();
    } catch (failure) {
      // If the balance has changed meanwhile, recording the payment anyway is a decision of the user.
      setKnownBalance(changedMeanwhile<{ balance: number }>(failure)?.balance ?? knownBalance);
      setProblem(cleanErrorMessage(failure, "Could not record the payment"));
    }
    setSaving(false);
  }

  return {
    currency,
    values,
    set: (change: Partial<typeof values>) => setValues((now) => ({ ...now, ...change })),
    fault,
    problem,
    isSaving,
    canSave: amount !== "" && !fault && !isSaving,
    record,
  };
}

function showResult(payment: PaymentReply["payment"], wantedReceipt: boolean): void {
  const { receipt_number, receipt_error } = payment;
  if (!wantedReceipt) toast.success("Payment recorded. No receipt was emailed.");
  else if (receipt_error) {
    const words = `Payment recorded, but the receipt did not send: ${receipt_error}`;
    toast.warning(words, { duration: 15_000 });
  } else toast.success(`Payment recorded. Receipt ${receipt_number ?? ""} sent to your customer.`);
}
