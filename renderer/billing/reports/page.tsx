import { Download } from "lucide-react";
import { useState } from "react";
import type { BillingReport, BillingReportKind } from "../../../domain/api/billing/reports.ts";
import { today } from "../../../domain/invoices.ts";
import { apiClient } from "../../api/client.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import { SegmentedControl } from "../../ui/choice.tsx";
import { DateField } from "../../ui/date-time-field.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";
import { download } from "../download.ts";
import { BillingHeader } from "../header.tsx";
import { AgingTables } from "./aging.tsx";
import { RevenueTable, TaxTable } from "./received.tsx";

const KINDS: { value: BillingReportKind; label: string; hint: string }[] = [
  { value: "aging", label: "Owed", hint: "Unpaid invoices by how late they are, today." },
  {
    value: "revenue",
    label: "Money received",
    hint: "Payments by the month they arrived, less refunds. Credit notes are not money received, so they are left out.",
  },
  {
    value: "tax",
    label: "Tax",
    hint: "Tax on invoices by their issue date, less tax on credit notes. Drafts and voided invoices are left out.",
  },
];

export function BillingReportsPage() {
  const [kind, setKind] = useState<BillingReportKind>("aging");
  const [from, setFrom] = useState(() => `${today().slice(0, 4)}-01-01`);
  const [to, setTo] = useState(() => today());
  const period = kind === "aging" ? [] : [from, to];
  const load = useLoad(
    () => apiClient.invoices.report(kind, ...period),
    [kind, ...period],
    // Shows the old numbers until the new ones have loaded.
    { keep: true },
  );
  useReturn(load.reload);
  const report = load.state === "loaded" && load.value.kind === kind ? load.value : null;
  const error = load.state === "loading" ? undefined : load.error;

  return (
    <div className="flex min-h-full flex-col">
      <BillingHeader active="reports" />
      <div className="px-(--content-inset) pt-4 pb-8">
        <p className="text-second">
          For tax time and for chasing what you're owed. Each report downloads as a spreadsheet
          (CSV) for your accountant.
        </p>
        <div className="mt-3 flex flex-wrap items-center gap-x-4 gap-y-3">
          <SegmentedControl aria-label="Report" value={kind} options={KINDS} onChange={setKind} />
          {kind !== "aging" && (
            <div className="flex items-center gap-2 text-second">
              <DateField
                required
                aria-label="From"
                className="w-36"
                max={to}
                value={from}
                onChange={setFrom}
              />
              to
              <DateField
                required
                aria-label="To"
                className="w-36"
                min={from}
                value={to}
                onChange={setTo}
              />
            </div>
          )}
          <span className="ml-auto">
            <ToolbarButton
              icon={Download}
              title="Download this report as CSV"
              onClick={() => download(() => apiClient.export.reportCsv(kind, ...period))}
            >
              Download CSV
            </ToolbarButton>
          </span>
        </div>
        <p className="mt-4 mb-3 text-second">{KINDS.find(({ value }) => value === kind)?.hint}</p>
        {error && <FailureLine onRetry={load.reload}>{error}</FailureLine>}
        {!report && !error && <p className="animate-late text-muted">Loading…</p>}
        {report && <Report report={report} />}
      </div>
    </div>
  );
}

function Report({ report }: { report: BillingReport }) {
  if (report.kind === "aging") return <AgingTables report={report} />;
  return report.kind === "revenue" ? (
    <RevenueTable report={report} />
  ) : (
    <TaxTable report={report} />
  );
}
