import { Megaphone } from "lucide-react";
import type { CampaignRow } from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { WidgetCard, WidgetEmpty, WidgetRow } from "../widget-card.tsx";
import type { CardProps } from "./home.ts";

const MAX_ROWS = 5;

export function CampaignsCard({ home }: CardProps) {
  const load = useLoad(() => apiClient.campaigns.list({ limit: MAX_ROWS }), [home.reloadCount], {
    keep: true,
  });
  const rows = load.state === "loaded" ? load.value.campaigns : null;
  return (
    <WidgetCard
      title="Campaigns"
      icon={Megaphone}
      tile="purple"
      seeAll={{ to: "/campaigns", label: "See all" }}
      loading={load.state === "loading"}
    >
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload}>Couldn’t load campaigns.</FailureLine>
      )}
      <ul>
        {rows?.map((campaign) => (
          <WidgetRow key={campaign.id} to={`/campaigns/${campaign.id}`}>
            <span className="min-w-0 flex-1 truncate font-medium">{campaign.name}</span>
            <span className="shrink-0 text-second">{resultText(campaign)}</span>
          </WidgetRow>
        ))}
      </ul>
      {rows?.length === 0 && (
        <WidgetEmpty
          icon={Megaphone}
          title="No campaigns yet."
          hint="What you send to many at once shows here."
        />
      )}
    </WidgetCard>
  );
}

function resultText({ status, totals }: CampaignRow): string {
  const sent = totals.sent + totals.delivered;
  if (sent === 0) return status.charAt(0).toUpperCase() + status.slice(1);
  const opened = totals.opened_unique;
  const share = opened > 0 ? ` · ${Math.round((opened / sent) * 100)}% open` : "";
  return `${sent.toLocaleString()} sent${share}`;
}
