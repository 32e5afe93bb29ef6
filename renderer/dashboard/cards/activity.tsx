import { Activity } from "lucide-react";
import { Link } from "react-router";
import type { ActivityEntry } from "../../../bridge/contract/tags.ts";
import { activityPage, describeActivity } from "../../records/activity.ts";
import { activityIcon } from "../../records/activity-icon.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { WidgetCard, WidgetEmpty } from "../widget-card.tsx";
import type { CardProps } from "./home.ts";

export function ActivityCard({ home }: CardProps) {
  const entries = home.data.activity;
  return (
    <WidgetCard
      title="Recent activity"
      icon={Activity}
      seeAll={{ to: "/inbox", label: "Open Inbox" }}
      loading={home.loading}
    >
      {entries.length === 0 && (
        <WidgetEmpty
          icon={Activity}
          title="No recent activity."
          hint="What happens with your records is told here."
          failure={home.hasFailed("recent activity") && "Couldn't load recent activity."}
        />
      )}
      <ol className="py-1">
        {entries.map((entry) => (
          <Entry key={entry.id} entry={entry} />
        ))}
      </ol>
    </WidgetCard>
  );
}

function Entry({ entry }: { entry: ActivityEntry }) {
  const { icon: Icon, color } = activityIcon(entry);
  const page = activityPage(entry);
  const sentence = describeActivity(entry);
  return (
    <li className="group flex gap-3">
      <span className="flex shrink-0 flex-col items-center">
        <span
          style={{ color }}
          className="flex size-7 items-center justify-center rounded-full border border-line"
        >
          <Icon size={13} />
        </span>
        <span className="w-px flex-1 bg-line group-last:hidden" />
      </span>
      <span className="flex min-w-0 flex-1 items-baseline gap-3 pt-1 pb-3">
        <span className="min-w-0 flex-1 wrap-anywhere">
          {page ? (
            <Link to={page} className="hover:underline">
              {sentence}
            </Link>
          ) : (
            sentence
          )}
        </span>
        <time
          dateTime={entry.occurred_at}
          className="shrink-0 narrow-cell:hidden text-muted text-small"
        >
          {formatRelativeTime(entry.occurred_at || entry.created_at)}
        </time>
      </span>
    </li>
  );
}
