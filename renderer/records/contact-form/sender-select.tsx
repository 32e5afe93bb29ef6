/** Chooses the user's number that texts to this contact are sent from. */
import { FormField } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { usePhoneNumbers } from "../messages/sms-status.ts";

interface SmsSenderSelectProps {
  value: string | null;
  onChange: (numberId: string | null) => void;
}

export function SmsSenderSelect({ value, onChange }: SmsSenderSelectProps) {
  const numbers = usePhoneNumbers() ?? [];
  if (numbers.length < 2) return null;
  return (
    <FormField
      span
      label="Preferred SMS sender"
      hint="Which of your phone numbers to send this contact's SMS from. Defaults to your account default."
    >
      <SelectInput value={value ?? ""} onChange={(event) => onChange(event.target.value || null)}>
        <option value="">Use default phone number</option>
        {numbers.map(({ id, phone_number, label, is_default }) => (
          <option key={id} value={id}>
            {formatPhone(phone_number)}
            {label && ` · ${label}`}
            {is_default === 1 && " (default)"}
          </option>
        ))}
      </SelectInput>
    </FormField>
  );
}
