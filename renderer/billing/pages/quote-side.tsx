import { useState } from "react";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import type { Reach } from "../../../domain/api/calendar.ts";
import { quoteDaysLeft } from "../../../domain/invoices.ts";
import { withCurrency } from "../../../domain/papers.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { SideCard } from "../../ui/card.tsx";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";
import { reachWords } from "../../ui/reach-note.tsx";
import { AnswerDialog } from "./answer-dialog.tsx";

interface QuoteSideProps {
  quote: Quote;
  /** Who can open the page on which the customer accepts. */
  reach: Reach;
  reload: () => void;
}

export function QuoteSide({ quote, reach, reload }: QuoteSideProps) {
  const { title, text } = explainStatus(quote, reach);
  return (
    <>
      <SideCard title={title}>
        <p className="text-second [overflow-wrap:anywhere]">{text}</p>
        {quote.status === "open" && <Answers quote={quote} reload={reload} />}
      </SideCard>
      {quote.internal_memo && (
        <SideCard title="Internal note">
          <p className="whitespace-pre-line [overflow-wrap:anywhere]">{quote.internal_memo}</p>
        </SideCard>
      )}
    </>
  );
}

function Answers({ quote, reload }: { quote: Quote; reload: () => void }) {
  const [answer, setAnswer] = useState<"accepted" | "declined" | null>(null);
  return (
    <>
      <div className="mt-3 flex gap-2">
        <SecondaryButton className="flex-1" onClick={() => setAnswer("accepted")}>
          Mark accepted
        </SecondaryButton>
        <SecondaryButton className="flex-1" onClick={() => setAnswer("declined")}>
          Mark declined
        </SecondaryButton>
      </div>
      <p className="mt-2 text-second text-small">
        For a yes or no given by phone or in person.
        {quote.deposit.minor > 0 &&
          " A deposit is only collected when they accept through the link."}
      </p>
      {answer && (
        <AnswerDialog
          quote={quote}
          answer={answer}
          onClose={() => setAnswer(null)}
          onSaved={reload}
        />
      )}
    </>
  );
}

function explainStatus(quote: Quote, reach: Reach): { title: string; text: string } {
  switch (quote.effective_status) {
    case "draft":
      return {
        title: "Still a draft",
        text: "Drafts carry no number and can be changed freely. Issuing allocates the number (QT-…), freezes the amounts, and opens it for the customer to accept.",
      };
    case "expired":
      return {
        title: "Expired",
        text: `The valid-until date passed on ${quote.valid_until}. The link no longer lets them accept; you can still mark it accepted by hand, or void it and raise a new one.`,
      };
    case "open":
      return { title: "Waiting on the customer", text: waitingText(quote, reach) };
    case "accepted":
      return { title: "Accepted", text: acceptedText(quote) };
    case "declined":
      return {
        title: "Declined",
        text: `${on(quote.declined_at, "On ", ". ")}${quote.declined_reason ? `“${quote.declined_reason}”` : "No reason given."}`,
      };
    case "void":
      return {
        title: "Void",
        text: `Withdrawn${on(quote.voided_at, " on ")}. The number stays allocated.`,
      };
  }
}

const on = (time: string | null, before: string, after = ""): string =>
  time ? `${before}${formatDateText(time, "yyyy-MM-dd")}${after}` : "";

function waitingText(quote: Quote, reach: Reach): string {
  const { sent_at, deposit } = quote;
  const isReached = reach === "everybody";
  const offline = `the page where customers accept opens ${reachWords(reach)} only. Note their answer here.`;
  if (!sent_at) {
    return isReached
      ? "Not sent yet. Send it, or share the link, and the customer can accept online."
      : `Not sent yet. It goes out without a link, as ${offline}`;
  }
  const paying = deposit.minor > 0 ? ` by paying the ${withCurrency(quote, deposit)} deposit` : "";
  const days = quoteDaysLeft(quote);
  const left = days ? `${countOf(days, "day")} left.` : "Expires today.";
  const how = isReached
    ? `They can accept from the email${paying}.`
    : `The email has no link, as ${offline}`;
  return `${on(sent_at, "Sent ")}. ${how} ${left}`;
}

function depositText(quote: Quote): string {
  const { deposit, deposit_paid, deposit_refunded, deposit_by_hand } = quote;
  if (deposit_paid.minor > 0) {
    const paid = withCurrency(quote, deposit_paid);
    return deposit_by_hand ? `${paid} is paid already.` : `Deposit of ${paid} paid by card.`;
  }
  return deposit_refunded.minor > 0
    ? `Deposit of ${withCurrency(quote, deposit_refunded)} paid by card and refunded.`
    : `Deposit of ${withCurrency(quote, deposit)} was asked for but not collected online.`;
}

function acceptedText(quote: Quote): string {
  const { accepted_by_name, accepted_at, accepted_via, converted_invoice_id } = quote;
  const { deposit, deposit_paid } = quote;
  const by = accepted_via === "manual" ? "marked by you" : "online";
  return [
    `${accepted_by_name ?? "The customer"}${on(accepted_at, " on ")} (${by}).`,
    (deposit.minor > 0 || deposit_paid.minor > 0) && depositText(quote),
    converted_invoice_id
      ? "The invoice has been created — open it from the button above."
      : "Create the invoice when you are ready to bill. It starts as a draft with these lines, and any deposit already counts as paid.",
  ]
    .filter(Boolean)
    .join(" ");
}
