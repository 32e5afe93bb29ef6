/** Lists the issues of newsletters. Users start the next issue from a copy of an earlier one. */
import { Newspaper, Plus } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type { CampaignRow } from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { SetupBar } from "../../dashboard/index.ts";
import { ListPrimaryAction } from "../../records/list/buttons.tsx";
import { ListBody } from "../../records/list/list-body.tsx";
import { ListPage } from "../../records/list/page-frame.tsx";
import { type ColumnOf, RecordTable, tableColumns } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { buttonClass } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { CampaignsHeader, SETUP } from "../header.tsx";
import { CAMPAIGN_COLUMNS, campaignName } from "./columns.tsx";
import { CampaignsFooter } from "./footer.tsx";
import { useCampaigns } from "./use-campaigns.ts";
import { nextIssueName } from "./words.ts";

export function NewslettersPage() {
  const navigate = useNavigate();
  const list = useCampaigns({ kind: "newsletter" });
  const [copied, setCopied] = useState<string | null>(null);

  async function startNext({ id, name }: CampaignRow) {
    setCopied(id);
    try {
      const { campaign } = await apiClient.campaigns.duplicate(id, nextIssueName(name));
      navigate(`/campaigns/${campaign.id}`, FROM_LIST);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not start the next issue."));
      setCopied(null);
    }
  }

  const begin = () => navigate("/campaigns/new?kind=newsletter");
  const { updated, ...figures } = CAMPAIGN_COLUMNS;
  const next: ColumnOf<CampaignRow> = {
    label: "",
    width: 148,
    align: "right",
    render: (issue) => (
      <button
        type="button"
        title="Copy this issue into a new draft for this month"
        disabled={copied !== null}
        onClick={(event) => {
          // Otherwise the click would open the row, too.
          event.preventDefault();
          startNext(issue);
        }}
        className={classes(
          buttonClass("default", "sm"),
          "not-focus-visible:not-in-[tr:hover]:border-transparent bg-transparent text-second",
        )}
      >
        {copied === issue.id ? "Starting…" : "Start next issue"}
      </button>
    ),
  };
  return (
    <ListPage>
      <CampaignsHeader
        active="/campaigns/newsletters"
        about={
          <>
            <p>
              A regular update to your past clients and contacts: your local market, a few listings,
              a personal note. Start from a template, then reuse last issue each month.
            </p>
            <p className="mt-1 text-muted text-small">
              Newsletters send within your daily limit (Settings → Email), so a large list goes out
              over several days. Resend Pro is $20 USD a month for 50,000 emails, with no daily
              limit.
            </p>
          </>
        }
        actions={
          <ListPrimaryAction data-new-action icon={Plus} onClick={begin}>
            New newsletter
          </ListPrimaryAction>
        }
      />
      <div className="h-4 shrink-0" />
      <SetupBar needs={["email"]} copy={SETUP} />
      <ListBody
        noun="newsletters"
        list={list}
        shown={list.rows.length}
        onClearFilters={() => {}}
        empty={
          <EmptyState
            variant="plain"
            className="flex-1"
            icon={Newspaper}
            title="No newsletters yet"
            hint="Pick a ready-made layout (monthly market update, new listings, just sold, seasonal tips or a personal letter), add your numbers and listings, and send it through your connected Resend account."
            actionLabel="New newsletter"
            onAction={begin}
          />
        }
      >
        <RecordTable
          label="Newsletters"
          rows={list.rows}
          columns={tableColumns({ ...figures, updated: { ...updated, grows: true }, next })}
          nameLabel="Issue"
          nameWidth={280}
          renderName={campaignName}
          nameOf={({ name }) => name}
          onRowClick={({ id }) => navigate(`/campaigns/${id}`, FROM_LIST)}
        />
      </ListBody>
      <CampaignsFooter noun="newsletter" list={list} />
    </ListPage>
  );
}
