/** The menu that puts what belongs to the recipient into a text. */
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
  const own = useContactFields();
  const entry = (token: string, name: string) => ({
    label: name,
    note: token,
    // The menu hands the focus back to its button first.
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
        ...own.map((one, index) => ({
          ...entry(fieldToken(one), one.label),
          heading: index === 0 ? "Custom fields" : undefined,
        })),
      ]}
    />
  );
}
