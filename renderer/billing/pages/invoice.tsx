import { Ban, Send } from "lucide-react";
import { useState } from "react";
import { useParams } from "react-router";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import { daysLate, settledSplit } from "../../../domain/invoices.ts";
import { invoicePaper } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import { nullIfMissing } from "../../records/page/absent.tsx";
import { type Actions, useActions } from "../../records/page/use-actions.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { homeCountry } from "../../ui/country.ts";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";
import { InvoiceStatus } from "../status.tsx";
import { DraftButtons, PdfButton } from "./buttons.tsx";
import { DocumentAbsent, DocumentFrame } from "./frame.tsx";
import { InvoiceSide } from "./invoice-side.tsx";
import { SendDialog } from "./send-dialog.tsx";
import { useShare } from "./share.tsx";

export function InvoiceDetailPage() {
  const { id = "" } = useParams();
  // The key starts the page afresh for another invoice, so that nothing of the former one shows.
  return <InvoiceDetails key={id} id={id} />;
}

export type InvoiceParts = NonNullable<Awaited<ReturnType<typeof loadInvoice>>>;

/** A part that can't be loaded is null, so that the others still show. */
async function loadInvoice(id: string) {
  const { get, ledger } = apiClient.invoices;
  const loading = nullIfMissing(get(id));
  const [invoice, payments, credits, repeat] = await Promise.all([
    loading,
    ledger(id).catch(() => null),
    apiClient.creditNotes.list(id).catch(() => null),
    loadRepeat(id, loading).catch(() => null),
  ]);
  return invoice && { invoice, ledger: payments, credits, repeat };
}

/**
 * Returns the schedule of this invoice. If the schedule of another invoice has made this one, returns that schedule and
 * the other invoice.
 */
async function loadRepeat(id: string, loading: Promise<Invoice | null>) {
  const { get, recurringGet } = apiClient.invoices;
  const [schedule, invoice] = await Promise.all([recurringGet(id), loading]);
  const firstId = invoice?.first_invoice_id;
  if (schedule || !firstId) return { schedule, first: null };
  const first = await nullIfMissing(get(firstId));
  const firstSchedule = first && (await recurringGet(firstId));
  return firstSchedule ? { schedule: firstSchedule, first } : { schedule, first: null };
}

function InvoiceDetails({ id }: { id: string }) {
  const load = useLoad(() => loadInvoice(id), []);
  useReturn(load.reload);
  const actions = useActions(load.reload);
  const share = useShare("invoices", id);
  const [isSending, setSending] = useState(false);
  const parts = load.state === "loaded" ? load.value : null;
  if (!parts) return <DocumentAbsent noun="invoice" load={load} />;

  const { invoice, ledger, repeat } = parts;
  const loss = repeat?.schedule && !repeat.first ? "It stops repeating, too." : "";
  const settled = settledSplit(invoice.amount_paid.minor, ledger?.payments ?? []);
  return (
    <>
      <DocumentFrame
        noun="invoice"
        document={invoice}
        status={<InvoiceStatus of={invoice} />}
        // The status of a late invoice doesn't say whether it was sent.
        about={
          !invoice.sent_at && daysLate(invoice.due_date, invoice.status) ? ["not sent yet"] : []
        }
        actions={
          invoice.status === "draft" ? (
            <DraftButtons noun="invoice" document={invoice} actions={actions} loss={loss} />
          ) : (
            <>
              <PdfButton noun="invoice" document={invoice} />
              {share.button}
              {invoice.status !== "void" && (
                <>
                  <ToolbarButton
                    icon={Ban}
                    title="Void this invoice"
                    onClick={() => voidInvoice(invoice, actions, loss)}
                  >
                    Void
                  </ToolbarButton>
                  <PrimaryButton type="button" icon={Send} onClick={() => setSending(true)}>
                    {invoice.sent_at ? "Send again" : "Send invoice"}
                  </PrimaryButton>
                </>
              )}
            </>
          )
        }
        bands={share.bar}
        problem={actions.problem ?? (load.state === "loaded" ? (load.error ?? null) : null)}
        paper={invoicePaper(invoice, homeCountry(), settled)}
        addressed="Bill to"
        side={<InvoiceSide parts={parts} actions={actions} reload={load.reload} />}
      />
      {isSending && (
        <SendDialog
          noun="invoice"
          document={invoice}
          onClose={() => setSending(false)}
          onSent={load.reload}
        />
      )}
    </>
  );
}

/** Asks a second time if the invoice has payments, with the amount that the service names. */
async function voidInvoice({ id }: Invoice, actions: Actions, loss: string): Promise<void> {
  const isSure = await confirm({
    title: "Void this invoice?",
    body: `It keeps its number and stays in your records marked void. A missing number in a run of invoices is exactly what an auditor looks for, so nothing is removed. Raise a new invoice to replace it.${loss && ` ${loss}`}`,
    confirmLabel: "Void invoice",
  });
  if (!isSure) return;
  await actions.run(
    "void",
    async () => {
      const reply = await apiClient.invoices.delete(id);
      if (reply.ok) return true;
      const isSureStill = await confirm({
        title: "This invoice has payments on it",
        body: `${reply.message} The payments and credit notes stay recorded against the voided invoice; nothing is refunded and nothing is removed.`,
        confirmLabel: "Void anyway",
      });
      if (isSureStill) await apiClient.invoices.delete(id, { confirmPaid: true });
      return isSureStill;
    },
    (isVoid) => (isVoid ? "Invoice voided." : null),
  );
}
