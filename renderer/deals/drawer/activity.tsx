/** What happened to a deal, one line each. */
import { useState } from "react";
import { apiClient } from "../../api/client.ts";
import { describeActivity } from "../../records/activity.ts";
import { activityIcon } from "../../records/activity-icon.ts";
import { SectionLabel } from "../../records/page/panel.tsx";
import { formatRelativeTime } from "../../ui/dates.ts";
import { useLoad } from "../../ui/use-load.ts";

const AT_ONCE = 20;
/** The log tells no more at once. */
const MOST = 199;

interface DealActivityProps {
  id: string;
  /** Another one whenever something may have happened. */
  state: string;
}

export function DealActivity({ id, state }: DealActivityProps) {
  const [most, setMost] = useState(AT_ONCE);
  // One more tells whether there are any before them.
  const read = () => apiClient.activity.list({ deal_id: id, limit: most + 1 });
  const load = useLoad(read, [id, state, most], { keep: true });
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
          {load.value.slice(0, most).map((entry) => {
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
      {load.state === "loaded" && load.value.length > most && most < MOST && (
        <button
          type="button"
          onClick={() => setMost(MOST)}
          className="mt-1 ml-9 font-medium text-second hover:text-ink"
        >
          Show earlier
        </button>
      )}
    </section>
  );
}
