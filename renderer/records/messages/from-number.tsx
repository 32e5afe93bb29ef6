/** Chooses the number that a text is sent from. */
import { ChevronDown } from "lucide-react";
import { Menu } from "../../ui/menu.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { usePhoneNumbers } from "./sms-status.ts";
import { ToolButton } from "./tool-button.tsx";

type PhoneNumber = NonNullable<ReturnType<typeof usePhoneNumbers>>[number];

/** Returns the number that the picker shows. A text to one person must name it, because the service may choose another. */
export function shownNumber(
  numbers: readonly PhoneNumber[],
  ...wishes: (string | null | undefined)[]
): PhoneNumber | undefined {
  const wished = wishes.map((id) => numbers.find((number) => number.id === id)).find(Boolean);
  return wished ?? numbers.find(({ is_default }) => is_default) ?? numbers[0];
}

interface FromNumberPickerProps {
  /** Null shows the contact's preferred number, or the default one. */
  value: string | null;
  onChange: (numberId: string) => void;
  preferredId?: string | null;
  disabled?: boolean;
}

export function FromNumberPicker(props: FromNumberPickerProps) {
  const { value, onChange, preferredId, disabled } = props;
  const numbers = usePhoneNumbers() ?? [];
  const sender = shownNumber(numbers, value, preferredId);
  if (!sender) return null;
  const text = formatPhone(sender.phone_number);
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
        checked: id === sender.id,
        onClick: () => onChange(id),
      }))}
    />
  );
}
