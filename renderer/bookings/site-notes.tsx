/** What doesn't reach the people who book, as long as the service isn't set up for it. */
import { Globe, MailX } from "lucide-react";
import { Link } from "react-router";
import type { BookingSite } from "../../domain/api/calendar.ts";
import { buttonClass } from "../ui/button.tsx";
import { Callout } from "../ui/page.tsx";
import { ReachAdvice, reachWords } from "../ui/reach-note.tsx";

export function SiteNotes({ site: { reach, sends_mail } }: { site: BookingSite }) {
  const isOpen = reach === "everybody";
  if (isOpen && sends_mail) return null;
  const title = isOpen
    ? "No emails are sent"
    : `These links work ${reachWords(reach)} only${sends_mail ? "" : ", and no emails are sent"}`;
  return (
    <div className="mt-3">
      <Callout
        icon={isOpen ? MailX : Globe}
        title={title}
        body={
          isOpen ? (
            "People see their confirmation on the page, and get no reminders by email."
          ) : (
            <ReachAdvice reach={reach} />
          )
        }
        action={
          !sends_mail && (
            <Link to="/settings/emailIntegration" className={buttonClass("default", "sm")}>
              Connect your email
            </Link>
          )
        }
      />
    </div>
  );
}
