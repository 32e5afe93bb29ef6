/** New invoices and quotes for the customer start with these details. */
import { type FormEvent, useState } from "react";
import type { BillingProfile, BillingProfileBody } from "../../../domain/api/billing/saved.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { SectionLabel } from "../../records/page/panel.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { CardAction } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FieldGrid, FormField, FormNotice } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { homeCurrencyCode } from "../../ui/money.ts";
import { CurrencyField } from "../currency-field.tsx";
import { TermsOptions, termsName } from "../terms.tsx";
import { billedTo, type CustomerIds } from "./customer.ts";

interface BillingDetailsProps {
  customer: CustomerIds;
  profile: BillingProfile | null;
  /** The days to pay for customers without billing details. */
  usualTerms: number;
  onSaved: (profile: BillingProfile) => void;
}

export function BillingDetails({ onSaved, ...props }: BillingDetailsProps) {
  const { profile } = props;
  const [isEditing, setEditing] = useState(false);
  return (
    <section>
      <div className="flex items-baseline justify-between">
        <SectionLabel>Billing details</SectionLabel>
        {!isEditing && (
          <CardAction onClick={() => setEditing(true)}>{profile ? "Edit" : "Set up"}</CardAction>
        )}
      </div>
      {isEditing ? (
        <DetailsForm
          {...props}
          onClose={() => setEditing(false)}
          onSaved={(saved) => {
            setEditing(false);
            onSaved(saved);
          }}
        />
      ) : (
        <Summary profile={profile} />
      )}
    </section>
  );
}

function Summary({ profile }: { profile: BillingProfile | null }) {
  if (!profile) {
    return (
      <p className="text-second">
        No billing details set. Invoices use your defaults — set a currency and terms here and every
        invoice for this customer picks them up.
      </p>
    );
  }
  const { currency, payment_terms_days, billing_email, billing_address, tax_exempt, tax_id } =
    profile;
  return (
    <div className="rounded-md border border-line px-3 py-2">
      <p className="[overflow-wrap:anywhere]">
        <b className="font-semibold">{currency}</b>
        {[termsName(payment_terms_days), billing_email, tax_exempt && "Tax exempt", tax_id]
          .filter(Boolean)
          .map((fact) => ` · ${fact}`)}
      </p>
      {billing_address && <p className="whitespace-pre-line text-second">{billing_address}</p>}
    </div>
  );
}

const valuesOf = (profile: BillingProfile | null, usualTerms: number) => ({
  currency: profile?.currency ?? homeCurrencyCode(),
  payment_terms_days: profile?.payment_terms_days ?? usualTerms,
  billing_email: profile?.billing_email ?? "",
  billing_address: profile?.billing_address ?? "",
  tax_id: profile?.tax_id ?? "",
  tax_exempt: profile?.tax_exempt ?? false,
});

const bodyOf = (values: ReturnType<typeof valuesOf>): BillingProfileBody => ({
  ...values,
  billing_email: values.billing_email.trim() || null,
  billing_address: values.billing_address.trim() || null,
  tax_id: values.tax_id.trim() || null,
});

interface DetailsFormProps extends BillingDetailsProps {
  onClose: () => void;
}

function DetailsForm({ customer, profile, usualTerms, onClose, onSaved }: DetailsFormProps) {
  const { create, find, update } = apiClient.billingProfiles;
  const form = useSharedForm({
    name: `billing ${Object.values(billedTo(customer))}`,
    start: valuesOf(profile, usualTerms),
    // A colleague may have created the details meanwhile.
    read: async () => valuesOf(await find(billedTo(customer)), usualTerms),
  });
  const { values, set, isSaving } = form;
  const [problem, setProblem] = useState<string | null>(null);

  async function save(event: FormEvent) {
    event.preventDefault();
    setProblem(null);
    try {
      const saved = await form.save(bodyOf, (change) =>
        profile ? update(profile.id, change) : create({ ...change, ...customer }),
      );
      if (!saved) return;
      form.finish();
      onSaved(saved);
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, "Could not save"));
    }
  }
  const close = async () => {
    if (await form.mayClose()) onClose();
  };

  return (
    <form noValidate onSubmit={save} className="rounded-md border border-line p-4">
      {problem && (
        <div className="mb-3">
          <FormNotice tone="danger">{problem}</FormNotice>
        </div>
      )}
      <FieldGrid>
        <FormField label="Currency">
          <CurrencyField
            value={values.currency}
            onChange={(currency) => set({ currency })}
            base={homeCurrencyCode()}
            rated={[]}
          />
        </FormField>
        <FormField label="Payment terms">
          <SelectInput
            value={values.payment_terms_days}
            onChange={({ target }) => set({ payment_terms_days: Number(target.value) })}
          >
            <TermsOptions current={form.start.payment_terms_days} />
          </SelectInput>
        </FormField>
        <FormField
          label="Billing email"
          hint="Blank = their own email. Set for e.g. an accounts dept."
        >
          <TextInput
            inputMode="email"
            value={values.billing_email}
            onChange={({ target }) => set({ billing_email: target.value })}
          />
        </FormField>
        <FormField
          label="Their tax number"
          hint="Printed on their invoices, e.g. a GST/HST, VAT or exemption number."
        >
          <TextInput
            value={values.tax_id}
            onChange={({ target }) => set({ tax_id: target.value })}
          />
        </FormField>
        <FormField span label="Billing address">
          <TextArea
            rows={2}
            value={values.billing_address}
            onChange={({ target }) => set({ billing_address: target.value })}
          />
        </FormField>
        <Checkbox
          className="col-span-full"
          label="Tax exempt: charge no tax on their invoices and quotes"
          checked={values.tax_exempt}
          onChange={(tax_exempt) => set({ tax_exempt })}
        />
      </FieldGrid>
      <TheirChanges form={form} />
      <div className="mt-4 flex justify-end gap-2">
        <SecondaryButton disabled={isSaving} onClick={close}>
          Cancel
        </SecondaryButton>
        <PrimaryButton loading={isSaving}>Save</PrimaryButton>
      </div>
    </form>
  );
}
