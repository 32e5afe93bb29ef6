import type { ReactNode } from "react";
import { Link } from "react-router";
import type { ResendStatus } from "../../../../domain/api/campaigns/sending.ts";
import { apiClient } from "../../../api/client.ts";
import { SettingsSection } from "../../../ui/page.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { ConnectResend } from "./connect-resend.tsx";
import { DailyLimits } from "./daily-limits.tsx";
import { ResendCard } from "./resend-card.tsx";

interface CampaignSendingProps {
  status: ResendStatus | null;
  /** Shown while the status loads, or if it can't be loaded. */
  state: ReactNode;
  reload: () => void;
}

export function CampaignSending({ status, state, reload }: CampaignSendingProps) {
  const domains = useLoad(() => apiClient.resend.domains(), []);
  function changed() {
    reload();
    domains.reload();
  }
  return (
    <>
      <SettingsSection
        title={
          <>
            Campaigns · Resend <Aside>— for campaign blasts</Aside>
          </>
        }
      >
        {state}
        {status &&
          (status.connected ? (
            <ResendCard status={status} domains={domains} onChanged={changed} />
          ) : (
            <ConnectResend onConnected={changed} />
          ))}
      </SettingsSection>
      <SettingsSection
        title={
          <>
            Daily send limit <Aside>— for warming a new domain</Aside>
          </>
        }
      >
        <DailyLimits domains={domains.state === "loaded" ? domains.value.domains : []} />
      </SettingsSection>
      <p className="mt-8 text-second">
        Addresses that campaigns never email are kept under{" "}
        <Link to="/settings/emailSuppression" className="font-medium text-ink underline">
          Email suppression
        </Link>
        .
      </p>
    </>
  );
}

const Aside = ({ children }: { children: string }) => (
  <span className="font-normal text-muted">{children}</span>
);
