/** Credit notes lower what is owed without giving money back. */
import { Plus } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { CreditNote } from "../../../domain/api/billing/payments.ts";
import { apiClient } from "../../api/client.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { classes } from "../../ui/classes.ts";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { CreditForm } from "./credit-form.tsx";

interface CreditNotesProps {
  invoice: Invoice;
  /** Null if they could not be loaded. */
  credits: readonly CreditNote[] | null;
  actions: Actions;
  onRetry: () => void;
}

export function CreditNotes({ invoice, credits, actions, onRetry }: CreditNotesProps) {
  const [isOpen, setOpen] = useState(false);
  const canIssue = invoice.balance.minor > 0;
  if (credits?.length === 0 && !canIssue) return null;
  return (
    <SideCard
      title="Credit notes"
      action={
        canIssue &&
        !isOpen && (
          <CardAction icon={Plus} onClick={() => setOpen(true)}>
            Issue credit
          </CardAction>
        )
      }
    >
      {!credits && (
        <FailureLine onRetry={onRetry}>Couldn't load credit notes for this invoice.</FailureLine>
      )}
      {credits?.length === 0 && !isOpen && (
        <p className="text-second">Lower what is owed without money going back.</p>
      )}
      <ul>
        {credits?.map((credit) => (
          <Credit key={credit.id} credit={credit} currency={invoice.currency} actions={actions} />
        ))}
      </ul>
      {isOpen && canIssue && (
        <CreditForm invoice={invoice} actions={actions} onClose={() => setOpen(false)} />
      )}
    </SideCard>
  );
}

interface CreditProps {
  credit: CreditNote;
  currency: string;
  actions: Actions;
}

function Credit({ credit, currency, actions }: CreditProps) {
  const { id, number, total, issue_date, reason, voided, sent_at, tax_breakdown } = credit;
  const taxes = tax_breakdown.map(({ label, tax }) => `${label} ${currency} ${tax}`);
  const struck = voided && "text-second line-through";
  const isBusy = actions.running !== null;

  const send = () =>
    actions.run(
      `send:${id}`,
      () => apiClient.creditNotes.send(id),
      ({ pdf_problem }) =>
        `${number} emailed to the customer${pdf_problem ? `. ${pdf_problem}` : " with the PDF."}`,
    );
  async function makeVoid() {
    const isSure = await confirm({
      title: `Void ${number}?`,
      body: `What is owed goes back up by ${currency} ${total}. The number stays used.`,
      confirmLabel: "Void credit note",
    });
    if (!isSure) return;
    await actions.run(`void:${id}`, () => apiClient.creditNotes.void(id), `${number} voided.`);
  }
  const open = () =>
    apiClient.creditNotes
      .openPdf(id)
      .catch((failure) => toast.error(cleanErrorMessage(failure, "Could not open the PDF")));

  return (
    <li className="border-line border-t py-2">
      <div className={classes("flex gap-3", struck)}>
        <span className="flex-1">{number}</span>
        <span className="font-medium">
          {currency} {total}
        </span>
      </div>
      <p className="text-second text-small [overflow-wrap:anywhere]">
        {[issue_date, reason, voided ? "voided" : sent_at && "sent"].filter(Boolean).join(" · ")}
      </p>
      {taxes.length > 0 && <p className="text-second text-small">Includes {taxes.join(", ")}</p>}
      <div className="mt-1 -ml-1.5 flex gap-2 *:mr-0">
        <CardAction aria-label={`PDF of ${number}`} disabled={isBusy} onClick={open}>
          PDF
        </CardAction>
        {!voided && (
          <>
            <CardAction
              aria-label={`${sent_at ? "Send again" : "Send"} ${number}`}
              disabled={isBusy}
              onClick={send}
            >
              {sent_at ? "Send again" : "Send"}
            </CardAction>
            <CardAction aria-label={`Void ${number}`} disabled={isBusy} onClick={makeVoid}>
              Void
            </CardAction>
          </>
        )}
      </div>
    </li>
  );
}
