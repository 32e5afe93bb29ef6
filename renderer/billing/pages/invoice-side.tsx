import type { ReactNode } from "react";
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
  const { status, balance, amount_paid, total } = invoice;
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
        </SideCard>
        {money}
      </>
    );
  }
  const isOwed = balance.minor > 0;
  return (
    <>
      <SideCard>
        <Figure label={isOwed ? "Outstanding" : "Paid in full"} isGood={!isOwed}>
          {withCurrency(invoice, isOwed ? balance : total)}
        </Figure>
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

const Figure = (props: { label: string; isGood: boolean; children: ReactNode }) => (
  <>
    <div className="text-second text-small">{props.label}</div>
    <div className={classes("text-heading", props.isGood ? "text-success" : "text-warning")}>
      {props.children}
    </div>
  </>
);
