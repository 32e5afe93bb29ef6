import type { PaymentMethod } from "../../domain/api/billing/payments.ts";
import { PAYMENT_FIELDS, type PaymentKey } from "../../domain/fields/payments.ts";
import { PAYMENT_METHODS } from "../../domain/invoices.ts";
import { DateField } from "../ui/date-time-field.tsx";
import { SelectInput, TextInput } from "../ui/input.tsx";
import type { usePayment } from "./use-payment.ts";

interface PaymentInputProps {
  id?: string;
  name: PaymentKey;
  payment: Pick<ReturnType<typeof usePayment>, "values" | "set">;
}

export function PaymentInput({ name, payment: { values, set }, ...input }: PaymentInputProps) {
  if (name === "method") {
    return (
      <SelectInput
        {...input}
        value={values.method}
        onChange={({ target }) => set({ method: target.value as PaymentMethod })}
      >
        {PAYMENT_METHODS.map(({ value, label }) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </SelectInput>
    );
  }
  const value = values[name];
  if (PAYMENT_FIELDS[name].type === "day") {
    return <DateField {...input} required value={value} onChange={(day) => set({ [name]: day })} />;
  }
  return (
    <TextInput
      {...input}
      value={value}
      placeholder={name === "reference" ? "Transfer ref., cheque no." : undefined}
      onChange={({ target }) => set({ [name]: target.value })}
    />
  );
}
