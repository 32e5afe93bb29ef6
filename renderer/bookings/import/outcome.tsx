/** Describes what the import will do, and what it has done. */
import type { ReactNode } from "react";
import type { BookingsImportReply, BookingsPreview } from "../../../domain/api/calendar.ts";
import { countOf } from "../../ui/counts.ts";

const number = (count: number) => count.toLocaleString();
const plural = (count: number, noun: string) => (count === 1 ? noun : `${noun}s`);
const ifAny = (count: number, text: string) => (count > 0 ? text : "");

const Count = ({ of }: { of: number }) => <b className="font-semibold">{number(of)}</b>;

export function ImportPlan({ preview }: { preview: BookingsPreview }) {
  const { meeting_types: types, contacts, meetings, bad_rows, bad_rows_total } = preview;
  const total = meetings.create + meetings.link;
  const { gone = 0 } = meetings;
  const names = types.list.map(
    ({ name, duration_min, bookings }) =>
      `${name} (${duration_min} min, ${countOf(bookings, "booking")})`,
  );
  return (
    <section className="rounded-lg bg-quiet px-4 py-3">
      <h3 className="mb-1 font-semibold">What this import will do</h3>
      <ul className="flex list-disc flex-col gap-1 pl-4 text-second marker:text-muted">
        <li>
          <Count of={types.create} /> {plural(types.create, "meeting type")} to create
          {ifAny(types.existing, `, ${number(types.existing)} already here by name`)}:{" "}
          {names.join(", ")}
        </li>
        <li>
          <Count of={contacts.create} /> new {plural(contacts.create, "contact")},{" "}
          {number(contacts.update)} already here (matched by email or phone)
        </li>
        <li>
          <Count of={total} /> {plural(total, "meeting")}: {number(meetings.future)} upcoming,{" "}
          {number(meetings.past)} past
          {ifAny(
            meetings.link,
            `; ${number(meetings.link)} joined to events Google Calendar already brought in`,
          )}
          {ifAny(meetings.already, `; ${number(meetings.already)} already here, left alone`)}
          {ifAny(
            meetings.cancelled,
            `; ${number(meetings.cancelled)} cancelled in Calendly, skipped`,
          )}
          {ifAny(gone, `; ${number(gone)} imported before and cancelled since, deleted here`)}
        </li>
        {bad_rows_total > 0 && (
          <li className="text-warning">
            {countOf(bad_rows_total, "row")} skipped:{" "}
            {bad_rows
              .slice(0, 3)
              .map(({ row, reason }) => `line ${row} (${reason})`)
              .join(", ")}
            {bad_rows_total > 3 && ", …"}
          </li>
        )}
      </ul>
    </section>
  );
}

export function ReadingDetails({ preview }: { preview: BookingsPreview }) {
  const { timezone, sample_times, columns } = preview;
  const roles: [string, string | null][] = [
    ["event type", columns.event_type],
    ["start", columns.start],
    ["end", columns.end],
    ["name", columns.invitee_name],
    ["email", columns.email],
    ["phone", columns.phone],
    ["place", columns.location],
    ["cancelled", columns.canceled],
    ["answers", columns.responses.join(", ") || null],
  ];
  return (
    <details className="text-second">
      <summary className="w-fit cursor-pointer rounded-sm font-medium">
        How the file was read
      </summary>
      <p className="mt-2">
        Times read in <b className="font-semibold">{timezone}</b>:{" "}
        {sample_times.join(" · ") || "no rows"}.
      </p>
      <p>
        Columns:{" "}
        {roles.map(
          ([role, column], index): ReactNode => (
            <span key={role}>
              {index > 0 && ", "}
              {role} ← <span className="font-mono">{column ?? "—"}</span>
            </span>
          ),
        )}
        . If a time looks off, check your time zone under Settings → General before importing.
      </p>
    </details>
  );
}

export function ImportDone({ done }: { done: BookingsImportReply["done"] }) {
  const { meeting_types_created, contacts, meetings } = done;
  return (
    <div className="flex flex-col gap-3 text-second">
      <p className="font-semibold text-ink">Done.</p>
      <ul className="flex list-disc flex-col gap-1 pl-4 marker:text-muted">
        <li>
          {countOf(meeting_types_created, "meeting type")} created, turned off until you check them.
        </li>
        <li>
          {countOf(contacts.created, "contact")} created, {number(contacts.updated)} already here.
        </li>
        <li>
          {countOf(meetings.created, "meeting")} added
          {ifAny(
            meetings.linked,
            `, ${number(meetings.linked)} joined to an event Google Calendar had already brought in`,
          )}
          {ifAny(meetings.already, `, ${number(meetings.already)} already here`)}.
        </li>
      </ul>
      <p>
        Each imported meeting type is on this page with a <b className="font-semibold">Calendly</b>{" "}
        note. Open it, check the hours, place and questions, then turn it on. The imported meetings
        are on their contacts, with the answers in the notes; they were not sent to your calendar,
        because Calendly already put them there.
      </p>
    </div>
  );
}
