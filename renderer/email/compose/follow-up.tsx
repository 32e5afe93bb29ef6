/** Creates a task that reminds the user to follow up if nobody replies. */
import { addDays, setHours, startOfDay } from "date-fns";
import { apiClient } from "../../api/client.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { TextInput } from "../../ui/input.tsx";

interface FollowUp {
  isOn: boolean;
  days: number;
}

interface FollowUpLineProps {
  value: FollowUp;
  onChange: (followUp: FollowUp) => void;
}

const MAX_DAYS = 30;
const MORNING_HOUR = 9;

export function FollowUpLine({ value, onChange }: FollowUpLineProps) {
  const { isOn, days } = value;
  return (
    <div className="flex items-center gap-2">
      <Checkbox
        checked={isOn}
        onChange={(on) => onChange({ ...value, isOn: on })}
        label="Remind me to follow up in"
      />
      <TextInput
        type="number"
        aria-label="Days until the reminder"
        min={1}
        max={MAX_DAYS}
        value={days}
        disabled={!isOn}
        onChange={({ target }) => {
          const typed = Math.round(target.valueAsNumber) || 1;
          onChange({ ...value, days: Math.min(MAX_DAYS, Math.max(1, typed)) });
        }}
        className="h-7! w-15!"
      />
      <span className={isOn ? undefined : "text-muted"}>
        {days === 1 ? "day" : "days"} if no reply
      </span>
    </div>
  );
}

/** Doesn't throw, because the email has already been sent. */
export async function createFollowUp(days: number, subject: string, contactId: string | null) {
  const title = subject.trim() || "(no subject)";
  try {
    await apiClient.tasks.create({
      title: `Follow up: ${title}`,
      contact_id: contactId,
      due_at: setHours(startOfDay(addDays(new Date(), days)), MORNING_HOUR).toISOString(),
      kind: "task",
      notes: `Auto-created when you sent the email "${title}". Mark done once they reply.`,
    });
  } catch (failure) {
    console.error("[compose] follow-up task create failed (non-fatal):", failure);
  }
}
