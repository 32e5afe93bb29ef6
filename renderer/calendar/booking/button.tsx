/** The "Book" button on the page of a contact. */
import { CalendarCheck } from "lucide-react";
import { createRecord } from "../../stores/create.ts";
import type { RecordPartProps } from "../../stores/record-parts.ts";
import { SecondaryButton } from "../../ui/button.tsx";

export function BookContactButton({ record, onChanged }: RecordPartProps) {
  if (record.kind !== "contact") return null;
  const options = { initialContactId: record.contact.id, onSaved: onChanged };
  return (
    <SecondaryButton
      icon={CalendarCheck}
      title="Book a meeting"
      onClick={() => createRecord("meeting", options)}
    >
      Book
    </SecondaryButton>
  );
}
