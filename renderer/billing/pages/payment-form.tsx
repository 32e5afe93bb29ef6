import { useId } from "react";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import { PAYMENT_KEYS, type PaymentKey } from "../../../domain/fields/payments.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { TextInput } from "../../ui/input.tsx";
import { SideField } from "../../ui/side-field.tsx";
import { PaymentInput } from "../payment-input.tsx";
import { usePayment } from "../use-payment.ts";

const LABELS: Record<PaymentKey, string> = {
  method: "Method",
  received_at: "Received on",
  reference: "Reference",
};

export function PaymentForm(props: { invoice: Invoice; onRecorded: () => void }) {
  const payment = usePayment(props.invoice, props.onRecorded);
  const { currency, values, set, fault, problem, isSaving, canSave, record } = payment;
  const id = useId();
  return (
    <form
      noValidate
      onSubmit={record}
      className="mt-4 flex flex-col gap-2 border-line border-t pt-3"
    >
      <h2 className="mb-1 font-semibold">Record a payment</h2>
      <SideField label={`Amount (${currency})`} id={`${id}amount`} error={fault}>
        <TextInput
          id={`${id}amount`}
          inputMode="decimal"
          aria-invalid={fault ? true : undefined}
          value={values.amount}
          onChange={({ target }) => set({ amount: target.value })}
          className="text-right"
        />
      </SideField>
      {PAYMENT_KEYS.map((name) => (
        <SideField key={name} label={LABELS[name]} id={id + name}>
          <PaymentInput id={id + name} name={name} payment={payment} />
        </SideField>
      ))}
      <div className="mt-1">
        <Checkbox
          label="Email a receipt to the customer"
          checked={values.send_receipt}
          onChange={(send_receipt) => set({ send_receipt })}
        />
        {values.send_receipt && (
          <p className="mt-0.5 ml-6 text-second text-small">
            It goes from your own address, showing what was paid and what is left.
          </p>
        )}
      </div>
      {problem && (
        <p role="alert" className="text-danger">
          {problem}
        </p>
      )}
      <SecondaryButton type="submit" disabled={!canSave} className="mt-1 w-full">
        {isSaving
          ? "Recording…"
          : values.send_receipt
            ? "Record and send receipt"
            : "Record payment"}
      </SecondaryButton>
    </form>
  );
}
