import type { ReactNode } from "react";
import { Link } from "react-router";
import { type AgingReport, MAX_REPORT_ROWS } from "../../../domain/api/billing/reports.ts";
import { EmptyCell } from "../../records/list/cells.tsx";
import { classes } from "../../ui/classes.ts";
import { pageOf } from "../panels/customer.ts";
import { ReportTable } from "./table.tsx";

export function AgingTables({ report }: { report: AgingReport }) {
  const { totals, invoices } = report;
  if (totals.length === 0) {
    return <p className="text-second">Nothing is owed. Every issued invoice is paid.</p>;
  }
  return (
    <>
      {totals.map(({ currency }) => (
        <div key={currency} className="mb-6">
          {totals.length > 1 && <h2 className="mb-2 text-lead">{currency}</h2>}
          <ByCustomer report={report} currency={currency} />
        </div>
      ))}
      <h2 className="mb-2 text-lead">Invoices</h2>
      <ReportTable
        label="Invoices"
        maxRows={MAX_REPORT_ROWS}
        columns={[
          { label: "Invoice", width: 156 },
          { label: "Customer" },
          { label: "Due", width: 140 },
          { label: "Days late", isFigure: true },
          { label: "Owed", isFigure: true },
        ]}
        rows={invoices.map((invoice) => {
          const isLate = invoice.days_late > 0;
          return {
            key: invoice.id,
            cells: [
              <ReportLink key="link" to={`/invoices/${invoice.id}`}>
                {invoice.number ?? "Invoice"}
              </ReportLink>,
              invoice.customer,
              <Late key="due" isLate={isLate}>
                {invoice.due_date ?? <EmptyCell />}
              </Late>,
              isLate ? (
                <Late key="late" isLate>
                  {invoice.days_late.toLocaleString()}
                </Late>
              ) : (
                <EmptyCell key="none" />
              ),
              <span key="owed">
                {invoice.owed_display}{" "}
                <span className="text-second text-small">{invoice.currency}</span>
              </span>,
            ],
          };
        })}
      />
    </>
  );
}

function ByCustomer({ report, currency }: { report: AgingReport; currency: string }) {
  const { buckets, customers, totals } = report;
  const total = totals.find((row) => row.currency === currency)?.display ?? {};
  // The first bucket holds what isn't due yet.
  const [current] = buckets;
  return (
    <ReportTable
      label={`Owed in ${currency}`}
      maxRows={MAX_REPORT_ROWS}
      columns={[
        { label: "Customer" },
        ...buckets.map(({ label }) => ({ label, isFigure: true })),
        { label: "Total", isFigure: true },
      ]}
      rows={customers
        .filter((customer) => customer.currency === currency)
        .map((owing, index) => {
          const { customer, minor, display } = owing;
          const page = pageOf(owing);
          return {
            key: `${index} ${customer}`,
            cells: [
              page ? (
                <ReportLink key="link" to={page}>
                  {customer}
                </ReportLink>
              ) : (
                customer
              ),
              ...buckets.map(({ key }) =>
                minor[key] ? (
                  <Late key={key} isLate={key !== current?.key}>
                    {display[key]}
                  </Late>
                ) : (
                  <EmptyCell key={key} />
                ),
              ),
              display.total,
            ],
          };
        })}
      totals={["Total", ...buckets.map(({ key }) => total[key]), total.total]}
    />
  );
}

const ReportLink = ({ to, children }: { to: string; children: ReactNode }) => (
  <Link to={to} className="underline-offset-4 hover:underline in-[tr:hover]:underline">
    {children}
  </Link>
);

const Late = ({ isLate, children }: { isLate: boolean; children: ReactNode }) => (
  <span className={classes(isLate && "text-danger")}>{children}</span>
);
