/** Shows a bulk message as one of its recipients will read it. */
import type { ReactNode } from "react";
import type { PickedContact } from "../../../bridge/contract/contacts.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { contactFullName } from "../contact-name.ts";

interface RecipientCardProps {
  contact: PickedContact;
  /** The recipient's number or email address. */
  address: string;
  children: ReactNode;
}

export const RecipientCard = ({ contact, address, children }: RecipientCardProps) => (
  <div className="rounded-lg border border-line p-4">
    <div className="mb-2 flex items-center gap-3">
      <Avatar
        size="md"
        contactId={contact.id}
        firstName={contact.first_name}
        lastName={contact.last_name}
      />
      <span className="min-w-0 truncate font-semibold">{contactFullName(contact)}</span>
      <span className="min-w-0 truncate text-muted text-small">{address}</span>
    </div>
    {children}
  </div>
);
