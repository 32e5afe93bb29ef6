/** What happened to a deal, one line each. */
import { apiClient } from "../../api/client.ts";
import { describeActivity } from "../../records/activity.ts";
import { activityIcon } from "../../records/activity-icon.ts";
import { SectionLabel } from "../../records/page/panel.tsx";
import { formatRelativeTime } from "../../ui/dates.ts";
import { useLoad } from "../../ui/use-load.ts";

interface DealActivityProps {
  id: string;
  /** Another one whenever something may have happened. */
  state: string;
}

export function DealActivity({ id, state }: DealActivityProps) {
  const read = () => apiClient.activity.list({ deal_id: id, limit: 20 });
  const load = useLoad(read, [id, state], { keep: true });
  return (
    <section>
      <SectionLabel>Activity</SectionLabel>
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && <p className="text-danger">{load.error}</p>}
      {load.state === "there" && load.value.length === 0 && (
        <p className="text-muted">No activity recorded.</p>
      )}
      {load.state === "there" && (
        <ol className="relative before:absolute before:inset-y-3 before:left-3 before:border-line before:border-l">
          {load.value.map((entry) => {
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
    </section>
  );
}
