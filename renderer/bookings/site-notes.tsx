/** What doesn't reach the people who book, as long as the service isn't set up for it. */
import { Globe, MailX } from "lucide-react";
import { Link } from "react-router";
import type { BookingSite } from "../../domain/api/calendar.ts";
import { buttonClass } from "../ui/button.tsx";
import { Callout } from "../ui/page.tsx";

export function SiteNotes({ site: { reach, sends_mail } }: { site: BookingSite }) {
  if (reach === "everybody" && sends_mail) return null;
  return (
    <div className="mt-3 flex flex-col gap-2">
      {reach !== "everybody" && (
        <Callout
          icon={Globe}
          title={`These links work ${reach === "this computer" ? "on this computer" : "in this network"} only`}
          body={
            reach === "this computer"
              ? "For links that others can open, run Halvery as a service with a public address. Its README tells how."
              : "For links that others can open, whoever runs your Halvery service gives it a public address."
          }
        />
      )}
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
