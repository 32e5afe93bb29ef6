import { Download, Receipt } from "lucide-react";
import { useState } from "react";
import type { DocumentFilter } from "../../../domain/api/billing/documents.ts";
import type { Invoice, InvoiceFilter } from "../../../domain/api/billing/invoices.ts";
import { apiClient } from "../../api/client.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import { Menu } from "../../ui/menu.tsx";
import { download } from "../download.ts";
import { invoiceColumns } from "./invoice-columns.tsx";
import { DocumentList } from "./list-page.tsx";
import { MoneyTiles } from "./money-tiles.tsx";
import { QuickPaymentDialog } from "./quick-payment.tsx";
import { useDocuments } from "./use-documents.ts";

const TABS = [
  ["outstanding", "Outstanding"],
  ["all", "All"],
  ["draft", "Drafts"],
  ["paid", "Paid"],
] as const;
type Tab = (typeof TABS)[number][0];

const FILTERS: Record<Tab, InvoiceFilter> = {
  outstanding: { outstanding: true },
  all: {},
  draft: { status: "draft" },
  paid: { status: "paid" },
};

const EMPTY = {
  outstanding: {
    title: "Nothing outstanding",
    hint: "Every invoice you've issued has been paid.",
  },
  all: {
    title: "No invoices yet",
    hint: "Raise one against a contact or company you already have.",
    offersNew: true,
  },
  draft: {
    title: "No drafts",
    hint: "Drafts are invoices you have started but not issued.",
    offersNew: true,
  },
  paid: {
    title: "Nothing paid yet",
    hint: "Paid invoices appear here once a payment settles them.",
  },
};

async function loadPage(tab: Tab, filter: DocumentFilter) {
  const reply = await apiClient.invoices.list({ ...FILTERS[tab], ...filter });
  return { ...reply, rows: reply.invoices };
}

export function InvoicesListPage() {
  const documents = useDocuments<Tab, Invoice, Awaited<ReturnType<typeof loadPage>>>(
    "outstanding",
    loadPage,
  );
  const [paying, setPaying] = useState<Invoice | null>(null);
  const [columns] = useState(() => invoiceColumns(setPaying));
  const { reply } = documents;
  return (
    <>
      <DocumentList
        noun="invoice"
        icon={Receipt}
        about="Bill the contacts and companies you already have. Receipts go out from your own email address."
        waiting={reply?.status_totals.outstanding}
        tabs={TABS}
        counts={reply?.status_totals}
        empty={EMPTY}
        documents={documents}
        columns={columns}
        tiles={
          <MoneyTiles
            sums={reply?.outstanding}
            icon={Receipt}
            colour="brick"
            label="Outstanding"
            noteOf={(currency) => {
              const late = reply?.overdue_by_currency[currency] ?? 0;
              const text = late > 0 ? `${late.toLocaleString()} overdue` : "All within terms";
              return { text, warns: late > 0 };
            }}
          />
        }
        actions={<ExportMenu />}
      />
      {paying && (
        <QuickPaymentDialog
          invoice={paying}
          onClose={() => setPaying(null)}
          onRecorded={documents.reload}
        />
      )}
    </>
  );
}

const ExportMenu = () => (
  <Menu
    align="end"
    width={220}
    trigger={
      <ToolbarButton icon={Download} title="Download invoices or payments as CSV">
        Export
      </ToolbarButton>
    }
    items={[
      {
        label: "All invoices (CSV)",
        onClick: () => download(() => apiClient.export.billingCsv("invoices")),
      },
      {
        label: "All payments received (CSV)",
        onClick: () => download(() => apiClient.export.billingCsv("payments")),
      },
    ]}
  />
);
