/** Each change is saved at once. */
import { useState } from "react";
import { toast } from "sonner";
import type { PaymentReminderPatch } from "../../../domain/api/billing/settings.ts";
import { apiClient } from "../../api/client.ts";
import { useChange } from "../../records/form/use-change.ts";
import { ToggleRow } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { ReachNote } from "../../ui/reach-note.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReach } from "../use-reach.ts";

export function PaymentReminders() {
  const reach = useReach();
  const load = useLoad(() => apiClient.invoiceSettings.remindersGet(), []);
  const known = load.state === "loaded" ? load.value : null;
  const change = useChange({ ...known, days_before: known?.before });
  if (load.state === "loading") return null;
  if (load.state === "failed") {
    return (
      <SettingsSection title="Payment reminders">
        <FailureLine onRetry={load.reload}>
          Your reminder settings didn't load ({load.error}), so they can't be changed right now.
        </FailureLine>
      </SettingsSection>
    );
  }

  const { value: stored, change: show } = load;

  /**
   * Sends only the change. A click on the switch also leaves a field, so two saves may run at the same time, and
   * neither may undo the other.
   */
  async function save(changes: PaymentReminderPatch) {
    try {
      const kept = await change(changes, apiClient.invoiceSettings.remindersPut);
      show(() => kept);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save reminders"));
    }
  }

  return (
    <SettingsSection
      title="Payment reminders"
      sub="When an invoice you emailed is still unpaid, Halvery sends the customer a reminder from your email, with the same link and pay button: after the due date, and if you like a few days before it too. One reminder per step, never more than one a day. It reminds only invoices that fall due from the day you turn it on; ones already overdue then are left alone."
    >
      <div className="mb-4 empty:hidden">
        <ReachNote reach={reach} what="Links to your invoices open" others="customers" />
      </div>
      <ToggleRow
        label="Send payment reminders automatically"
        checked={stored.enabled}
        onChange={(enabled) => save({ enabled })}
      />
      <div className="mt-4">
        <FieldGrid>
          <FormField
            label="Days before the due date (optional)"
            hint="Up to two, 1 to 30 days. No early reminder goes to an invoice you sent on or after that day."
          >
            <DaysField
              key={stored.before.join()}
              days={stored.before}
              placeholder="e.g. 3"
              onChange={(days_before) => save({ days_before })}
            />
          </FormField>
          <FormField label="Days after the due date">
            <DaysField
              key={stored.days.join()}
              days={stored.days}
              placeholder="3, 10"
              onChange={(days) => save({ days })}
            />
          </FormField>
        </FieldGrid>
      </div>
    </SettingsSection>
  );
}

interface DaysFieldProps {
  days: readonly number[];
  placeholder: string;
  onChange: (days: number[]) => void;
}

/** Saves when the user leaves the field. Ignores text that isn't a number of days, and then shows what was stored. */
function DaysField({ days, placeholder, onChange, ...input }: DaysFieldProps) {
  const [text, setText] = useState(days.join(", "));
  function saveTyped() {
    const typed = readDays(text);
    if (typed.join() === days.join()) setText(days.join(", "));
    else onChange(typed);
  }
  return (
    <TextInput
      {...input}
      placeholder={placeholder}
      value={text}
      onChange={({ target }) => setText(target.value)}
      onBlur={saveTyped}
    />
  );
}

const readDays = (text: string): number[] =>
  text
    .split(/[\s,]+/)
    .map(Number)
    .filter((day) => Number.isInteger(day) && day > 0);
