import { Phone } from "lucide-react";
import { contactFullName } from "../records/contact-name.ts";
import { usePhoneStore } from "../stores/phone.ts";
import type { RecordPartProps } from "../stores/record-parts.ts";
import { PrimaryButton } from "../ui/button.tsx";

export function CallButton({ record }: RecordPartProps) {
  const openDialerWith = usePhoneStore((state) => state.openDialerWith);
  if (record.kind !== "contact") return null;
  const { contact } = record;
  const number = contact.phone || contact.phone_secondary;
  return (
    <PrimaryButton
      type="button"
      icon={Phone}
      disabled={!number}
      onClick={() =>
        number &&
        openDialerWith({ number, contactId: contact.id, contactName: contactFullName(contact) })
      }
    >
      Call
    </PrimaryButton>
  );
}
