import type { ComponentProps } from "react";
import type { PaymentMethod } from "../../domain/api/billing/payments.ts";
import { PAYMENT_METHODS } from "../../domain/invoices.ts";
import { SelectInput } from "../ui/input.tsx";

interface MethodSelectProps extends Omit<ComponentProps<"select">, "value" | "onChange"> {
  value: PaymentMethod;
  onChange: (method: PaymentMethod) => void;
}

/** How money came in. */
export const MethodSelect = ({ onChange, ...select }: MethodSelectProps) => (
  <SelectInput {...select} onChange={({ target }) => onChange(target.value as PaymentMethod)}>
    {PAYMENT_METHODS.map(({ value, label }) => (
      <option key={value} value={value}>
        {label}
      </option>
    ))}
  </SelectInput>
);
