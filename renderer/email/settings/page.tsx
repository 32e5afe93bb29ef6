/** The email settings: mailboxes for single emails, and Resend for campaigns. */
import { useSearchParams } from "react-router";
import { apiClient } from "../../api/client.ts";
import { useSettingsData } from "../../settings/index.ts";
import { HelpButton, HelpLink } from "../../ui/help.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { LinkTabs } from "../../ui/tabs.tsx";
import { CampaignSending } from "./campaigns/sending.tsx";
import { Mailboxes } from "./mailboxes.tsx";

const MAILBOXES = "/settings/emailIntegration";
const CAMPAIGNS = `${MAILBOXES}?tab=campaigns`;

export function EmailSettings() {
  const [query] = useSearchParams();
  const isCampaigns = query.get("tab") === "campaigns";
  const mailboxes = useSettingsData(() => apiClient.email.mailboxes());
  const resend = useSettingsData(() => apiClient.resend.status());
  const hasMailboxProblem = mailboxes.data?.some(
    (mailbox) =>
      !mailbox.has_server_password ||
      mailbox.send_error ||
      (mailbox.username && mailbox.last_sync_error),
  );
  const isUntracked = resend.data?.connected && resend.data.tracking_enabled === false;
  return (
    <>
      <PageHeader
        title="Email"
        sub="Two different jobs on one page. Your mailbox sends and receives one-to-one email. Resend sends campaigns — a hundred identical emails from a personal mailbox is how you get marked as spam."
        actions={<HelpButton article="email-integration" label="Setting up email" />}
      />
      <LinkTabs
        label="Email"
        active={isCampaigns ? CAMPAIGNS : MAILBOXES}
        tabs={[
          {
            to: MAILBOXES,
            label: (
              <>
                Your mailboxes
                {hasMailboxProblem && <WarningDot title="A mailbox needs attention" />}
              </>
            ),
          },
          {
            to: CAMPAIGNS,
            label: (
              <>Campaigns{isUntracked && <WarningDot title="Delivery tracking is not set up" />}</>
            ),
          },
        ]}
        className="mt-3 mb-6"
      />
      {isCampaigns ? (
        <CampaignSending status={resend.data} state={resend.state} reload={resend.reload} />
      ) : (
        <Mailboxes mailboxes={mailboxes.data} state={mailboxes.state} reload={mailboxes.reload} />
      )}
      <p className="mt-8">
        <HelpLink article="email-integration">Step-by-step email setup guide →</HelpLink>
      </p>
    </>
  );
}

const WarningDot = ({ title }: { title: string }) => (
  <span role="img" aria-label={title} title={title} className="size-1.75 rounded-full bg-warning" />
);
