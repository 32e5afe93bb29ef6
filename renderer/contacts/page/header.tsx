import { Pencil, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { Contact } from "../../../domain/api/contacts.ts";
import type { Deal } from "../../../domain/api/deals.ts";
import type { RecordTag } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { deleteRecords } from "../../records/delete.ts";
import { DealFigures } from "../../records/page/deal-figures.tsx";
import { RecordHeader } from "../../records/page/header.tsx";
import { useWayBack } from "../../records/page/way-back.ts";
import { TagRow } from "../../records/tag-row.tsx";
import { optOutBadgeLabel, optOutExplanation } from "./opt-out.ts";
import { ContactPhotoButton } from "./photo-button.tsx";
import { StatusPicker } from "./status-picker.tsx";

interface ContactHeaderProps {
  contact: Contact;
  deals: readonly Deal[];
  actions: ReactNode;
  figures: ReactNode;
  change: (change: (contact: Contact) => Contact) => void;
  reload: () => void;
  onEdit: () => void;
}

export function ContactHeader(props: ContactHeaderProps) {
  const { contact, deals, actions, figures, change, reload, onEdit } = props;
  const wayBack = useWayBack("/contacts");
  const name = contactFullName(contact);
  const optedOut = optOutBadgeLabel(contact.unsubscribed_channels);

  async function changeTags(tags: RecordTag[]) {
    change((now) => ({ ...now, tags }));
    try {
      await apiClient.contacts.changeTags(contact.id, contact.tags, tags);
    } catch {
      toast.error("Could not save tags");
      // Some of the tags may have been saved.
      reload();
    }
  }
  async function remove() {
    const consequence = "Their notes, tasks and message history go too.";
    if (await deleteRecords("contacts", [contact.id], { name, consequence })) wayBack.go();
  }

  return (
    <RecordHeader
      back={{ to: "/contacts", label: "Contacts" }}
      name={name}
      avatar={<ContactPhotoButton contact={contact} />}
      badge={
        <StatusPicker
          contact={contact}
          // Only take over the status, because other fields may have changed while it was saved.
          onChanged={({ status, status_id }) => change((now) => ({ ...now, status, status_id }))}
        />
      }
      subtitle={<Subtitle contact={contact} />}
      tags={
        <TagRow
          tags={contact.tags}
          onChange={changeTags}
          extra={
            optedOut && (
              <Link
                to="/settings/smsCompliance"
                title={optOutExplanation(contact.unsubscribed_channels)}
                className="inline-flex h-5.5 items-center rounded-full bg-danger/10 px-2.5 font-medium text-[11.5px] text-danger"
              >
                {optedOut}
              </Link>
            )
          }
        />
      }
      actions={actions}
      menu={[
        { label: "Edit contact", icon: Pencil, onClick: onEdit },
        { label: "Delete contact", icon: Trash2, danger: true, onClick: remove },
      ]}
      figures={
        <DealFigures of="contact" deals={deals}>
          {figures}
        </DealFigures>
      }
    />
  );
}

function Subtitle({ contact }: { contact: Contact }) {
  const { position, company_id, company_name, city } = contact;
  const company = company_name && (
    <Link to={`/companies/${company_id}`} className="font-medium text-ink">
      {company_name}
    </Link>
  );
  return [position, company, city].filter(Boolean).map((part, index) => (
    <span key={index}>
      {index > 0 && " · "}
      {part}
    </span>
  ));
}
