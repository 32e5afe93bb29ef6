import { differenceInCalendarDays, isSameWeek } from "date-fns";
import { formatDateText, parseTimestamp } from "../../ui/dates.ts";

export interface DayGroup<Message> {
  label: string;
  messages: Message[];
}

export function groupMessagesByDay<Message extends { sent_at: string }>(
  messages: readonly Message[],
  now = new Date(),
): DayGroup<Message>[] {
  const days: DayGroup<Message>[] = [];
  for (const message of messages) {
    const label = dayLabel(message.sent_at, now);
    const last = days.at(-1);
    if (last?.label === label) last.messages.push(message);
    else days.push({ label, messages: [message] });
  }
  return days;
}

function dayLabel(stored: string, now: Date): string {
  const time = parseTimestamp(stored) ?? now.getTime();
  const ago = differenceInCalendarDays(now, time);
  if (ago === 0) return "Today";
  if (ago === 1) return "Yesterday";
  return formatDateText(stored, isSameWeek(time, now) ? "EEEE" : "MMM d, yyyy");
}
