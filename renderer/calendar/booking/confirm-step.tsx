/** Shows the meeting before it is booked, and warns of overlaps. */
import type { BookingConflict } from "../../../domain/api/calendar.ts";
import { createsLink, MEETING_LOCATIONS } from "../../../domain/meetings.ts";
import { hoursDiffer, zoneInWords } from "../../../domain/zones.ts";
import { clockTime } from "../../tasks/index.ts";
import { dateInWords } from "../../ui/dates.ts";
import { FormNotice } from "../../ui/form.tsx";
import { type BookingPlan, zoneOf } from "./plan.ts";

interface ConfirmStepProps {
  plan: BookingPlan;
  conflicts: readonly BookingConflict[] | null;
  /** Whether a mailbox is connected that sends emails to the guest. */
  sendsMail: boolean;
}

const MOMENT = {
  weekday: "long",
  month: "long",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
} as const;

export function ConfirmStep({ plan, conflicts, sendsMail }: ConfirmStepProps) {
  const { type, start, locationType, location, contact, person } = plan;
  const place = !createsLink(locationType) && location.trim();
  const zone = zoneOf(type);
  const hasOtherZone = hoursDiffer(zone, zoneOf(null), Temporal.Now.instant());
  const facts = [
    ["Meeting", `${type?.name} · ${type?.duration_min} min`],
    ["When", start && dateInWords(start, MOMENT)],
    // This computer may be in another time zone, because the user travels or because its zone was never set.
    ...(start && hasOtherZone
      ? [
          [
            "For them",
            `${dateInWords(start, { ...MOMENT, timeZone: zone })}, ${zoneInWords(zone, new Date(start))}`,
          ],
        ]
      : []),
    ["Where", [MEETING_LOCATIONS[locationType].label, place].filter(Boolean).join(" · ")],
    ["With", contact?.label ?? person?.name.trim()],
  ];
  return (
    <>
      <dl className="grid grid-cols-[80px_minmax(0,1fr)] gap-y-2">
        {facts.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-second">{label}</dt>
            <dd className="font-medium [overflow-wrap:anywhere]">{value}</dd>
          </div>
        ))}
      </dl>
      <p className="mt-4 text-second">
        {sendsMail
          ? "They get a confirmation and the usual reminders."
          : "No mailbox is connected, so no mail is sent to them."}
      </p>
      {conflicts && (
        <div className="mt-4">
          <FormNotice tone="warn">
            <p className="font-semibold">That overlaps something already on your calendar:</p>
            <ul>
              {conflicts.map(({ title, start_at }) => (
                <li key={title + start_at}>
                  {title} · {clockTime(start_at)}
                </li>
              ))}
            </ul>
            <p>Book anyway, or go back and pick another time.</p>
          </FormNotice>
        </div>
      )}
    </>
  );
}
