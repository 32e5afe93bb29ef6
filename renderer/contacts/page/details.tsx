import { format } from "date-fns";
import { Pencil } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import type { Contact } from "../../../domain/api/contacts.ts";
import type { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import type { ForEachField } from "../../../domain/fields/table.ts";
import { apiClient } from "../../api/client.ts";
import { withCustomFieldValues } from "../../records/custom-field-values.ts";
import { AddressList } from "../../records/details/addresses.tsx";
import { CustomFieldsPanel } from "../../records/details/custom-fields.tsx";
import { recordAddresses } from "../../records/filter/match.ts";
import { FieldRow } from "../../records/page/panel.tsx";
import { longDate } from "../../records/panels/dates.ts";
import { appointmentTitle, type ShownTask, taskPage } from "../../records/projected-task.ts";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { formatRelativeTime } from "../../ui/dates.ts";
import { formatPhone } from "../../ui/phone.ts";
import { ConsentPanel } from "./consent-panel.tsx";

interface ContactDetailsProps {
  contact: Contact;
  tasks: readonly ShownTask[];
  onEdit: () => void;
  change: (change: (contact: Contact) => Contact) => void;
}

const ROWS: ForEachField<typeof CONTACT_FIELDS, (contact: Contact) => ReactNode> = {
  first_name: null,
  last_name: null,
  email: ({ email }) => (
    <FieldRow label="Email">
      {email && (
        <a href={`mailto:${email}`}>
          {/* A long address breaks before the "@" first. */}
          {email.split(/(?=@)/).flatMap((part, i) => (i ? [<wbr key={i} />, part] : part))}
        </a>
      )}
    </FieldRow>
  ),
  phone: ({ phone }) => <FieldRow label="Phone">{formatPhone(phone)}</FieldRow>,
  phone_secondary: ({ phone_secondary: phone }) =>
    phone && <FieldRow label="Second phone">{formatPhone(phone)}</FieldRow>,
  company: ({ company_id, company_name }) => (
    <FieldRow label="Company">
      {company_name && <Link to={`/companies/${company_id}`}>{company_name}</Link>}
    </FieldRow>
  ),
  position: ({ position }) => <FieldRow label="Position">{position}</FieldRow>,
  source: ({ source }) => <FieldRow label="Source">{source}</FieldRow>,
  city: null,
  // Remarks from an imported file are shown here, not among the notes that users write. Companies do the same.
  notes: ({ notes }) =>
    notes && (
      <FieldRow label="About">
        <span className="whitespace-pre-line">{notes}</span>
      </FieldRow>
    ),
};

export function ContactDetails({ contact, tasks, onEdit, change }: ContactDetailsProps) {
  const { id } = contact;
  const meeting = nextMeeting(tasks);

  async function reload() {
    const fresh = await apiClient.contacts.get(id);
    if (fresh) change(() => fresh);
  }

  return (
    <>
      <SideCard
        rows
        title="Details"
        action={
          <CardAction icon={Pencil} onClick={onEdit}>
            Edit
          </CardAction>
        }
      >
        {Object.entries(ROWS).map(([name, Row]) => Row && <Row key={name} {...contact} />)}
        <FieldRow label="Last contact">{formatRelativeTime(contact.last_contacted_at)}</FieldRow>
        <FieldRow label="Added">{longDate(contact.created_at)}</FieldRow>
        <FieldRow label="Next meeting">
          {meeting && <Link to={taskPage(meeting)}>{meetingText(meeting)}</Link>}
        </FieldRow>
      </SideCard>
      <CustomFieldsPanel
        entity="contact"
        record={contact}
        onSaved={(values) => change((old) => withCustomFieldValues(old, values))}
      />
      <AddressList
        recordId={id}
        addresses={recordAddresses(contact)}
        operations={apiClient.contacts.addresses}
        onChanged={reload}
      />
      <ConsentPanel contact={contact} />
    </>
  );
}

function nextMeeting(tasks: readonly ShownTask[], now = Date.now()): ShownTask | undefined {
  const startOf = (task: ShownTask) => Date.parse(task.due_at ?? "");
  return tasks
    .filter((task) => task.kind === "meeting" && !task.is_done && startOf(task) >= now)
    .sort((a, b) => startOf(a) - startOf(b))[0];
}

/** "Thu, May 14 · 1:30 PM · Quote review" */
function meetingText(task: ShownTask): string {
  const when = format(new Date(task.due_at ?? 0), "EEE, MMM d · h:mm a");
  const topic = appointmentTitle(task);
  return topic ? `${when} · ${topic}` : when;
}
