import { CircleCheck, Receipt } from "lucide-react";
import type { ReactNode } from "react";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { daysLate } from "../../../domain/invoices.ts";
import { formatMinor, formatMoneyMinor } from "../../../domain/money.ts";
import { apiClient } from "../../api/client.ts";
import { countOf } from "../../ui/counts.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { currencyTotals } from "../../ui/money.ts";
import { StatusPill } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { lateInvoices } from "../data.ts";
import { WidgetCard, WidgetEmpty, WidgetRow } from "../widget-card.tsx";
import { COULD_NOT_LOAD, SEE_NOTICE } from "../words.ts";
import type { CardProps, Home } from "./home.ts";
import { Tile } from "./tile.tsx";

const ALL_INVOICES = { to: "/invoices", label: "All invoices" };

export function GlanceOwed({ home }: CardProps) {
  const { unpaid } = home.data;
  const [first] = currencyTotals(unpaid.outstanding);
  const late = lateInvoices(unpaid);
  const lateInCurrency = first ? (unpaid.overdue_by_currency[first[0]] ?? 0) : 0;
  const failed = home.hasFailed("unpaid invoices");
  const emptyText = failed ? COULD_NOT_LOAD : "Nothing";
  return (
    <Tile
      home={home}
      icon={Receipt}
      tile="brick"
      label="Owed to you"
      value={
        first ? `${formatMoneyMinor(first[1], first[0])}${lateText(lateInCurrency)}` : emptyText
      }
      sub={failed ? SEE_NOTICE : owedText(home) + lateText(late - lateInCurrency)}
      tone={late > 0 ? "warning" : undefined}
      to="/invoices"
    />
  );
}

const lateText = (count: number): string => (count > 0 ? ` · ${count.toLocaleString()} late` : "");

function owedText({ data: { unpaid } }: Home): string {
  const others = currencyTotals(unpaid.outstanding).length - 1;
  if (others > 0) return `+${countOf(others, "more currency", "more currencies")}`;
  const count = unpaid.status_totals.outstanding;
  return count > 0 ? countOf(count, "open invoice") : "Everything is paid";
}

export function OwedToYouCard({ home }: CardProps) {
  const { invoices, outstanding } = home.data.unpaid;
  const totals = currencyTotals(outstanding);
  return (
    <WidgetCard
      title="Owed to you"
      note={totals.map(([currency, minor]) => formatMoneyMinor(minor, currency)).join(" · ")}
      icon={Receipt}
      tile="brick"
      seeAll={ALL_INVOICES}
      loading={home.loading}
    >
      <ul>
        {invoices.map((invoice) => {
          const late = daysLate(invoice.due_date, invoice.status);
          return (
            <InvoiceRow key={invoice.id} invoice={invoice} minor={invoice.balance.minor}>
              {late && (
                <span className="narrow-cell:hidden">
                  <StatusPill tone="danger">{countOf(late, "day")} late</StatusPill>
                </span>
              )}
            </InvoiceRow>
          );
        })}
      </ul>
      {invoices.length === 0 && (
        <WidgetEmpty
          icon={CircleCheck}
          title="Nothing outstanding."
          hint="Everything is paid."
          failure={home.hasFailed("unpaid invoices") && "Couldn’t load invoices."}
        />
      )}
    </WidgetCard>
  );
}

const RECENT_MS = 30 * DAY_MS;
const MAX_PAID_ROWS = 8;

async function recentlyPaid(): Promise<Invoice[]> {
  const query = { status: "paid", changed_first: true, limit: MAX_PAID_ROWS } as const;
  const { invoices } = await apiClient.invoices.list(query);
  const since = Date.now() - RECENT_MS;
  return invoices.filter(({ updated_at }) => Date.parse(updated_at) >= since);
}

export function RecentlyPaidCard({ home }: CardProps) {
  const load = useLoad(recentlyPaid, [home.reloadCount], { keep: true });
  return (
    <WidgetCard
      title="Recently paid"
      icon={Receipt}
      tile="green"
      seeAll={ALL_INVOICES}
      loading={load.state === "loading"}
    >
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload}>Couldn’t load invoices.</FailureLine>
      )}
      {load.state === "loaded" && (
        <ul>
          {load.value.map((invoice) => (
            <InvoiceRow key={invoice.id} invoice={invoice} minor={invoice.total.minor}>
              <span className="shrink-0 text-second text-small narrow-cell:hidden">
                {formatRelativeTime(invoice.updated_at)}
              </span>
            </InvoiceRow>
          ))}
        </ul>
      )}
      {load.state === "loaded" && load.value.length === 0 && (
        <WidgetEmpty
          icon={Receipt}
          title="Nothing settled in the last 30 days."
          hint="Invoices show here once they are paid in full."
        />
      )}
    </WidgetCard>
  );
}

interface InvoiceRowProps {
  invoice: Invoice;
  minor: number;
  children: ReactNode;
}

const InvoiceRow = ({ invoice, minor, children }: InvoiceRowProps) => (
  <WidgetRow to={`/invoices/${invoice.id}`}>
    <span className="min-w-0 flex-1 truncate">
      <span className="font-medium">{invoice.customer_name || "No customer"}</span>
      <span className="ml-2 text-second">{invoice.number}</span>
    </span>
    {children}
    <span className="shrink-0 font-semibold">
      {formatMinor(minor, invoice.currency)}{" "}
      <span className="font-normal text-second text-small">{invoice.currency}</span>
    </span>
  </WidgetRow>
);
