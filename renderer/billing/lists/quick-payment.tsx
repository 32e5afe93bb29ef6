import { Banknote } from "lucide-react";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import { PAYMENT_KEYS, type PaymentKey } from "../../../domain/fields/payments.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextInput } from "../../ui/input.tsx";
import { PaymentInput } from "../payment-input.tsx";
import { usePayment } from "../use-payment.ts";

const FIELDS: Record<PaymentKey, { label: string; hint?: string; span?: boolean }> = {
  method: { label: "Method" },
  received_at: { label: "Received" },
  reference: {
    label: "Reference",
    hint: "Optional — cheque number, transfer reference.",
    span: true,
  },
};

interface QuickPaymentDialogProps {
  invoice: Invoice;
  onClose: () => void;
  onRecorded: () => void;
}

export function QuickPaymentDialog({ invoice, onClose, onRecorded }: QuickPaymentDialogProps) {
  const { number, customer_name, currency, balance } = invoice;
  const payment = usePayment(invoice, () => {
    onRecorded();
    onClose();
  });
  const { values, set, fault, problem, isSaving, canSave } = payment;
  return (
    <FormDialog
      icon={Banknote}
      size="confirm"
      title="Record a payment"
      about={[number, customer_name, `${currency} ${balance.display} outstanding`]}
      submit="Record payment"
      canSubmit={canSave}
      isSaving={isSaving}
      problem={problem}
      onSubmit={payment.record}
      onClose={onClose}
    >
      <FieldGrid>
        <FormField
          span
          label={`Amount (${currency})`}
          error={fault}
          hint="Defaults to what is still owed — on a partly-paid invoice the total would overpay."
        >
          <TextInput
            inputMode="decimal"
            value={values.amount}
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => set({ amount: target.value })}
          />
        </FormField>
        {PAYMENT_KEYS.map((name) => (
          <FormField key={name} {...FIELDS[name]}>
            <PaymentInput name={name} payment={payment} />
          </FormField>
        ))}
        <div className="col-span-full">
          <Checkbox
            label="Email a receipt to the customer"
            checked={values.send_receipt}
            onChange={(send_receipt) => set({ send_receipt })}
          />
          {values.send_receipt && (
            <p className="mt-1 ml-6 text-muted text-small">
              The receipt goes from your own address. If it fails to send, the payment is still
              recorded and you are told.
            </p>
          )}
        </div>
      </FieldGrid>
    </FormDialog>
  );
}
