import { Link } from "react-router";
import type { Campaign, CampaignChannel } from "../../../domain/api/campaigns/campaigns.ts";
import type { CampaignRecipient } from "../../../domain/api/campaigns/recipients.ts";
import { EmptyCell, TextCell } from "../../records/list/cells.tsx";
import type { ColumnOf } from "../../records/list/record-table.tsx";
import { buttonClass } from "../../ui/button.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { outcomeOf, shortTimeAgo } from "./filters.ts";
import { variantName } from "./variant-name.ts";

export const nameOf = ({ first_name, last_name, email, phone }: CampaignRecipient): string =>
  [first_name, last_name].filter(Boolean).join(" ") || email || phone || "";

interface RecipientNameProps {
  recipient: CampaignRecipient;
  channel: CampaignChannel;
}

export function RecipientName({ recipient, channel }: RecipientNameProps) {
  const name = nameOf(recipient) || "Unnamed contact";
  const address = channel === "email" ? recipient.email : recipient.phone;
  const { contact_id } = recipient;
  return (
    <>
      {contact_id ? <Link to={`/contacts/${contact_id}`}>{name}</Link> : name}
      {address && address !== name && (
        <span className="ml-2 font-normal text-muted text-small">{address}</span>
      )}
    </>
  );
}

type Column = ColumnOf<CampaignRecipient>;

const timeColumn = (
  label: string,
  time: "sent_at" | "opened_at" | "clicked_at",
  count?: "open_count" | "click_count",
): Column => ({
  label,
  width: 96,
  render(recipient) {
    const ago = shortTimeAgo(recipient[time]);
    if (!ago) return <EmptyCell />;
    const times = count ? recipient[count] : 1;
    return (
      <span className="text-second">
        {ago}
        {times > 1 && <span className="ml-1 text-muted">×{times}</span>}
      </span>
    );
  },
});

interface RecipientColumns {
  campaign: Campaign;
  rows: readonly CampaignRecipient[];
  /** The id of the recipient to whom the message is being sent again. */
  resendingId: string | null;
  resend: (recipient: CampaignRecipient) => void;
}

export function recipientColumns(props: RecipientColumns): Record<string, Column | null> {
  const { campaign, rows, resendingId, resend } = props;
  const columnIf = (test: (recipient: CampaignRecipient) => boolean, column: Column) =>
    rows.some(test) ? column : null;
  return {
    version: columnIf(({ variant_id }) => variant_id !== null, {
      label: "Version",
      width: 104,
      render: ({ variant_id }) =>
        variant_id ? (
          <TextCell>{variantName(campaign, variant_id)}</TextCell>
        ) : (
          <span title="Later steps are the same for everyone">
            <EmptyCell />
          </span>
        ),
    }),
    step: columnIf(({ step_index }) => step_index > 0, {
      label: "Step",
      width: 56,
      render: ({ step_index }) => step_index + 1,
    }),
    status: {
      label: "Status",
      width: 112,
      render(recipient) {
        const [word, tone] = outcomeOf(recipient);
        return <StatusPill tone={tone}>{word}</StatusPill>;
      },
    },
    again: columnIf(({ status }) => status === "failed", {
      label: "",
      width: 112,
      render: (recipient) =>
        recipient.status === "failed" && (
          <button
            type="button"
            disabled={resendingId !== null}
            onClick={(event) => {
              // The row would open the contact.
              event.preventDefault();
              resend(recipient);
            }}
            className={buttonClass("default", "sm")}
          >
            {resendingId === recipient.id ? "Queuing…" : "Send again"}
          </button>
        ),
    }),
    sent: timeColumn("Sent", "sent_at"),
    opened: timeColumn("Opened", "opened_at", "open_count"),
    clicked: timeColumn("Clicked", "clicked_at", "click_count"),
    notes: {
      label: "Notes",
      width: 144,
      grows: true,
      render: ({ failure_reason }) => (
        <span title={failure_reason ?? undefined} className="text-second">
          {failure_reason}
        </span>
      ),
    },
  };
}
