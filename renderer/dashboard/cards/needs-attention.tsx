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

interface AttentionItem {
  title: string;
  value?: string;
  tone: "danger" | "warning" | "info";
  to: string;
}

export function NeedsAttentionCard({ home }: CardProps) {
  const items = attentionItems(home);
  const parts: DashboardPart[] = ["tasks", "unpaid invoices", "deals", "texts"];
  const failed = parts.filter(home.hasFailed);
  return (
    <WidgetCard title="Needs attention" icon={CircleAlert} tile="brick" loading={home.loading}>
      <ul>
        {items.map(({ title, value, tone, to }) => (
          <WidgetRow key={to} to={to}>
            <ColourDot color={`var(--${tone})`} />
            <span className="min-w-0 flex-1 truncate font-medium">{title}</span>
            <span className="shrink-0 text-second">{value}</span>
          </WidgetRow>
        ))}
      </ul>
      {failed.length > 0 && <WidgetMessage>Couldn't load {joinLabels(failed)}.</WidgetMessage>}
      {items.length + failed.length === 0 && (
        <WidgetEmpty
          icon={CircleCheck}
          title="Nothing needs chasing."
          hint="No task or invoice is overdue, no deal has gone quiet, and every text was read."
        />
      )}
    </WidgetCard>
  );
}

function attentionItems({ remaining, data }: Home): AttentionItem[] {
  const { quiet_count: quiet, unread_texts: unread } = data.figures;
  const items: AttentionItem[] = [];
  const [oldest] = remaining.overdue;
  if (oldest) {
    items.push({
      title: countOf(remaining.overdue.length, "overdue task"),
      value: formatRelativeTime(oldest.due_at),
      tone: "danger",
      to: "/tasks",
    });
  }
  const late = lateInvoices(data.unpaid);
  if (late > 0) {
    const [owed] = currencyTotals(data.unpaid.outstanding);
    items.push({
      title: `${countOf(late, "invoice")} past due`,
      value: owed && `${formatMoneyMinor(owed[1], owed[0])} owed`,
      tone: "warning",
      to: "/invoices",
    });
  }
  if (quiet > 0) {
    const verb = quiet === 1 ? "has" : "have";
    items.push({
      title: `${countOf(quiet, "deal")} ${verb} gone quiet`,
      value: `${STALE_DEAL_DAYS}d+`,
      tone: "warning",
      to: "/deals",
    });
  }
  if (unread > 0) {
    items.push({ title: countOf(unread, "unread message"), tone: "info", to: "/sms" });
  }
  return items;
}
