/** What doesn't reach the people who book, as long as the service isn't set up for it. */
import { MailX } from "lucide-react";
import { Link } from "react-router";
import type { BookingSite } from "../../domain/api/calendar.ts";
import { buttonClass } from "../ui/button.tsx";
import { Callout } from "../ui/page.tsx";
import { ReachNote } from "../ui/reach-note.tsx";

export function SiteNotes({ site: { reach, sends_mail } }: { site: BookingSite }) {
  if (reach === "everybody" && sends_mail) return null;
  return (
    <div className="mt-3 flex flex-col gap-2">
      <ReachNote reach={reach} what="These links work" />
      {!sends_mail && (
        <Callout
          icon={MailX}
          title="No emails are sent"
          body="People see their confirmation on the page, and get no reminders by email."
          action={
            <Link to="/settings/emailIntegration" className={buttonClass("default", "sm")}>
              Connect your email
            </Link>
          }
        />
      )}
    </div>
  );
}
