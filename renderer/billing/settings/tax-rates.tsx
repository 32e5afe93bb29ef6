import { Plus, X } from "lucide-react";
import { toast } from "sonner";
import type { TaxPreset } from "../../../domain/api/billing/settings.ts";
import { normalizeTaxRate } from "../../../domain/invoices.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { IconButton, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Radio } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";

export function TaxRates() {
  const load = useLoad(() => apiClient.invoiceSettings.taxPresetsGet(), []);
  return (
    <SettingsSection
      title="Tax rates"
      sub="Name the rates you charge, like HST 13% or GST 5%. New invoices and quotes start with the default, and the others are offered on each. A saved item's own rate still wins."
    >
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload}>
          Couldn't load your tax rates: {load.error.replace(/\.$/, "")}. Nothing has been changed.
        </FailureLine>
      )}
      {load.state === "loaded" && <Rates stored={load.value} />}
    </SettingsSection>
  );
}

function Rates({ stored }: { stored: TaxPreset[] }) {
  const { taxPresetsGet, taxPresetsPut } = apiClient.invoiceSettings;
  const form = useSharedForm({
    name: "tax rates",
    start: { presets: stored },
    read: async () => ({ presets: await taxPresetsGet() }),
  });
  const rates = form.values.presets;
  const set = (presets: TaxPreset[]) => form.set({ presets });
  const change = (index: number, changes: Partial<TaxPreset>) =>
    set(rates.map((existing, at) => (at === index ? { ...existing, ...changes } : existing)));

  async function save() {
    try {
      await form.save(
        (values) => values,
        taxPresetsPut,
        (presets) => ({ presets }),
      );
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save tax rates"));
    }
  }

  return (
    <>
      {rates.map(({ name, rate, is_default }, at) => (
        <div key={at} className="mb-2 flex items-center gap-2">
          <TextInput
            aria-label="Tax name"
            placeholder="HST"
            value={name}
            onChange={({ target }) => change(at, { name: target.value })}
            className="max-w-60"
          />
          <TextInput
            aria-label={`${name || "Tax"} rate`}
            aria-invalid={rate.trim() !== "" && !normalizeTaxRate(rate)}
            inputMode="decimal"
            placeholder="13"
            value={rate}
            onChange={({ target }) => change(at, { rate: target.value })}
            className="w-20!"
          />
          <span className="mr-3 text-second">%</span>
          <Radio
            name="default-tax"
            label="Default"
            checked={is_default}
            onChoose={() => set(rates.map((tax, other) => ({ ...tax, is_default: other === at })))}
          />
          <IconButton
            icon={X}
            label="Remove"
            onClick={() => set(rates.filter((_, other) => other !== at))}
            className="ml-auto"
          />
        </div>
      ))}
      <TheirChanges form={form} />
      <div className="mt-3 flex gap-2">
        <SecondaryButton
          icon={Plus}
          onClick={() => set([...rates, { name: "", rate: "", is_default: rates.length === 0 }])}
        >
          Add a tax rate
        </SecondaryButton>
        {form.isDirty && (
          <PrimaryButton type="button" loading={form.isSaving} onClick={save}>
            Save tax rates
          </PrimaryButton>
        )}
      </div>
    </>
  );
}
