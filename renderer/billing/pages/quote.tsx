import { Ban, Receipt, Send } from "lucide-react";
import { useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import { quotePaper, withCurrency } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import { nullIfMissing } from "../../records/page/absent.tsx";
import { type Actions, useActions } from "../../records/page/use-actions.ts";
import { buttonClass, PrimaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";
import { QuoteStatus } from "../status.tsx";
import { useReach } from "../use-reach.ts";
import { DraftButtons, PdfButton } from "./buttons.tsx";
import { DocumentAbsent, DocumentFrame } from "./frame.tsx";
import { QuoteSide } from "./quote-side.tsx";
import { SendDialog } from "./send-dialog.tsx";
import { useShare } from "./share.tsx";

export function QuoteDetailPage() {
  const { id = "" } = useParams();
  // The key starts the page afresh for another quote, so that nothing of the former one shows.
  return <QuoteDetails key={id} id={id} />;
}

function QuoteDetails({ id }: { id: string }) {
  const load = useLoad(() => nullIfMissing(apiClient.quotes.get(id)), []);
  useReturn(load.reload);
  const reach = useReach();
  const actions = useActions(load.reload);
  const share = useShare("quotes", id);
  const [isSending, setSending] = useState(false);
  const quote = load.state === "loaded" ? load.value : null;
  if (!quote) return <DocumentAbsent noun="quote" load={load} />;

  const { status, effective_status, valid_until } = quote;
  const isOpen = status === "open" || status === "accepted";
  return (
    <>
      <DocumentFrame
        noun="quote"
        document={quote}
        status={<QuoteStatus of={quote} />}
        about={effective_status === "open" ? [`valid until ${valid_until}`] : []}
        actions={
          status === "draft" ? (
            <DraftButtons noun="quote" document={quote} actions={actions} />
          ) : (
            <>
              <PdfButton noun="quote" document={quote} />
              {isOpen && (
                <>
                  {share.button}
                  <ToolbarButton
                    icon={Ban}
                    title="Void this quote"
                    onClick={() => voidQuote(quote, actions)}
                  >
                    Void
                  </ToolbarButton>
                </>
              )}
              {effective_status === "open" && (
                <PrimaryButton type="button" icon={Send} onClick={() => setSending(true)}>
                  {quote.sent_at ? "Send again" : "Send quote"}
                </PrimaryButton>
              )}
              {status === "accepted" && <InvoiceButton quote={quote} actions={actions} />}
            </>
          )
        }
        bands={isOpen && share.bar}
        problem={actions.problem ?? (load.state === "loaded" ? (load.error ?? null) : null)}
        paper={quotePaper(quote)}
        addressed="Prepared for"
        isLate={effective_status === "expired"}
        side={<QuoteSide quote={quote} reach={reach} reload={load.reload} />}
      />
      {isSending && (
        <SendDialog
          noun="quote"
          document={quote}
          onClose={() => setSending(false)}
          onSent={load.reload}
        />
      )}
    </>
  );
}

interface QuoteActionProps {
  quote: Quote;
  actions: Actions;
}

function InvoiceButton({ quote: { id, converted_invoice_id }, actions }: QuoteActionProps) {
  const navigate = useNavigate();
  if (converted_invoice_id) {
    return (
      <Link to={`/invoices/${converted_invoice_id}`} className={buttonClass("accent")}>
        Open invoice
      </Link>
    );
  }
  const convert = () =>
    actions.run(
      "convert",
      async () => {
        const { invoice_id } = await apiClient.quotes.convert(id);
        navigate(`/invoices/${invoice_id}`);
      },
      "Draft invoice created from this quote.",
    );
  return (
    <PrimaryButton
      type="button"
      icon={Receipt}
      disabled={actions.running !== null}
      loading={actions.running === "convert"}
      loadingLabel="Creating…"
      onClick={convert}
    >
      Create invoice
    </PrimaryButton>
  );
}

async function voidQuote(quote: Quote, actions: Actions): Promise<void> {
  const { id, deposit_paid, deposit_by_hand, converted_invoice_id } = quote;
  const confirmPaid = deposit_paid.minor > 0 && !converted_invoice_id;
  const refund = deposit_by_hand ? "give it back yourself" : "refund it in Stripe";
  const paid = confirmPaid
    ? ` The customer paid a ${withCurrency(quote, deposit_paid)} deposit on it. Voiding does not refund it: ${refund}, or convert the quote to an invoice to keep the payment on record.`
    : "";
  const isSure = await confirm({
    title: "Void this quote?",
    body: `It keeps its number and stays in your records marked void. The customer's link will say the quote was withdrawn. Raise a new quote to replace it.${paid}`,
    confirmLabel: confirmPaid ? "Void anyway" : "Void quote",
  });
  if (!isSure) return;
  await actions.run("void", () => apiClient.quotes.delete(id, { confirmPaid }), "Quote voided.");
}
