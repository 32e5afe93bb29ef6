/** A click on a number shows its recipients. */
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import type { VariantStats } from "../../../domain/api/campaigns/recipients.ts";
import { apiClient } from "../../api/client.ts";
import { SideCard } from "../../ui/card.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { RECIPIENT_FILTERS, type RecipientKey } from "./filters.ts";
import { variantName } from "./variant-name.ts";

interface StatsPartProps {
  campaign: Campaign;
  /** Counts up whenever the numbers were loaded again. */
  polls: number;
  onChoose: (key: RecipientKey) => void;
}

export function StatsPart({ campaign, polls, onChoose }: StatsPartProps) {
  const load = useLoad(
    () => apiClient.campaigns.analytics(campaign.id),
    [campaign.id, polls, campaign.status],
    { keep: true },
  );
  const counts = load.state === "loaded" ? load.value.analytics : null;
  const variants = load.state === "loaded" ? load.value.variants : [];
  return (
    <SideCard title="Stats" rows>
      {!counts && <p className="pb-3 text-muted">Loading…</p>}
      {counts &&
        RECIPIENT_FILTERS.map(({ key, label, count, isShare }) => {
          const value = count(counts);
          const share = isShare && value > 0 && counts.recipients > 0;
          return (
            <button
              key={key}
              type="button"
              disabled={value === 0}
              onClick={() => onChoose(key)}
              className="-mx-2 flex h-7 w-[calc(100%+16px)] items-center rounded-md px-2 not-disabled:hover:bg-quiet"
            >
              <span className="flex-1 text-left text-second">{label}</span>
              <span className={value === 0 ? "text-muted" : "font-semibold"}>
                {value.toLocaleString()}
              </span>
              {share && (
                <span className="ml-1 text-muted">
                  ({Math.round((value / counts.recipients) * 100)}%)
                </span>
              )}
            </button>
          );
        })}
      {variants.length > 1 && <ByVersion rows={variants} campaign={campaign} />}
    </SideCard>
  );
}

interface ByVersionProps {
  rows: readonly VariantStats[];
  campaign: Campaign;
}

const ByVersion = ({ rows, campaign }: ByVersionProps) => (
  <div className="mt-2 border-line border-t py-3">
    <h3 className="mb-1 font-semibold">By version</h3>
    <table className="w-full text-small">
      <thead>
        <tr className="text-muted">
          <th className="text-left font-medium">Version</th>
          {["Sent", "Opened", "Clicked", "Replied"].map((head) => (
            <th key={head} className="h-6 text-right font-medium">
              {head}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map(({ variant_id, sent, opened, clicked, replied }) => (
          <tr key={variant_id}>
            <td className="max-w-18 truncate">{variantName(campaign, variant_id)}</td>
            <td className="h-6 text-right">{sent.toLocaleString()}</td>
            {[opened, clicked, replied].map((count, column) => (
              <td key={column} className="text-right">
                {count.toLocaleString()}{" "}
                <span className="text-muted">
                  {sent > 0 ? `${Math.round((count / sent) * 100)}%` : "—"}
                </span>
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
    <p className="mt-2 text-muted text-small">
      Halvery doesn't pick a winner — these are the numbers, the call is yours.
    </p>
  </div>
);
