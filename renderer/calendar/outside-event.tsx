/** An event of Google Calendar or Outlook. A click opens it there. */
import type { GoogleCalendarEvent } from "../../domain/api/calendar.ts";

export function OutsideEvent({ event }: { event: GoogleCalendarEvent }) {
  const { summary, html_link, calendar } = event;
  const Line = html_link ? "a" : "span";
  const link = html_link && { href: html_link, target: "_blank", rel: "noreferrer" };
  return (
    <Line
      {...link}
      title={`${summary} (${calendar === "microsoft" ? "Outlook" : "Google Calendar"})`}
      onClick={(click) => click.stopPropagation()}
      className="relative flex h-5 items-center rounded-sm pl-2.5 text-muted text-small [a&]:hover:text-ink"
    >
      <span className="absolute left-0 size-1.25 rounded-full bg-edge-strong" />
      <span className="truncate">{summary}</span>
    </Line>
  );
}
