import { Mail } from "lucide-react";
import { useState } from "react";
import type { RecordPartProps } from "../../stores/record-parts.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { ComposeEmailDialog } from "./dialog.tsx";

export function EmailButton({ record, onChanged }: RecordPartProps) {
  const [isOpen, setOpen] = useState(false);
  if (record.kind !== "contact") return null;
  const { contact } = record;
  return (
    <>
      <SecondaryButton icon={Mail} disabled={!contact.email} onClick={() => setOpen(true)}>
        Email
      </SecondaryButton>
      {isOpen && (
        <ComposeEmailDialog
          open
          keptAs={`email ${contact.email}`}
          initialTo={contact.email ?? ""}
          recipientContact={contact}
          onClose={() => setOpen(false)}
          onSent={onChanged}
        />
      )}
    </>
  );
}
