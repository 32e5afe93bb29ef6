/** The "Schedule" button in the drawer of a deal. */
import { CalendarPlus } from "lucide-react";
import { useState } from "react";
import type { RecordPartProps } from "../stores/record-parts.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { TaskEditorDialog } from "./editor/dialog.tsx";

export function ScheduleButton({ record, onChanged }: RecordPartProps) {
  const [open, setOpen] = useState(false);
  if (record.kind !== "deal") return null;
  const { id, contact_id, company_id } = record.deal;
  return (
    <>
      <SecondaryButton icon={CalendarPlus} onClick={() => setOpen(true)}>
        Schedule
      </SecondaryButton>
      <TaskEditorDialog
        open={open}
        onClose={() => setOpen(false)}
        onSaved={onChanged}
        initialDealId={id}
        initialContactId={contact_id ?? undefined}
        lockContact={Boolean(contact_id)}
        initialCompanyId={company_id ?? undefined}
      />
    </>
  );
}
