import { RefreshCw } from "lucide-react";
import { memo, useState } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import type { CampaignRecipient } from "../../../domain/api/campaigns/recipients.ts";
import { apiClient } from "../../api/client.ts";
import { RecordTable, tableColumns } from "../../records/list/record-table.tsx";
import { CardAction } from "../../ui/card.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useNow } from "../../ui/use-now.ts";
import { RECIPIENT_FILTERS, type RecipientKey } from "./filters.ts";
import { nameOf, RecipientName, recipientColumns } from "./recipient-columns.tsx";
import { useRecipients } from "./use-recipients.ts";

interface RecipientsProps {
  campaign: Campaign;
  polls: number;
  filter: RecipientKey;
  onFilter: (key: RecipientKey) => void;
  /** Called after a message was sent again. */
  onChanged: () => void;
}

const HEADER_PX = 33;
const ROW_PX = 40;
/** The half row shows that the table scrolls. */
const MAX_VISIBLE_ROWS = 10.5;

export const Recipients = memo(function Recipients(props: RecipientsProps) {
  const { campaign, polls, filter, onFilter, onChanged } = props;
  const navigate = useNavigate();
  // Keeps the times in the table up to date, also after the campaign has ended.
  useNow();
  const list = useRecipients(campaign.id, filter, polls);
  const { rows, total, error } = list;
  const [resendingId, setResendingId] = useState<string | null>(null);

  async function resend(recipient: CampaignRecipient) {
    if (!(await confirm(questionFor(recipient, campaign)))) return;
    setResendingId(recipient.id);
    try {
      const reply = await apiClient.campaigns.retryRecipient(campaign.id, recipient.id);
      toast(
        reply.waits_for_resume
          ? "Queued. It goes when you resume the campaign."
          : "Queued. It usually goes out within a minute or two.",
      );
      list.reload();
      onChanged();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not send it again."));
    }
    setResendingId(null);
  }

  return (
    <section aria-label="Recipients" data-recipients className="scroll-mt-20">
      <header className="flex h-8 items-center gap-2">
        <h2 className="text-lead">Recipients</h2>
        <span className="flex-1 pt-0.5 text-muted">
          {rows ? `${total.toLocaleString()} ${filter === "all" ? "in all" : "match"}` : "Loading…"}
        </span>
        <CardAction icon={RefreshCw} onClick={list.reload}>
          Refresh
        </CardAction>
      </header>
      <div className="mt-2 mb-3 flex flex-wrap gap-1.5">
        {RECIPIENT_FILTERS.map(({ key, label }) => (
          <FilterChip
            key={key}
            label={key === "all" ? "All" : label}
            active={key === filter}
            onClick={() => onFilter(key)}
          />
        ))}
      </div>
      {error && (
        <FailureLine onRetry={list.reload}>Could not load recipients ({error}).</FailureLine>
      )}
      {!rows && !error && <p className="py-3 text-muted">Loading recipients…</p>}
      {rows?.length === 0 && <p className="py-3 text-muted">No recipients match this filter.</p>}
      {rows && rows.length > 0 && (
        <div
          style={{ height: HEADER_PX + Math.min(rows.length, MAX_VISIBLE_ROWS) * ROW_PX }}
          className="flex flex-col overflow-hidden rounded-lg border border-line border-t-0 [--content-inset:16px]"
        >
          <RecordTable
            label="Recipients"
            rows={rows}
            filter={filter}
            columns={tableColumns(recipientColumns({ campaign, rows, resendingId, resend }))}
            nameLabel="Contact"
            nameWidth={272}
            renderName={(recipient) => (
              <RecipientName recipient={recipient} channel={campaign.channel} />
            )}
            nameOf={nameOf}
            onNearEnd={list.loadMore}
            onRowClick={({ contact_id }) => contact_id && navigate(`/contacts/${contact_id}`)}
          />
        </div>
      )}
    </section>
  );
});

function questionFor(recipient: CampaignRecipient, { channel, status }: Campaign) {
  const isEmail = channel === "email";
  const mayHaveArrived = recipient.problem_code === "MAYBE_SENT";
  const place = isEmail ? "address" : "number";
  return {
    title: `Send this ${isEmail ? "email" : "text"} to ${nameOf(recipient) || "this contact"} again?`,
    body: [
      mayHaveArrived
        ? "The first try was cut off before we heard back, so it may already have arrived. Sending again could reach them twice."
        : `It goes to the ${place} on their contact now, so fix that first if it was wrong.`,
      status === "paused"
        ? "This campaign is paused, so it will go when you resume it."
        : "It usually goes out within a minute or two.",
    ].join(" "),
    confirmLabel: "Send again",
    danger: false,
  };
}
