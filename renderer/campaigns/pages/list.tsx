/** Lists all campaigns except newsletters. */
import { Megaphone, Plus } from "lucide-react";
import { useNavigate } from "react-router";
import type {
  CampaignChannel,
  CampaignRow,
  CampaignStatus,
  CampaignsReply,
} from "../../../domain/api/campaigns/campaigns.ts";
import { SetupBar } from "../../dashboard/index.ts";
import { ListPrimaryAction } from "../../records/list/buttons.tsx";
import { TextCell } from "../../records/list/cells.tsx";
import { useKeptState } from "../../records/list/kept-state.ts";
import { ListBody } from "../../records/list/list-body.tsx";
import { ChipDivider, ListPage } from "../../records/list/page-frame.tsx";
import { RecordTable, tableColumns } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { SearchInput } from "../../ui/input.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import { CampaignsHeader, SETUP } from "../header.tsx";
import { CHANNELS, channelOf } from "../status.tsx";
import { CAMPAIGN_COLUMNS, campaignName } from "./columns.tsx";
import { CampaignsFooter } from "./footer.tsx";
import { useCampaigns } from "./use-campaigns.ts";
import { audienceSummary } from "./words.ts";

const CHANNEL_CHIPS: [CampaignChannel | undefined, string][] = [
  [undefined, "All channels"],
  ["email", "Email"],
  ["sms", "SMS"],
];

const STATUS_CHIPS: [CampaignStatus | undefined, string][] = [
  [undefined, "All status"],
  ["draft", "Drafts"],
  ["scheduled", "Scheduled"],
  ["sending", "Sending"],
  ["sent", "Sent"],
];

const COLUMNS = tableColumns<CampaignRow>({
  audience: {
    label: "Audience",
    width: 176,
    grows: true,
    render: ({ audience_filter }) => <TextCell muted>{audienceSummary(audience_filter)}</TextCell>,
  },
  channel: {
    label: "Channel",
    width: 104,
    render(campaign) {
      const { icon: Icon, label } = CHANNELS[channelOf(campaign)];
      return (
        <span className="text-second">
          <Icon size={14} className="mr-2 inline align-[-2px]" />
          {label}
        </span>
      );
    },
  },
  ...CAMPAIGN_COLUMNS,
});

const countIn = (counts: CampaignsReply["status_counts"], status?: CampaignStatus): number =>
  status ? (counts[status] ?? 0) : Object.values(counts).reduce((sum, count) => sum + count, 0);

interface CampaignFilter {
  channel?: CampaignChannel;
  status?: CampaignStatus;
}

export function CampaignsPage() {
  const navigate = useNavigate();
  const [chosen, choose] = useKeptState<CampaignFilter>("chosen", () => ({}));
  const [text, find] = useKeptState("text", () => "");
  const q = useDebounced(text.trim());
  const list = useCampaigns({ ...chosen, kind: "campaign", ...(q && { q }) });
  const isNarrowed = Boolean(chosen.channel || chosen.status || q);
  const begin = () => navigate("/campaigns/new");
  const clear = () => {
    choose({});
    find("");
  };
  return (
    <ListPage>
      <CampaignsHeader
        active="/campaigns"
        about="Email and SMS blasts and drips. Marketing-grade sending through your connected Resend and Twilio."
        actions={
          <ListPrimaryAction data-new-action icon={Plus} onClick={begin}>
            New campaign
          </ListPrimaryAction>
        }
      />
      <div className="flex shrink-0 items-center gap-3 px-(--content-inset) py-3 max-md:flex-col max-md:items-stretch">
        <div className="flex flex-1 flex-wrap items-center gap-1.5">
          {CHANNEL_CHIPS.map(([channel, label]) => (
            <FilterChip
              key={label}
              label={label}
              active={chosen.channel === channel}
              onClick={() => choose({ ...chosen, channel })}
            />
          ))}
          <ChipDivider />
          {STATUS_CHIPS.map(([status, label]) => (
            <FilterChip
              key={label}
              label={label}
              count={list.counts && countIn(list.counts, status)}
              active={chosen.status === status}
              onClick={() => choose({ ...chosen, status })}
            />
          ))}
        </div>
        <SearchInput
          data-search-input
          aria-label="Search campaigns"
          placeholder="Search campaigns…"
          value={text}
          onChange={({ target }) => find(target.value)}
          className="w-66 min-w-40 shrink max-md:w-full"
        />
      </div>
      <SetupBar needs={["email", "sms"]} copy={SETUP} />
      <ListBody
        noun="campaigns"
        list={list}
        shown={list.rows.length}
        onClearFilters={clear}
        empty={
          isNarrowed ? (
            <EmptyState
              variant="plain"
              className="flex-1"
              title="No matches."
              hint="No campaigns match these filters."
              secondaryLabel="Clear filters"
              onSecondary={clear}
            />
          ) : (
            <EmptyState
              variant="plain"
              className="flex-1"
              icon={Megaphone}
              title="No campaigns yet"
              hint="Send marketing-grade email or SMS to a filtered audience. Email goes through your connected Resend account (set up at Settings → Email); SMS uses your connected Twilio."
              actionLabel="New campaign"
              onAction={begin}
            />
          )
        }
      >
        <RecordTable
          label="Campaigns"
          rows={list.rows}
          filter={JSON.stringify([chosen, q])}
          columns={COLUMNS}
          nameLabel="Campaign"
          nameWidth={280}
          renderName={campaignName}
          nameOf={({ name }) => name}
          onRowClick={({ id }) => navigate(`/campaigns/${id}`, FROM_LIST)}
        />
      </ListBody>
      <CampaignsFooter noun="campaign" list={list} />
    </ListPage>
  );
}
