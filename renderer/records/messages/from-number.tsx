/** Which of the user's numbers a text goes out from. */
import { ChevronDown } from "lucide-react";
import { Menu } from "../../ui/menu.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { usePhoneNumbers } from "./sms-status.ts";
import { ToolButton } from "./tool-button.tsx";

interface FromNumberPickerProps {
  /** Null leaves it to the service: the contact's preferred number, else the default one. */
  value: string | null;
  onChange: (numberId: string) => void;
  preferredId?: string | null;
  disabled?: boolean;
}

export function FromNumberPicker(props: FromNumberPickerProps) {
  const { value, onChange, preferredId, disabled } = props;
  const numbers = usePhoneNumbers() ?? [];
  const has = (id: string | null | undefined) => numbers.find((one) => one.id === id);
  const shown =
    has(value) ?? has(preferredId) ?? numbers.find((one) => one.is_default) ?? numbers[0];
  if (!shown) return null;
  const text = formatPhone(shown.phone_number);
  if (numbers.length === 1) return <span className="px-2 text-second">{text}</span>;
  return (
    <Menu
      width={260}
      trigger={
        <ToolButton disabled={disabled} aria-label={`Send from ${text}`}>
          {text}
          <ChevronDown size={12} />
        </ToolButton>
      }
      items={numbers.map(({ id, phone_number, label }) => ({
        label: formatPhone(phone_number),
        note: label ?? undefined,
        checked: id === shown.id,
        onClick: () => onChange(id),
      }))}
    />
  );
}
