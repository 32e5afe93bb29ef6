import { MessageCircle } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { smsPhoneOf } from "../../domain/phone.ts";
import type { RecordPartProps } from "../stores/record-parts.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { ComposeSmsDialog } from "./compose/dialog.tsx";

export function TextButton({ record, onChanged }: RecordPartProps) {
  const [isOpen, setOpen] = useState(false);
  if (record.kind !== "contact") return null;
  const { contact } = record;
  const hasOptedOut = contact.unsubscribed_channels.includes("sms");
  return (
    <>
      <SecondaryButton
        icon={MessageCircle}
        disabled={hasOptedOut || !smsPhoneOf(contact)}
        title={
          hasOptedOut
            ? "Opted out of texts — remove them from the do-not-text list first"
            : undefined
        }
        onClick={() => setOpen(true)}
      >
        Text
      </SecondaryButton>
      {isOpen && (
        <ComposeSmsDialog
          open
          initialContactId={contact.id}
          onClose={() => setOpen(false)}
          onSent={onChanged}
        />
      )}
    </>
  );
}

export function MessageButton({ record, onChanged }: RecordPartProps) {
  const [isOpen, setOpen] = useState(false);
  if (record.kind !== "deal") return null;
  const { contact_id } = record.deal;
  return (
    <>
      <SecondaryButton
        icon={MessageCircle}
        onClick={() => (contact_id ? setOpen(true) : toast("No contact linked to this deal."))}
      >
        Message
      </SecondaryButton>
      {isOpen && contact_id && (
        <ComposeSmsDialog
          open
          initialContactId={contact_id}
          onClose={() => setOpen(false)}
          onSent={onChanged}
        />
      )}
    </>
  );
}
