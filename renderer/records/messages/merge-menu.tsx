/** A menu that inserts placeholders, such as the recipient's name, into a text. */
import { Braces, ChevronDown } from "lucide-react";
import type { RefObject } from "react";
import { Menu } from "../../ui/menu.tsx";
import { insertText } from "./insert-text.ts";
import { fieldToken, SMS_MERGE_FIELDS, useContactFields } from "./merge-fields.ts";
import { ToolButton } from "./tool-button.tsx";

interface MergeFieldMenuProps {
  label: string;
  field: RefObject<HTMLTextAreaElement | null>;
  onChange: (text: string) => void;
}

export function MergeFieldMenu({ label, field, onChange }: MergeFieldMenuProps) {
  const customFields = useContactFields();
  const entry = (token: string, name: string) => ({
    label: name,
    note: token,
    // Wait, because the menu first returns the focus to its button.
    onClick: () => setTimeout(() => field.current && insertText(field.current, token, onChange)),
  });
  return (
    <Menu
      width={280}
      trigger={
        <ToolButton icon={Braces}>
          {label}
          <ChevronDown size={12} />
        </ToolButton>
      }
      items={[
        ...SMS_MERGE_FIELDS.map(({ token, label: name }) => entry(token, name)),
        ...customFields.map((field, index) => ({
          ...entry(fieldToken(field), field.label),
          heading: index === 0 ? "Custom fields" : undefined,
        })),
      ]}
    />
  );
}
