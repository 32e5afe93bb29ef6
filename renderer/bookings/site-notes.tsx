/** Warns if guests can't open the links or get no emails, because the service isn't set up for it. */
import { Globe, MailX } from "lucide-react";
import { Link } from "react-router";
import type { BookingSite } from "../../domain/api/calendar.ts";
import { ReachAdvice, reachWords } from "../ui/reach-note.tsx";

export function SiteNotes({ site: { reach, sends_mail } }: { site: BookingSite }) {
  const isOpen = reach === "everybody";
  if (isOpen && sends_mail) return null;
  const Icon = isOpen ? MailX : Globe;
  // Keep it low, so that the meeting types below it are visible.
  return (
    <div className="mt-2 flex gap-2 px-4 text-small text-warning">
      <Icon size={14} className="mt-px shrink-0" />
      <p className="[&_a]:font-medium [&_a]:text-ink [&_a]:underline">
        {isOpen ? (
          "No emails are sent. People see their confirmation on the page, and get no reminders by email."
        ) : (
          <>
            These links work {reachWords(reach)} only{!sends_mail && ", and no emails are sent"}.{" "}
            <ReachAdvice reach={reach} />
          </>
        )}{" "}
        {!sends_mail && <Link to="/settings/emailIntegration">Connect your email</Link>}
      </p>
    </div>
  );
}
