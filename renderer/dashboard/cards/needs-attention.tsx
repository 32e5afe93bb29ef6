/** What would otherwise slip: a line for each kind of thing that waits, or the word that nothing does. */
import { CircleAlert, CircleCheck } from "lucide-react";
import { STALE_DEAL_DAYS } from "../../../domain/api/dashboard.ts";
import { formatMoneyMinor } from "../../../domain/money.ts";
import { joinLabels } from "../../records/partial-load.ts";
import { countOf } from "../../ui/counts.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { currencyTotals } from "../../ui/money.ts";
import { ColourDot } from "../../ui/pill.tsx";
import { type DashboardPart, lateInvoices } from "../data.ts";
import { WidgetCard, WidgetEmpty, WidgetMessage, WidgetRow } from "../widget-card.tsx";
import type { CardProps, Home } from "./home.ts";

interface Waiting {
  title: string;
  value?: string;
  tone: "danger" | "warning" | "info";
  to: string;
}

export function NeedsAttentionCard({ home }: CardProps) {
  const waiting = whatWaits(home);
  const parts: DashboardPart[] = ["tasks", "unpaid invoices", "deals", "texts"];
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
        <WidgetEmpty
          icon={CircleCheck}
          title="Nothing needs chasing."
          hint="No task or invoice is overdue, no deal has gone quiet, and every text was read."
        />
      )}
    </WidgetCard>
  );
}

function whatWaits({ open, data }: Home): Waiting[] {
  const { quiet_count: quiet, unread_texts: unread } = data.figures;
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
  const late = lateInvoices(data.unpaid);
  if (late > 0) {
    const [owed] = currencyTotals(data.unpaid.outstanding);
    waiting.push({
      title: `${countOf(late, "invoice")} past due`,
      value: owed && `${formatMoneyMinor(owed[1], owed[0])} owed`,
      tone: "warning",
      to: "/invoices",
    });
  }
  if (quiet > 0) {
    const gone = quiet === 1 ? "has" : "have";
    waiting.push({
      title: `${countOf(quiet, "deal")} ${gone} gone quiet`,
      value: `${STALE_DEAL_DAYS}d+`,
      tone: "warning",
      to: "/deals",
    });
  }
  if (unread > 0) {
    waiting.push({ title: countOf(unread, "unread message"), tone: "info", to: "/sms" });
  }
  return waiting;
}
