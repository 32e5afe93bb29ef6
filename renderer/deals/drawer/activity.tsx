/** The activity log of a deal. */
import { useState } from "react";
import { apiClient } from "../../api/client.ts";
import { describeActivity } from "../../records/activity.ts";
import { activityIcon } from "../../records/activity-icon.ts";
import { SectionLabel } from "../../records/page/panel.tsx";
import { formatRelativeTime } from "../../ui/dates.ts";
import { useLoad } from "../../ui/use-load.ts";

const FIRST_ENTRIES = 20;
/** `activity.list` returns at most 200 entries, and one of them only tells whether there are more. */
const MAX_ENTRIES = 199;

interface DealActivityProps {
  id: string;
  /** The log is loaded again when this value changes. */
  version: string;
}

export function DealActivity({ id, version }: DealActivityProps) {
  const [limit, setLimit] = useState(FIRST_ENTRIES);
  // The additional entry tells whether there are older ones.
  const read = () => apiClient.activity.list({ deal_id: id, limit: limit + 1 });
  const load = useLoad(read, [id, version, limit], { keep: true });
  return (
    <section>
      <SectionLabel>Activity</SectionLabel>
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && <p className="text-danger">{load.error}</p>}
      {load.state === "loaded" && load.value.length === 0 && (
        <p className="text-muted">No activity recorded.</p>
      )}
      {load.state === "loaded" && (
        <ol className="relative before:absolute before:inset-y-3 before:left-3 before:border-line before:border-l">
          {load.value.slice(0, limit).map((entry) => {
            const { icon: Icon, color } = activityIcon(entry);
            return (
              <li key={entry.id} className="relative flex gap-3 py-1.5">
                <span className="flex size-6 shrink-0 items-center justify-center rounded-md bg-fill">
                  <Icon size={13} style={{ color }} />
                </span>
                <span className="min-w-0">
                  <span className="block">{describeActivity(entry)}</span>
                  <span className="block text-muted text-small">
                    {formatRelativeTime(entry.occurred_at || entry.created_at)}
                  </span>
                </span>
              </li>
            );
          })}
        </ol>
      )}
      {load.state === "loaded" && load.value.length > limit && limit < MAX_ENTRIES && (
        <button
          type="button"
          onClick={() => setLimit(MAX_ENTRIES)}
          className="mt-1 ml-9 font-medium text-second hover:text-ink"
        >
          Show earlier
        </button>
      )}
    </section>
  );
}
