import { useState } from "react";
import type { InvoicePayment, LedgerEntry } from "../../../domain/api/billing/payments.ts";
import { noteTexts } from "../../../domain/fields/payments.ts";
import { isStripeCardPayment, PAYMENT_METHODS } from "../../../domain/invoices.ts";
import { withCurrency } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { classes } from "../../ui/classes.ts";
import { confirm } from "../../ui/confirm.ts";
import { RefundDialog } from "./refund-dialog.tsx";

interface PaymentsProps {
  payments: readonly LedgerEntry[];
  actions: Actions;
}

export function Payments({ payments, actions }: PaymentsProps) {
  const [refunding, setRefunding] = useState<LedgerEntry | null>(null);
  if (payments.length === 0) return null;

  async function reverse(payment: InvoicePayment) {
    const isSure = await confirm({
      title: "Reverse this payment?",
      body: `The ${withCurrency(payment, payment.amount)} stops counting towards this invoice, so it is owed again. Use this for a payment recorded by mistake or one that bounced. The entry stays in the ledger, struck through.`,
      confirmLabel: "Reverse payment",
    });
    if (!isSure) return;
    await actions.run(
      `reverse:${payment.id}`,
      () => apiClient.invoices.reversePayment(payment.id),
      "Payment reversed. The entry stays in the ledger.",
    );
  }

  return (
    <SideCard title="Payments">
      <ul>
        {payments.map((payment) => {
          const { id, reversed, received_at, amount, left } = payment;
          const isCard = isStripeCardPayment(payment);
          const isPayment = payment.method !== "refund" && payment.method !== "credit_note";
          // The title already contains the number of a credit note.
          const notes = payment.method === "credit_note" ? [] : noteTexts(payment);
          const struck = reversed && "text-second line-through";
          return (
            <li key={id} className="border-line border-t py-2">
              <div className={classes("flex gap-3", struck)}>
                <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{nameOf(payment)}</span>
                <span className="font-medium">{amount.display}</span>
              </div>
              <div className="flex min-h-6 items-center gap-3 text-second text-small">
                <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">
                  {[received_at.slice(0, 10), ...notes, reversed && "reversed"]
                    .filter(Boolean)
                    .join(" · ")}
                </span>
                {isPayment && !reversed && left.minor > 0 && (
                  <CardAction
                    disabled={actions.running !== null}
                    onClick={() => (isCard ? setRefunding(payment) : reverse(payment))}
                  >
                    {isCard ? "Refund" : "Reverse"}
                  </CardAction>
                )}
              </div>
            </li>
          );
        })}
      </ul>
      <p className="pt-2 text-second text-small">
        Reversed payments stay visible. Payment history is what you reconcile against a bank
        statement, so it never silently changes.
      </p>
      {refunding && (
        <RefundDialog payment={refunding} actions={actions} onClose={() => setRefunding(null)} />
      )}
    </SideCard>
  );
}

function nameOf({ method, reference }: InvoicePayment): string {
  if (method === "refund") return "Refund";
  if (method === "credit_note") return `Credit note ${reference ?? ""}`;
  return PAYMENT_METHODS.find(({ value }) => value === method)?.label ?? "Payment";
}
