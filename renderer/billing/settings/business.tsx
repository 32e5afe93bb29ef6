import { Plus, X } from "lucide-react";
import { type ChangeEvent, type FormEvent, useState } from "react";
import type { BusinessDetails, TaxNumber } from "../../../domain/api/billing/settings.ts";
import { onlyChanges } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { SaveBar } from "../../settings/index.ts";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FieldGrid, FormField, FormNotice } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { PageHeader, SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { LogoUploader } from "./logo.tsx";

const MAX_TAX_NUMBERS = 6;

export function BusinessDetailsSettings() {
  const load = useLoad(readDetails, []);
  return (
    <>
      <PageHeader
        title="Business details"
        sub="Your business as your customers see it: on invoices and quotes, in newsletters, and where they sign documents. Invoices need your address. Whatever else is blank is left out."
      />
      {load.state === "loading" && <p className="mt-6 text-muted">Loading…</p>}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload} className="mt-6 text-danger">
          Your business details didn't load: {load.error}
        </FailureLine>
      )}
      {load.state === "loaded" && <Details {...load.value} />}
    </>
  );
}

async function readDetails(): Promise<DetailsProps> {
  const [{ settings }, taxNumbers] = await Promise.all([
    apiClient.invoiceSettings.get(),
    apiClient.invoiceSettings.taxNumbersGet(),
  ]);
  return { settings, taxNumbers };
}

interface Values {
  business_name: string;
  business_website: string;
  business_email: string;
  business_phone: string;
  business_tax_id: string;
  business_address: string;
  taxNumbers: TaxNumber[];
}

const valuesOf = ({ settings: details, taxNumbers }: DetailsProps): Values => ({
  business_name: details.business_name ?? "",
  business_website: details.business_website ?? "",
  business_email: details.business_email ?? "",
  business_phone: details.business_phone ?? "",
  business_tax_id: details.business_tax_id ?? "",
  business_address: details.business_address ?? "",
  taxNumbers,
});

interface DetailsProps {
  settings: BusinessDetails;
  taxNumbers: TaxNumber[];
}

function Details(stored: DetailsProps) {
  const form = useSharedForm({
    name: "business details",
    start: valuesOf(stored),
    read: async () => valuesOf(await readDetails()),
  });
  const { values, set, isDirty, isSaving } = form;
  const [logo, setLogo] = useState(stored.settings.logo_url);
  const [error, setError] = useState<string | null>(null);
  const text = (name: Exclude<keyof Values, "taxNumbers">) => ({
    value: values[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      set({ [name]: target.value }),
  });

  async function save(event: FormEvent) {
    event.preventDefault();
    if (isSaving || !isDirty) return;
    setError(null);
    const { update, taxNumbersPut } = apiClient.invoiceSettings;
    try {
      const details = await form.save(
        ({ taxNumbers: _, ...details }) => details,
        (change) => update(onlyChanges(change)),
      );
      if (!details) return;
      await form.save(
        ({ taxNumbers }) => ({
          numbers: taxNumbers.filter(({ label, number }) => label.trim() || number.trim()),
        }),
        taxNumbersPut,
        (taxNumbers) => valuesOf({ settings: details.settings, taxNumbers }),
      );
    } catch (failure) {
      setError(cleanErrorMessage(failure, "Could not save"));
    }
  }

  return (
    <form noValidate onSubmit={save} className="mt-6">
      {error && (
        <div className="mb-4">
          <FormNotice tone="danger">{error}</FormNotice>
        </div>
      )}
      <SettingsSection
        title="Your business"
        sub="When the name is blank, your own name is used instead."
      >
        <FieldGrid>
          <LogoUploader url={logo} onChange={setLogo} />
          <FormField label="Business name">
            <TextInput {...text("business_name")} maxLength={200} />
          </FormField>
          <FormField label="Website">
            <TextInput
              {...text("business_website")}
              inputMode="url"
              placeholder="northfield-joinery.example"
            />
          </FormField>
          <FormField label="Email">
            <TextInput {...text("business_email")} type="email" />
          </FormField>
          <FormField label="Phone">
            <TextInput {...text("business_phone")} type="tel" />
          </FormField>
          {values.taxNumbers.length === 0 && (
            <FormField label="Tax / VAT id">
              <TextInput {...text("business_tax_id")} />
            </FormField>
          )}
          <FormField label="Address" span>
            <TextArea {...text("business_address")} rows={3} />
          </FormField>
        </FieldGrid>
      </SettingsSection>
      <TaxNumbers values={values} set={set} />
      <div className="mt-6 flex flex-col gap-3">
        <TheirChanges form={form} />
        <SaveBar isChanged={isDirty} saving={isSaving} onDiscard={() => set(form.start)} />
      </div>
    </form>
  );
}

interface TaxNumbersProps {
  values: Values;
  set: (change: Partial<Values>) => void;
}

function TaxNumbers({ values, set }: TaxNumbersProps) {
  const { taxNumbers, business_tax_id: single } = values;
  const change = (index: number, changes: Partial<TaxNumber>) =>
    set({
      taxNumbers: taxNumbers.map((existing, at) =>
        at === index ? { ...existing, ...changes } : existing,
      ),
    });
  function add() {
    const takesSingle = taxNumbers.length === 0 && single.trim() !== "";
    const row = takesSingle ? { label: "Tax #", number: single } : { label: "", number: "" };
    set({ taxNumbers: [...taxNumbers, row] });
  }
  return (
    <SettingsSection
      title="Tax numbers"
      sub="Printed with what they are, e.g. GST/HST # 123456789 RT0001 and QST # 1234567890 TQ0001. Once you add one, it replaces the single Tax / VAT id above."
    >
      {taxNumbers.map(({ label, number }, at) => (
        <div key={at} className="mb-2 flex gap-2">
          <TextInput
            aria-label="What the number is"
            placeholder="GST/HST #"
            value={label}
            onChange={({ target }) => change(at, { label: target.value })}
            className="max-w-48"
          />
          <TextInput
            aria-label="The number"
            placeholder="123456789 RT0001"
            value={number}
            onChange={({ target }) => change(at, { number: target.value })}
          />
          <IconButton
            icon={X}
            size={34}
            label="Remove this tax number"
            onClick={() => set({ taxNumbers: taxNumbers.filter((_, other) => other !== at) })}
          />
        </div>
      ))}
      {taxNumbers.length < MAX_TAX_NUMBERS && (
        <SecondaryButton icon={Plus} size="sm" onClick={add}>
          Add a tax number
        </SecondaryButton>
      )}
    </SettingsSection>
  );
}
