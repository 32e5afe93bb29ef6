import { Link } from "react-router";
import type { ResendStatus } from "../../../domain/api/campaigns/sending.ts";
import { Callout } from "../../ui/page.tsx";

export function SenderNotice({ sender }: { sender: ResendStatus }) {
  if (!sender.connected) {
    return (
      <Callout
        tone="danger"
        title="Resend isn't connected"
        body={
          <>
            Campaigns go out through Resend, so this one cannot send until an account is connected.{" "}
            <Link
              to="/settings/emailIntegration?tab=campaigns"
              className="font-medium text-ink underline"
            >
              Connect one
            </Link>
            .
          </>
        }
      />
    );
  }
  if (sender.domain_verified) return null;
  return (
    <Callout
      title="Domain not verified yet"
      body={
        <>
          <b className="font-semibold">{sender.domain}</b> is still pending in Resend. Test sends
          work; a full campaign send will fail until it verifies.
        </>
      }
    />
  );
}
