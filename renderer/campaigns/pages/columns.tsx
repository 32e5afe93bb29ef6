/** The columns that the lists of campaigns and newsletters share. */
import { Link } from "react-router";
import type { CampaignRow, CampaignTotals } from "../../../domain/api/campaigns/campaigns.ts";
import { EmptyCell } from "../../records/list/cells.tsx";
import type { ColumnOf } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { CampaignStatusPill } from "../status.tsx";
import { scheduledTimeText } from "./words.ts";

/** The service counts each recipient as either sent or delivered. */
const sentCount = ({ totals }: CampaignRow): number => totals.sent + totals.delivered;

const shareColumn = (label: string, count: keyof CampaignTotals): ColumnOf<CampaignRow> => ({
  label,
  width: 104,
  align: "right",
  render(row) {
    if (sentCount(row) === 0) return <EmptyCell />;
    const { [count]: done, recipients } = row.totals;
    return (
      <>
        {done.toLocaleString()}
        <span className="inline-block w-10 text-muted">
          {recipients > 0 && `${Math.round((done / recipients) * 100)}%`}
        </span>
      </>
    );
  },
});

export const campaignName = ({ id, name }: CampaignRow) => (
  <Link to={`/campaigns/${id}`} {...FROM_LIST}>
    {name}
  </Link>
);

export const UPDATED_COLUMN: ColumnOf<{ updated_at: string }> = {
  label: "Updated",
  width: 136,
  align: "right",
  render: ({ updated_at }) => <span className="text-second">{formatRelativeTime(updated_at)}</span>,
};

export const CAMPAIGN_COLUMNS = {
  status: {
    label: "Status",
    width: 208,
    render: (campaign) => (
      <>
        <CampaignStatusPill of={campaign} />
        {campaign.problem && (
          <span title={campaign.problem} className="ml-2 text-danger text-small">
            {campaign.problem}
          </span>
        )}
        {campaign.status === "scheduled" && campaign.scheduled_at && (
          <span className="ml-2 text-second text-small">
            {scheduledTimeText(campaign.scheduled_at)}
          </span>
        )}
      </>
    ),
  },
  sent: {
    label: "Sent",
    width: 88,
    align: "right",
    render: (row) => (sentCount(row) > 0 ? sentCount(row).toLocaleString() : <EmptyCell />),
  },
  opened: shareColumn("Opened", "opened_unique"),
  clicked: shareColumn("Clicked", "clicked_unique"),
  updated: UPDATED_COLUMN,
} satisfies Record<string, ColumnOf<CampaignRow>>;
