import { BellOff } from "lucide-react";
import { Link } from "react-router";
import type { Contact } from "../../../bridge/contract/contacts.ts";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import type { ForEachField } from "../../../domain/fields/table.ts";
import { listedPhone } from "../../../domain/phone.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { ContactStatusBadge, EmptyCell, TextCell } from "../../records/list/cells.tsx";
import { customFieldColumn } from "../../records/list/custom-column.tsx";
import { type ColumnOf, type TableColumn, tableColumns } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { formatRelativeTime } from "../../ui/dates.ts";
import { formatCents } from "../../ui/money.ts";
import { formatPhone } from "../../ui/phone.ts";
import { TagChips } from "../../ui/tag-chip.tsx";

export const NAME_WIDTH = 230;

const CONTACT_TABLE_COLUMNS: ForEachField<typeof CONTACT_FIELDS, ColumnOf<Contact>> = {
  first_name: null,
  last_name: null,
  status: {
    label: "Status",
    width: 140,
    render: ({ status }) => (status ? <ContactStatusBadge status={status} /> : <EmptyCell />),
  },
  company: {
    label: "Company",
    width: 190,
    sortable: true,
    render: ({ company_name }) => <TextCell>{company_name}</TextCell>,
  },
  tags: {
    label: "Tags",
    width: 180,
    render: ({ tags }) =>
      tags.length > 0 ? (
        // The chips fade out at the edge, which shows that there are more.
        <span
          title={tags.map(({ name }) => name).join(", ")}
          className="block overflow-hidden mask-r-from-[calc(100%-24px)]"
        >
          <TagChips tags={importTagsLast(tags)} className="flex-nowrap!" />
        </span>
      ) : (
        <EmptyCell />
      ),
  },
  email: {
    label: "Email",
    spare: true,
    width: 220,
    sortable: true,
    render: ({ email }) => <TextCell>{email}</TextCell>,
  },
  phone: {
    label: "Phone",
    width: 150,
    sortable: true,
    render: (contact) => <TextCell>{formatPhone(listedPhone(contact))}</TextCell>,
  },
  city: {
    label: "City",
    spare: true,
    width: 140,
    sortable: true,
    render: ({ city }) => <TextCell>{city}</TextCell>,
  },
  phone_secondary: null,
  position: null,
  source: null,
  notes: null,
  deal_value_cents: {
    label: "Value",
    width: 120,
    align: "right",
    sortable: true,
    render: ({ deal_value_cents: value }) => (
      <TextCell>{value !== 0 && formatCents(value)}</TextCell>
    ),
  },
  last_contacted_at: {
    label: "Last contact",
    width: 140,
    sortable: true,
    render: ({ last_contacted_at }) => (
      <TextCell muted>{formatRelativeTime(last_contacted_at)}</TextCell>
    ),
  },
};

/** Puts the tags of imports last, because they say least about a person. */
const importTagsLast = (tags: Contact["tags"]) =>
  tags.toSorted((a, b) => Number(isImportTag(a)) - Number(isImportTag(b)));
const isImportTag = ({ name }: Contact["tags"][number]) => name.startsWith("imported · ");

/** Custom fields come last. */
export const contactColumns = (customFields: readonly CustomField[]): TableColumn<Contact>[] => [
  ...tableColumns(CONTACT_TABLE_COLUMNS),
  ...customFields.map(customFieldColumn<Contact>),
];

export function ContactNameCell({ contact }: { contact: Contact }) {
  const { id, first_name, last_name, unsubscribed_channels: optedOut } = contact;
  return (
    <span className="flex items-center gap-2">
      <Avatar size="md" firstName={first_name} lastName={last_name} contactId={id} />
      <Link to={`/contacts/${id}`} {...FROM_LIST} className="truncate">
        {contactFullName(contact)}
      </Link>
      {optedOut.length > 0 && <OptedOutMark channels={optedOut} />}
    </span>
  );
}

function OptedOutMark({ channels }: { channels: string[] }) {
  const text = `Opted out of ${channels.join(" and ")}`;
  return (
    <span
      role="img"
      aria-label={text}
      title={text}
      className="inline-flex size-4 shrink-0 items-center justify-center rounded-full bg-danger/10 text-danger"
    >
      <BellOff size={10} />
    </span>
  );
}
