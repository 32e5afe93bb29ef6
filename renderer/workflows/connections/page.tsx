import { useEffect } from "react";
import { useSearchParams } from "react-router";
import { PageHeader } from "../../ui/page.tsx";
import { LinkTabs } from "../../ui/tabs.tsx";
import { InboundWebhooksPanel } from "./incoming/panel.tsx";
import { OutboundWebhooksPanel } from "./outgoing/panel.tsx";

const TABS = [
  {
    id: "outbound",
    label: "Outbound",
    about: "Get notified at a URL whenever something happens in your CRM. Signed with HMAC-SHA256.",
    Panel: OutboundWebhooksPanel,
  },
  {
    id: "inbound",
    label: "Inbound",
    about:
      "Expose URLs the world can POST to — create contacts, apply tags, drop notes from Facebook Lead Ads, Typeform, Zapier, anywhere.",
    Panel: InboundWebhooksPanel,
  },
] as const;

const LAST_TAB = "hv_webhooks_tab";
const routeOf = (id: string) => `/settings/webhooks?tab=${id}`;

export function ConnectionsSettings() {
  const [query] = useSearchParams();
  const tabId = query.get("tab") ?? localStorage.getItem(LAST_TAB);
  const tab = TABS.find(({ id }) => id === tabId) ?? TABS[0];
  useEffect(() => localStorage.setItem(LAST_TAB, tab.id), [tab]);
  return (
    <>
      <PageHeader title="Webhooks" sub={tab.about} />
      <div className="mt-3 mb-6">
        <LinkTabs
          label="Direction"
          active={routeOf(tab.id)}
          tabs={TABS.map(({ id, label }) => ({ to: routeOf(id), label }))}
        />
      </div>
      <tab.Panel />
    </>
  );
}
