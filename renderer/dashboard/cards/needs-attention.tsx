/** What would otherwise slip: a line for each kind of thing that waits, or the word that nothing does. */
import { CircleAlert, CircleCheck } from "lucide-react";
import { joinLabels } from "../../records/partial-load.ts";
import { countOf } from "../../ui/counts.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { ColourDot } from "../../ui/pill.tsx";
import type { DashboardPart } from "../data.ts";
import { STALE_DEAL_DAYS } from "../pipeline.ts";
import { WidgetCard, WidgetMessage, WidgetRow } from "../widget-card.tsx";
import type { CardProps, Home } from "./home.ts";

interface Waiting {
  title: string;
  value: string;
  tone: "danger" | "warning";
  to: string;
}

export function NeedsAttentionCard({ home }: CardProps) {
  const waiting = whatWaits(home);
  const parts: DashboardPart[] = ["tasks", "deals"];
  const failed = parts.filter(home.hasFailed);
  return (
    <WidgetCard title="Needs attention" icon={CircleAlert} tile="brick" loading={home.loading}>
      <ul>
        {waiting.map(({ title, value, tone, to }) => (
          <WidgetRow key={to} to={to}>
            <ColourDot color={`var(--${tone})`} />
            <span className="min-w-0 flex-1 truncate font-medium">{title}</span>
            <span className="shrink-0 text-second">{value}</span>
          </WidgetRow>
        ))}
      </ul>
      {failed.length > 0 && <WidgetMessage>Couldn't load {joinLabels(failed)}.</WidgetMessage>}
      {waiting.length + failed.length === 0 && (
        <p className="m-auto flex items-center gap-2 text-second">
          <CircleCheck size={16} className="text-success" />
          Nothing needs chasing.
        </p>
      )}
    </WidgetCard>
  );
}

function whatWaits({ open, pipeline }: Home): Waiting[] {
  const waiting: Waiting[] = [];
  const [longest] = open.overdue;
  if (longest) {
    waiting.push({
      title: countOf(open.overdue.length, "overdue task"),
      value: formatRelativeTime(longest.due_at),
      tone: "danger",
      to: "/tasks",
    });
  }
  if (pipeline.quietCount > 0) {
    const gone = pipeline.quietCount === 1 ? "has" : "have";
    waiting.push({
      title: `${countOf(pipeline.quietCount, "deal")} ${gone} gone quiet`,
      value: `${STALE_DEAL_DAYS}d+`,
      tone: "warning",
      to: "/deals",
    });
  }
  return waiting;
}
