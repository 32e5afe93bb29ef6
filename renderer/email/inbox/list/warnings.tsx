import { Link } from "react-router";
import type { EmailAccount } from "../../../../bridge/contract/email.ts";
import { buttonClass } from "../../../ui/button.tsx";

const SETTINGS = "/settings/emailIntegration";

export function MailboxWarnings({ mailboxes }: { mailboxes: readonly EmailAccount[] }) {
  const locked = mailboxes.filter(({ has_server_password }) => has_server_password === false);
  const hasFailed = mailboxes.some((mailbox) => mailbox.last_sync_error || mailbox.send_error);
  if (!hasFailed && locked.length === 0) return null;
  return (
    <div
      role="status"
      className="flex shrink-0 flex-col items-start gap-2 border-line border-t bg-warning/8 py-2.5 pr-4 pl-(--content-inset) text-small max-lg:pl-4"
    >
      {hasFailed && (
        <p>
          A mailbox needs attention:{" "}
          <Link to={SETTINGS} className="font-medium underline underline-offset-2">
            Settings → Email
          </Link>
          .
        </p>
      )}
      {locked.length > 0 && (
        <>
          <p className="wrap-anywhere">
            {locked.length === 1
              ? "Re-enter your mailbox password so Halvery can sync it. "
              : "Re-enter your mailbox passwords so Halvery can sync them. "}
            {locked.map(({ email }) => email).join(", ")}
          </p>
          <Link to={SETTINGS} className={buttonClass("default", "sm")}>
            Re-enter password
          </Link>
        </>
      )}
    </div>
  );
}
