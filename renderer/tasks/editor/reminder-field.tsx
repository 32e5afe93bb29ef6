/** Sets when the contact of a new meeting is reminded. */
import { MEETING_REMINDERS } from "../../../domain/meetings.ts";
import { apiClient } from "../../api/client.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface ReminderFieldProps {
  /** Hours before the start. */
  value: number[];
  onChange: (hours: number[]) => void;
}

const HINT =
  "The linked contact gets a confirmation now and reminders before it: by email if they have an email address, and by text too if they have a mobile number and you have a number to text from. No reminders sends them nothing.";

export function ReminderField({ value, onChange }: ReminderFieldProps) {
  const load = useLoad(() => apiClient.meetingTypes.list(), []);
  const sendsNone = load.state === "loaded" && load.value.ok && !load.value.site.sends_mail;
  return (
    <FormField
      label="Reminders"
      span
      hint={sendsNone ? `${HINT} No mailbox is connected yet, so no email is sent.` : HINT}
    >
      <SelectInput
        value={value.join()}
        onChange={({ target }) => onChange(target.value.split(",").filter(Boolean).map(Number))}
      >
        {MEETING_REMINDERS.map(({ hours, label }) => (
          <option key={label} value={hours.join()}>
            {label}
          </option>
        ))}
      </SelectInput>
    </FormField>
  );
}
