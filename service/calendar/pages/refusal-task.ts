import { accountZone } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { updateOwnerTask } from "../../tasks/owner-tasks.ts";
import type { Booking } from "../rows.ts";
import { describeStart, englishIn } from "../times.ts";

/** The owner has a task while a guest can't come, because the meeting stays in the calendar until they decide. */
export function updateRefusalTask(tx: Tx, booking: Booking, isRefused: boolean): void {
  const { id, name, subject, due_at } = booking;
  const timezone = accountZone(tx);
  const format = { weekday: "short", month: "short", day: "numeric" } as const;
  const day = new Date(due_at).toLocaleDateString(englishIn(tx), { ...format, timeZone: timezone });
  const start = describeStart(tx, { ...booking, timezone }, due_at);
  const task = {
    title: `${name} can't come on ${day}: ${subject}`,
    notes: `They answered “No, I can't” for ${start}. The meeting is still in your calendar.`,
  };
  updateOwnerTask(actingAs(tx, { kind: "guest", id, name }), booking, task, isRefused);
}
