import { FileText } from "lucide-react";
import type { DocumentFilter } from "../../../domain/api/billing/documents.ts";
import type { Quote, QuoteTab } from "../../../domain/api/billing/quotes.ts";
import { quoteDaysLeft } from "../../../domain/invoices.ts";
import { apiClient } from "../../api/client.ts";
import { EmptyCell } from "../../records/list/cells.tsx";
import type { ColumnOf } from "../../records/list/record-table.tsx";
import { QuoteStatus } from "../status.tsx";
import { customerColumn, Faded, issuedColumn, totalColumn } from "./cells.tsx";
import { DocumentList } from "./list-page.tsx";
import { MoneyTiles } from "./money-tiles.tsx";
import { useDocuments } from "./use-documents.ts";

const TABS = [
  ["open", "Open"],
  ["accepted", "Accepted"],
  ["expired", "Expired"],
  ["draft", "Drafts"],
  ["all", "All"],
] as const;
type Tab = QuoteTab | "all";

const EMPTY = {
  open: {
    title: "Nothing open",
    hint: "Every quote you have sent has been answered — or you have not sent one yet.",
    offersNew: true,
  },
  accepted: {
    title: "Nothing accepted yet",
    hint: "Accepted quotes land here, ready to become invoices.",
  },
  expired: {
    title: "Nothing expired",
    hint: "An open quote past its valid-until date shows here.",
  },
  draft: {
    title: "No drafts",
    hint: "Drafts are quotes you have started but not issued.",
    offersNew: true,
  },
  all: {
    title: "No quotes yet",
    hint: "Price a job for a contact or company you already have.",
    offersNew: true,
  },
};

async function loadPage(tab: Tab, filter: DocumentFilter) {
  const status = tab === "all" ? undefined : tab;
  const reply = await apiClient.quotes.list({ ...filter, ...(status && { status }) });
  return { ...reply, rows: reply.quotes };
}

/** With so few days left, it is time to ask the customer. */
const SOON_DAYS = 3;
const endsSoon = (quote: Quote) => {
  const days = quoteDaysLeft(quote);
  return days !== null && days <= SOON_DAYS;
};

export function QuotesPage() {
  const documents = useDocuments<Tab, Quote, Awaited<ReturnType<typeof loadPage>>>(
    "open",
    loadPage,
  );
  const { reply, rows, tab } = documents;
  const endingSoon = tab === "open" ? rows.filter(endsSoon) : [];
  return (
    <DocumentList
      noun="quote"
      icon={FileText}
      about="Price a job, send it, and let the customer accept it online — with a deposit if you ask for one. An accepted quote becomes an invoice in one click."
      waiting={reply?.status_totals.open}
      tabs={TABS}
      counts={reply?.status_totals}
      empty={EMPTY}
      documents={documents}
      columns={COLUMNS}
      tiles={
        <MoneyTiles
          sums={reply?.open_value}
          icon={FileText}
          colour="purple"
          label="Open quotes"
          noteOf={(code) => {
            const count = endingSoon.filter(({ currency }) => currency === code).length;
            return count > 0
              ? { text: `${count} about to expire`, warns: true }
              : { text: "Waiting on an answer", warns: false };
          }}
        />
      }
    />
  );
}

const COLUMNS: Record<string, ColumnOf<Quote>> = {
  customer: customerColumn,
  issued: issuedColumn,
  until: {
    label: "Valid until",
    width: 176,
    render(quote) {
      const { valid_until, effective_status } = quote;
      if (effective_status === "expired") {
        return <span className="text-danger">{valid_until} · expired</span>;
      }
      if (!endsSoon(quote)) return <Faded of={quote}>{valid_until}</Faded>;
      const days = quoteDaysLeft(quote);
      return (
        <span className="text-warning">
          {valid_until} · {days ? `${days}d` : "today"}
        </span>
      );
    },
  },
  status: { label: "Status", width: 128, render: (quote) => <QuoteStatus of={quote} /> },
  deposit: {
    label: "Deposit",
    width: 152,
    align: "right",
    render: (quote) =>
      quote.deposit.minor > 0 ? (
        <Faded of={quote}>
          {quote.deposit.display}
          {quote.deposit_paid.minor > 0 && (
            <span className="ml-1.5 text-small text-success">paid</span>
          )}
        </Faded>
      ) : (
        <EmptyCell />
      ),
  },
  total: totalColumn,
};
