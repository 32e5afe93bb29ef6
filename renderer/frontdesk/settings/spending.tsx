/** Limits what the receptionist's calls may cost. Above the limits, calls ring the user. */
import { toast } from "sonner";
import type { FrontdeskSpending } from "../../../domain/api/frontdesk.ts";
import { readAmount } from "../../../domain/typed.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { asUserWrites } from "../../ui/decimal.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { inDollars } from "../call-texts.ts";
import { reloadFrontdeskCards } from "./reload-cards.ts";

export function SpendingCard() {
  const load = useLoad(() => apiClient.frontdesk.spending(), []);
  if (load.state !== "loaded") return null;
  return (
    <SettingsSection
      title="What Ilvy may cost"
      sub="ElevenLabs charges your account there for her calls. Above these amounts she takes none, and they ring you."
    >
      <Caps stored={load.value} onSaved={(spending) => load.change(() => spending)} />
    </SettingsSection>
  );
}

interface CapsProps {
  stored: FrontdeskSpending;
  onSaved: (spending: FrontdeskSpending) => void;
}

const typedCaps = (caps: FrontdeskSpending) => ({
  day: inDollars(caps.daily_spend_cap_cents).slice(1),
  month: inDollars(caps.monthly_spend_cap_cents).slice(1),
});

const centsOf = (text: string): number => readAmount(text, asUserWrites()) ?? Number.NaN;
const errorOf = (text: string) => (centsOf(text) >= 0 ? null : "Not an amount such as 10");

function Caps({ stored, onSaved }: CapsProps) {
  const read = async () => typedCaps(await apiClient.frontdesk.spending());
  const form = useSharedForm({ name: "what Ilvy may cost", start: typedCaps(stored), read });
  const { day, month } = form.values;
  const hasError = errorOf(day) !== null || errorOf(month) !== null;

  async function save() {
    try {
      const saved = await form.save(
        (typed) => ({
          daily_spend_cap_cents: centsOf(typed.day),
          monthly_spend_cap_cents: centsOf(typed.month),
        }),
        apiClient.frontdesk.saveSpending,
        typedCaps,
      );
      if (saved) {
        onSaved(saved);
        reloadFrontdeskCards();
        toast.success("Saved.");
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save that."));
    }
  }
  return (
    <>
      <FieldGrid>
        <FormField
          label="At most a day (US$)"
          hint={`${inDollars(stored.today_cents)} today`}
          error={errorOf(day)}
        >
          <TextInput
            inputMode="decimal"
            value={day}
            onChange={({ target }) => form.set({ day: target.value })}
          />
        </FormField>
        <FormField
          label="At most a month (US$)"
          hint={`${inDollars(stored.month_cents)} this month`}
          error={errorOf(month)}
        >
          <TextInput
            inputMode="decimal"
            value={month}
            onChange={({ target }) => form.set({ month: target.value })}
          />
        </FormField>
      </FieldGrid>
      <TheirChanges form={form} />
      <SecondaryButton
        className="mt-3"
        disabled={!form.isDirty || form.isSaving || hasError}
        onClick={save}
      >
        {form.isSaving ? "Saving…" : "Save"}
      </SecondaryButton>
    </>
  );
}
