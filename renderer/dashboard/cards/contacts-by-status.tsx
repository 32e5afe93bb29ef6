import { UsersRound } from "lucide-react";
import type { ContactStatusesReply } from "../../../domain/api/deals.ts";
import { apiClient } from "../../api/client.ts";
import { Button } from "../../ui/button.tsx";
import { ColourDot } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { WidgetCard, WidgetEmpty, WidgetMessage, WidgetRow } from "../widget-card.tsx";
import type { CardProps } from "./home.ts";

export function ContactsByStatusWidget({ home }: CardProps) {
  const statuses = useLoad(apiClient.contactStatuses.list, [home.reloadCount], { keep: true });
  const groups = statuses.state === "loaded" ? groupsOf(statuses.value) : [];
  const total = groups.reduce((sum, { count }) => sum + count, 0);
  return (
    <WidgetCard
      title="Contacts by status"
      note={statuses.state === "loaded" ? total.toLocaleString() : undefined}
      icon={UsersRound}
      tile="blue"
      seeAll={{ to: "/settings/contactStatuses", label: "Edit statuses" }}
      loading={statuses.state === "loading"}
    >
      {statuses.state === "failed" && (
        <div className="flex items-center justify-between">
          <WidgetMessage>Couldn’t load statuses.</WidgetMessage>
          <Button size="sm" onClick={statuses.reload}>
            Try again
          </Button>
        </div>
      )}
      {statuses.state === "loaded" && total === 0 && (
        <WidgetEmpty
          icon={UsersRound}
          title="No contacts yet."
          hint="Where you stand with your people is counted here."
        />
      )}
      {total > 0 && (
        <>
          <div
            aria-hidden="true"
            className="my-3 flex h-2 shrink-0 gap-px overflow-hidden rounded-sm"
          >
            {groups
              .filter(({ count }) => count > 0)
              .map(({ to, color, count }) => (
                <span key={to} style={{ flex: count, background: color }} />
              ))}
          </div>
          <ul>
            {groups.map(({ to, name, color, count }) => (
              <WidgetRow key={to} to={to}>
                <ColourDot color={color} />
                <span className="min-w-0 flex-1 truncate">{name}</span>
                <span className="shrink-0 text-second">{count.toLocaleString()}</span>
              </WidgetRow>
            ))}
          </ul>
        </>
      )}
    </WidgetCard>
  );
}

/** Returns one group for each status, and one for the contacts without a status. */
function groupsOf({ statuses, none_count }: ContactStatusesReply) {
  const groups = statuses.map(({ name, color, contact_count }) => ({
    to: `/contacts?status=${encodeURIComponent(name)}`,
    name,
    color,
    count: contact_count,
  }));
  if (none_count > 0) {
    groups.push({
      to: "/contacts?status=none",
      name: "No status",
      color: "var(--edge)",
      count: none_count,
    });
  }
  return groups;
}
