import { type FormEvent, useId, useState } from "react";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import { taxesOfNewLine, withTick } from "../../../domain/line-taxes.ts";
import { taxLabel, withCurrency } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { TextInput } from "../../ui/input.tsx";
import { SideField } from "../../ui/side-field.tsx";
import { useCloseGuard } from "../../ui/use-close-guard.ts";
import { paidAmountFault, percentFault } from "../amounts.ts";

interface CreditFormProps {
  invoice: Invoice;
  actions: Actions;
  onClose: () => void;
}

export function CreditForm({ invoice, actions, onClose }: CreditFormProps) {
  const { id, currency, balance, lines } = invoice;
  // An exempt customer was not charged the invoice's taxes, so offer only those in `tax_breakdown`.
  const taxes = invoice.taxes && invoice.tax_breakdown;
  const [amount, setAmount] = useState("");
  const [reason, setReason] = useState("");
  // The credited amount carries only one rate of each tax.
  const [carried, setCarried] = useState(() => taxesOfNewLine(taxes ?? [], []));
  const [rate, setRate] = useState(() => sharedRate(lines));
  const fault = paidAmountFault(amount, currency);
  const rateFault = taxes ? null : percentFault(rate);
  const isBusy = actions.running !== null;
  const canIssue = amount.trim() && reason.trim() && !fault && !rateFault && !isBusy;

  async function issue(event: FormEvent) {
    event.preventDefault();
    if (!canIssue) return;
    const taxed = taxes ? { tax_rate: null, tax_ids: carried } : { tax_rate: rate.trim() || null };
    const body = { amount: amount.trim(), reason: reason.trim(), ...taxed };
    const issuing = () => apiClient.creditNotes.issue(id, body);
    const done = "Credit note issued. What is owed has gone down by its total.";
    if (await actions.run("credit", issuing, done)) onClose();
  }

  const { formProps, close } = useCloseGuard(onClose);
  const ids = useId();
  return (
    <form
      noValidate
      onSubmit={issue}
      className="flex flex-col gap-2 border-line border-t pt-3"
      {...formProps}
    >
      <p className="text-second text-small">
        Lowers what is owed (now {withCurrency(invoice, balance)}). To give back money already paid,
        refund the payment instead.
      </p>
      <SideField label="Before tax" id={`${ids}amount`} error={fault}>
        <TextInput
          id={`${ids}amount`}
          // The user has just opened the form.
          autoFocus
          inputMode="decimal"
          placeholder="50.00"
          aria-label={`Amount before tax (${currency})`}
          aria-invalid={fault ? true : undefined}
          value={amount}
          onChange={({ target }) => setAmount(target.value)}
          className="text-right"
        />
      </SideField>
      {taxes?.map((tax) => (
        <Checkbox
          key={tax.id}
          label={taxLabel(tax)}
          className="ml-22"
          checked={carried.includes(tax.id)}
          onChange={(isOn) => setCarried((now) => withTick(now, tax, isOn, taxes))}
        />
      ))}
      {!taxes && (
        <SideField label="Tax rate %" id={`${ids}rate`} error={rateFault}>
          <TextInput
            id={`${ids}rate`}
            inputMode="decimal"
            placeholder="none"
            value={rate}
            onChange={({ target }) => setRate(target.value)}
          />
        </SideField>
      )}
      <SideField label="Reason" id={`${ids}reason`}>
        <TextInput
          id={`${ids}reason`}
          maxLength={500}
          title="Printed on it"
          placeholder="Late delivery"
          value={reason}
          onChange={({ target }) => setReason(target.value)}
        />
      </SideField>
      <div className="mt-1 flex gap-2">
        <SecondaryButton type="submit" disabled={!canIssue} className="flex-1">
          {actions.running === "credit" ? "Issuing…" : "Issue credit note"}
        </SecondaryButton>
        <SecondaryButton disabled={isBusy} onClick={close}>
          Cancel
        </SecondaryButton>
      </div>
    </form>
  );
}

/** For older invoices, whose lines have a single rate. Returns the rate that all lines share, or an empty text. */
function sharedRate(lines: Invoice["lines"]): string {
  const rates = new Set(lines.map(({ tax_rate }) => tax_rate ?? ""));
  return rates.size === 1 ? ([...rates][0] ?? "") : "";
}
