/** Chooses the number that a text is sent from. */
import { ChevronDown } from "lucide-react";
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { Menu } from "../../ui/menu.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { ToolButton } from "./tool-button.tsx";

/**
 * Returns the first of the preferred numbers that exists, or the default one. A text to one person must name it, because
 * the service may choose another.
 */
export function senderNumber(
  numbers: readonly TwilioNumber[],
  ...preferredIds: (string | null | undefined)[]
): TwilioNumber | undefined {
  const preferred = preferredIds
    .map((id) => numbers.find((number) => number.id === id))
    .find(Boolean);
  return preferred ?? numbers.find(({ is_default }) => is_default) ?? numbers[0];
}

interface FromNumberPickerProps {
  numbers: readonly TwilioNumber[];
  /** Missing if there is no number yet. */
  sender: TwilioNumber | undefined;
  onChange: (numberId: string) => void;
  disabled?: boolean;
}

export function FromNumberPicker(props: FromNumberPickerProps) {
  const { numbers, sender, onChange, disabled } = props;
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
