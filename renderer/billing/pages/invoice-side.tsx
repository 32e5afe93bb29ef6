import type { ReactNode } from "react";
import { Link } from "react-router";
import type { LedgerReply } from "../../../domain/api/billing/payments.ts";
import { isStripeCardPayment, settledSplit } from "../../../domain/invoices.ts";
import { moneyValue } from "../../../domain/money.ts";
import { withCurrency } from "../../../domain/papers.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { SideCard } from "../../ui/card.tsx";
import { classes } from "../../ui/classes.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { CreditNotes } from "./credit-notes.tsx";
import type { InvoiceParts } from "./invoice.tsx";
import { PaymentForm } from "./payment-form.tsx";
import { Payments } from "./payments.tsx";
import { Repeat } from "./repeat.tsx";

interface InvoiceSideProps {
  parts: InvoiceParts;
  actions: Actions;
  reload: () => void;
}

export function InvoiceSide({ parts, actions, reload }: InvoiceSideProps) {
  const { invoice, ledger, credits, repeat } = parts;
  const { status, balance, amount_paid } = invoice;
  const repeats = <Repeat invoice={invoice} repeat={repeat} actions={actions} onRetry={reload} />;
  if (status === "draft") {
    return (
      <>
        <SideCard title="Still a draft">
          <p className="text-second">
            Drafts carry no number and can be changed freely. Issuing allocates the number, freezes
            the amounts and the exchange rate, and cannot be undone.
          </p>
        </SideCard>
        {repeats}
      </>
    );
  }
  const money = ledger ? (
    <Payments payments={ledger.payments} actions={actions} />
  ) : (
    <SideCard>
      <FailureLine onRetry={reload}>
        Couldn't load this invoice's payments, so the list of them is missing and a credit may show
        as paid.
      </FailureLine>
    </SideCard>
  );
  if (status === "void") {
    return (
      <>
        <SideCard title="Voided">
          <p className="text-second">
            Nothing is owed on a voided invoice.
            {amount_paid.minor > 0 && " What was paid or credited stays recorded below."}
          </p>
          {ledger?.overpaid && <PaidOnVoid ledger={ledger} />}
        </SideCard>
        {money}
      </>
    );
  }
  const isOwed = balance.minor > 0;
  return (
    <>
      <SideCard>
        {isOwed ? (
          <Figure label="Outstanding" isGood={false}>
            {withCurrency(invoice, balance)}
          </Figure>
        ) : (
          <Settled invoice={invoice} ledger={ledger} />
        )}
        {ledger?.overpaid && (
          <p className="mt-2 text-warning">
            {withCurrency(invoice, ledger.overpaid)} more arrived than was owed. Recorded as-is —
            money arriving is a fact regardless of what the invoice expected.
          </p>
        )}
        {isOwed && (
          // After each payment, the form starts again with the amount that is left.
          <PaymentForm key={balance.minor} invoice={invoice} onRecorded={reload} />
        )}
      </SideCard>
      {money}
      <CreditNotes invoice={invoice} credits={credits} actions={actions} onRetry={reload} />
      {repeats}
    </>
  );
}

/** If a credit note has settled a part, the customer hasn't paid the whole invoice. */
function Settled({ invoice, ledger }: Pick<InvoiceParts, "invoice" | "ledger">) {
  const { amount_paid, total, currency } = invoice;
  const { paidMinor, creditedMinor } = settledSplit(amount_paid.minor, ledger?.payments ?? []);
  if (paidMinor >= total.minor) {
    return (
      <Figure label="Paid in full" isGood>
        {withCurrency(invoice, total)}
      </Figure>
    );
  }
  const [minor, how] = paidMinor > 0 ? [paidMinor, "paid"] : [creditedMinor, "credited"];
  return (
    <Figure label="Nothing is owed" isGood>
      {withCurrency(invoice, moneyValue(minor, currency))} {how}
    </Figure>
  );
}

/** Says what to do with money that was paid on a void invoice. */
function PaidOnVoid({ ledger: { next_from, payments } }: { ledger: LedgerReply }) {
  if (next_from) {
    return (
      <p className="mt-2 text-second">
        The payment counts on the next invoice that you create from{" "}
        <Link to={`/quotes/${next_from}`} className="font-medium underline">
          its quote
        </Link>
        .
      </p>
    );
  }
  const isCard = payments.some(
    (payment) => payment.left.minor > 0 && !payment.reversed && isStripeCardPayment(payment),
  );
  return (
    <p className="mt-2 text-second">
      {isCard
        ? "Refund the payment below. The customer then pays the invoice that replaces this one."
        : "Does another invoice replace this one? Then reverse the payment below, and record it there. Otherwise, give the money back."}
    </p>
  );
}

const Figure = (props: { label: string; isGood: boolean; children: ReactNode }) => (
  <>
    <div className="text-second text-small">{props.label}</div>
    <div className={classes("text-heading", props.isGood ? "text-success" : "text-warning")}>
      {props.children}
    </div>
  </>
);
