/** An event of Google Calendar, which opens there. */
import type { GoogleCalendarEvent } from "../../domain/api/calendar.ts";

export const OutsideEvent = ({ event }: { event: GoogleCalendarEvent }) => (
  <a
    href={event.html_link ?? "#"}
    target="_blank"
    rel="noreferrer"
    title={`${event.summary} (Google Calendar)`}
    onClick={(click) => click.stopPropagation()}
    className="relative flex h-5 items-center rounded-sm pl-2.5 text-muted text-small hover:text-ink"
  >
    <span className="absolute left-0 size-1.25 rounded-full bg-edge-strong" />
    <span className="truncate">{event.summary}</span>
  </a>
);
