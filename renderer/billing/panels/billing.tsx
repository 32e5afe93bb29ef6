import { FileText, Receipt } from "lucide-react";
import type { ReactNode } from "react";
import { useNavigate } from "react-router";
import type { BilledDocument, DocumentFilter } from "../../../domain/api/billing/documents.ts";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import { apiClient } from "../../api/client.ts";
import {
  appendPage,
  type More,
  RestOfList,
  refreshFirstPage,
  useNextPage,
} from "../../records/list/more.tsx";
import { ListRow, PanelEmpty, SectionLabel } from "../../records/page/panel.tsx";
import { shortDate } from "../../records/panels/dates.ts";
import type { RecordPartProps } from "../../stores/record-parts.ts";
import { CardAction } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { useLoad } from "../../ui/use-load.ts";
import type { Listed } from "../lists/use-documents.ts";
import { InvoiceStatus, QuoteStatus } from "../status.tsx";
import { billedTo, customerIds, newFor } from "./customer.ts";
import { BillingDetails } from "./details.tsx";

const PAGE_SIZE = 50;

const loadPage = {
  async invoices(page: DocumentFilter): Promise<Listed<Invoice>> {
    const { invoices: rows, total } = await apiClient.invoices.list({ ...page, limit: PAGE_SIZE });
    return { rows, total };
  },
  async quotes(page: DocumentFilter): Promise<Listed<Quote>> {
    const { quotes: rows, total } = await apiClient.quotes.list({ ...page, limit: PAGE_SIZE });
    return { rows, total };
  },
};

export function BillingPanel({ record, onChanged }: RecordPartProps) {
  const customer = customerIds(record);
  const navigate = useNavigate();
  const load = useLoad(
    async () => {
      const filter = billedTo(customer);
      const [invoices, quotes, profile, { settings }] = await Promise.all([
        loadPage.invoices(filter),
        loadPage.quotes(filter),
        apiClient.billingProfiles.find(filter),
        apiClient.invoiceSettings.get(),
      ]);
      const usualTerms = settings.default_terms_days ?? 30;
      return { invoices, quotes, profile, usualTerms };
    },
    [record],
    {
      keep: true,
      join: (fresh, shown) => ({
        ...fresh,
        invoices: withFurther(fresh.invoices, shown.invoices),
        quotes: withFurther(fresh.quotes, shown.quotes),
      }),
    },
  );
  const moreInvoices = useNextPage(load, async ({ invoices: { rows } }) => {
    const next = await loadPage.invoices({ ...billedTo(customer), offset: rows.length });
    return (now) => ({
      ...now,
      invoices: { ...next, rows: appendPage(now.invoices.rows, next.rows) },
    });
  });
  const moreQuotes = useNextPage(load, async ({ quotes: { rows } }) => {
    const next = await loadPage.quotes({ ...billedTo(customer), offset: rows.length });
    return (now) => ({ ...now, quotes: { ...next, rows: appendPage(now.quotes.rows, next.rows) } });
  });
  if (load.state === "failed") {
    return <FailureLine onRetry={load.reload}>Couldn't load what they were billed.</FailureLine>;
  }
  if (load.state === "loading") return <p className="animate-late text-muted">Loading…</p>;
  const { invoices, quotes, profile, usualTerms } = load.value;
  return (
    <>
      <Section title="Invoices" list={invoices} more={moreInvoices} empty="No invoices yet.">
        {invoices.rows.map((invoice) => (
          <DocumentRow
            key={invoice.id}
            to={`/invoices/${invoice.id}`}
            icon={Receipt}
            document={invoice}
            status={<InvoiceStatus of={invoice} />}
            note={invoiceNote(invoice)}
          />
        ))}
      </Section>
      <Section
        title="Quotes"
        list={quotes}
        more={moreQuotes}
        empty="No quotes yet."
        action={
          <CardAction onClick={() => navigate(newFor("quote", customer))}>New quote</CardAction>
        }
      >
        {quotes.rows.map((quote) => (
          <DocumentRow
            key={quote.id}
            to={`/quotes/${quote.id}`}
            icon={FileText}
            document={quote}
            status={<QuoteStatus of={quote} />}
            note={quoteNote(quote)}
          />
        ))}
      </Section>
      <BillingDetails
        customer={customer}
        profile={profile}
        usualTerms={usualTerms}
        onSaved={(saved) => {
          load.change((now) => ({ ...now, profile: saved }));
          onChanged();
        }}
      />
    </>
  );
}

const withFurther = <Row extends BilledDocument>(
  fresh: Listed<Row>,
  shown: Listed<Row>,
): Listed<Row> => ({
  ...fresh,
  rows: refreshFirstPage(fresh.rows, shown.rows, fresh.rows.length < fresh.total),
});

interface SectionProps {
  title: string;
  list: Listed<BilledDocument>;
  more: More;
  empty: string;
  action?: ReactNode;
  children: ReactNode;
}

const Section = ({ title, list, more, empty, action, children }: SectionProps) => (
  <section className="mb-6 [--panel-air:--spacing(4)]">
    <div className="flex items-baseline justify-between">
      <SectionLabel>{title}</SectionLabel>
      {action}
    </div>
    {list.total === 0 ? <PanelEmpty>{empty}</PanelEmpty> : children}
    <RestOfList shown={list.rows.length} total={list.total} more={more} />
  </section>
);

interface DocumentRowProps {
  to: string;
  icon: IconType;
  document: BilledDocument;
  status: ReactNode;
  note: string | null;
}

const DocumentRow = ({ to, icon: Icon, document, status, note }: DocumentRowProps) => (
  <ListRow to={to}>
    <Icon size={16} className="text-second" />
    <span className="min-w-0 flex-1">
      <span className="flex items-center gap-2">
        <span className="truncate font-medium">{document.number ?? "Draft"}</span>
        {status}
      </span>
      <span className="block truncate text-second text-small">
        {[note, document.lines[0]?.name].filter(Boolean).join(" · ")}
      </span>
    </span>
    <span className="shrink-0 font-semibold">
      {document.total.display}{" "}
      <span className="font-normal text-second text-small">{document.currency}</span>
    </span>
  </ListRow>
);

function invoiceNote({ status, updated_at, issue_date, due_date }: Invoice): string | null {
  if (status === "draft") return null;
  if (status === "paid") return `Paid ${shortDate(updated_at)}`;
  return `Issued ${shortDate(issue_date)} · due ${shortDate(due_date)}`;
}

function quoteNote(quote: Quote): string | null {
  const { status, accepted_at, converted_invoice_id, issue_date, valid_until } = quote;
  if (status === "draft") return null;
  if (status === "accepted") {
    return `Accepted ${shortDate(accepted_at)}${converted_invoice_id ? " · invoiced" : ""}`;
  }
  return `Issued ${shortDate(issue_date)} · valid until ${shortDate(valid_until)}`;
}
