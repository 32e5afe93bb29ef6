import { toast } from "sonner";
import type { TimeBilling } from "../../../domain/api/billing/settings.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { amountFault } from "../amounts.ts";

const ROUNDINGS: [
  rounding_mode: TimeBilling["rounding_mode"],
  TimeBilling["rounding_minutes"],
  label: string,
][] = [
  ["up", 0, "No rounding (exact minutes)"],
  ["up", 6, "Up to the next 6 minutes (0.1 h)"],
  ["up", 10, "Up to the next 10 minutes"],
  ["up", 15, "Up to the next 15 minutes"],
  ["up", 30, "Up to the next 30 minutes"],
  ["nearest", 15, "To the nearest 15 minutes"],
];

export function TimeBillingSection({ currency }: { currency: string }) {
  const load = useLoad(() => apiClient.invoiceSettings.timeBillingGet(), []);
  return (
    <SettingsSection
      title="Time on invoices"
      sub="How tracked time turns into invoice lines. The time entries themselves never change."
    >
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload}>
          This didn't load ({load.error}), so it can't be changed right now.
        </FailureLine>
      )}
      {load.state === "loaded" && <Fields currency={currency} stored={load.value} />}
    </SettingsSection>
  );
}

interface FieldsProps {
  currency: string;
  stored: TimeBilling;
}

function Fields({ currency, stored }: FieldsProps) {
  const { timeBillingGet, timeBillingPut } = apiClient.invoiceSettings;
  const form = useSharedForm({ name: "time on invoices", start: stored, read: timeBillingGet });
  const { default_rate, rounding_minutes, rounding_mode } = form.values;
  const fault = amountFault(default_rate ?? "", currency);
  const roundingIndex = ROUNDINGS.findIndex(
    ([mode, minutes]) => minutes === rounding_minutes && (minutes === 0 || mode === rounding_mode),
  );

  async function save() {
    try {
      const saved = await form.save(
        (values) => ({ ...values, default_rate: values.default_rate?.trim() || null }),
        timeBillingPut,
        (billing) => billing,
      );
      if (saved) toast("Time settings saved.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save"));
    }
  }
  function round(choice: number) {
    const [mode, minutes] = ROUNDINGS[choice] ?? [rounding_mode, rounding_minutes];
    form.set({ rounding_mode: mode, rounding_minutes: minutes });
  }

  return (
    <>
      <FieldGrid>
        <FormField label={`Hourly rate when an entry has none (${currency})`} error={fault}>
          <TextInput
            inputMode="decimal"
            placeholder="e.g. 90"
            value={default_rate ?? ""}
            onChange={({ target }) => form.set({ default_rate: target.value })}
          />
        </FormField>
        <FormField label="Round the hours billed">
          <SelectInput value={roundingIndex} onChange={({ target }) => round(Number(target.value))}>
            {ROUNDINGS.map(([, , label], at) => (
              <option key={label} value={at}>
                {label}
              </option>
            ))}
          </SelectInput>
        </FormField>
      </FieldGrid>
      <p className="mt-2 mb-3 text-muted text-small">
        A new entry takes the rate last used for its deal, contact or company first; this rate is
        for everyone else. Rounding applies when time is added to an invoice, from the app, the API
        or your AI assistant.
      </p>
      <TheirChanges form={form} />
      <SecondaryButton disabled={!form.isDirty || form.isSaving || fault !== null} onClick={save}>
        {form.isSaving ? "Saving…" : "Save time settings"}
      </SecondaryButton>
    </>
  );
}
