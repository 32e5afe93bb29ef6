import type { ReactNode } from "react";
import { LinkTabs } from "../ui/tabs.tsx";

const TABS = [
  { to: "/campaigns", label: "Campaigns" },
  { to: "/campaigns/newsletters", label: "Newsletters" },
  { to: "/campaigns/forms", label: "Forms" },
] as const;

/** For the bar that names missing connections. Bulk emails need Resend, which has a settings tab of its own. */
export const SETUP = { email: { href: "/settings/emailIntegration?tab=campaigns" } } as const;

interface CampaignsHeaderProps {
  active: (typeof TABS)[number]["to"];
  about: ReactNode;
  actions?: ReactNode;
}

export const CampaignsHeader = ({ active, about, actions }: CampaignsHeaderProps) => (
  <header className="shrink-0 pt-5">
    <div className="flex min-h-8.5 items-center gap-2 px-(--content-inset)">
      <h1 className="flex-1 text-title">Campaigns</h1>
      {actions}
    </div>
    <LinkTabs label="Campaigns" active={active} tabs={TABS} className="px-(--content-inset)" />
    <div className="max-w-180 px-(--content-inset) pt-3 text-second">{about}</div>
  </header>
);
