import { Hash } from "lucide-react";
import type { ChangeEvent } from "react";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { Callout, SettingsSection } from "../../ui/page.tsx";
import { CurrencyField } from "../currency-field.tsx";
import type { TabProps } from "./page.tsx";
import { TimeBillingSection } from "./time-billing.tsx";
import { faultsIn, type InvoicingText } from "./values.ts";

export function NumberingTab({ form: { values, set }, isUnsure }: TabProps) {
  const faults = faultsIn(values);
  const field = (name: InvoicingText) => ({
    value: values[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      set({ [name]: target.value }),
  });
  const { number_prefix, number_padding, next_number, default_currency } = values;
  const digits = Math.min(Number(number_padding) || 0, 12);
  const rated = values.currencies.flatMap(({ currency }) => currency || []);
  return (
    <>
      <SettingsSection
        title="Numbering"
        sub="Numbers are allocated when an invoice is issued, not when it's created, so abandoned drafts leave no gaps."
      >
        {isUnsure && (
          <div className="mb-4">
            <Callout
              icon={Hash}
              tone="info"
              title="Where do your invoice numbers go on?"
              body="Older records were brought back, so the last invoices may be missing here. Look at the newest one that a customer has, enter the number after it, and save. Until then no invoice can be issued."
            />
          </div>
        )}
        <div className="grid grid-cols-3 gap-4">
          <FormField label="Prefix">
            <TextInput {...field("number_prefix")} maxLength={16} />
          </FormField>
          <FormField label="Digits" error={faults.number_padding}>
            <TextInput {...field("number_padding")} inputMode="numeric" />
          </FormField>
          <FormField label="Next number" error={faults.next_number}>
            <TextInput {...field("next_number")} inputMode="numeric" />
          </FormField>
        </div>
        <p className="mt-3 text-second">
          Your next invoice will be{" "}
          <strong className="font-semibold text-ink">
            {number_prefix}
            {next_number.trim().padStart(digits, "0")}
          </strong>
          . The next number can only move forward — setting it lower would re-issue numbers that are
          already on invoices your customers have.
        </p>
      </SettingsSection>
      <SettingsSection
        title="Defaults for new invoices"
        sub="A starting point, changeable on any individual invoice."
      >
        <FieldGrid>
          <FormField label="Currency">
            <CurrencyField
              value={default_currency}
              onChange={(code) => set({ default_currency: code })}
              base={default_currency}
              rated={rated}
            />
          </FormField>
          <FormField label="Payment terms (days)" error={faults.default_terms_days}>
            <TextInput {...field("default_terms_days")} inputMode="numeric" placeholder="30" />
          </FormField>
          <FormField label="Standard note to the customer" span>
            <TextArea {...field("default_notes")} rows={2} />
          </FormField>
          <FormField label="Standard terms and conditions" span>
            <TextArea {...field("default_terms_text")} rows={2} />
          </FormField>
        </FieldGrid>
      </SettingsSection>
      <TimeBillingSection currency={default_currency} />
    </>
  );
}
