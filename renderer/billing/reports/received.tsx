import type { RevenueReport, TaxReport } from "../../../domain/api/billing/reports.ts";
import { type Column, ReportTable } from "./table.tsx";

const figures = (...labels: string[]): Column[] =>
  labels.map((label) => ({ label, isFigure: true }));

export function RevenueTable({ report: { months, totals } }: { report: RevenueReport }) {
  if (months.length === 0) return <p className="text-second">No payments in these dates.</p>;
  return (
    <ReportTable
      label="Money received"
      columns={[
        { label: "Month" },
        { label: "Currency", width: 110 },
        ...figures("Payments", "Received", "Refunded", "Net"),
      ]}
      rows={months.map(({ month, currency, payments, display }) => ({
        key: `${month} ${currency}`,
        cells: [
          month,
          currency,
          payments.toLocaleString(),
          display.received,
          display.refunded,
          display.net,
        ],
      }))}
      // Amounts in different currencies can't be added up.
      totals={
        totals.length === 1
          ? totals.flatMap(({ currency, display }) => [
              "Total",
              currency,
              null,
              display.received,
              display.refunded,
              display.net,
            ])
          : undefined
      }
    />
  );
}

export function TaxTable({ report: { rates, totals } }: { report: TaxReport }) {
  if (rates.length === 0) return <p className="text-second">No invoices issued in these dates.</p>;
  return (
    <>
      <ReportTable
        label="Tax"
        columns={[
          { label: "Currency" },
          { label: "Tax rate", width: 110 },
          { label: "Invoices", isFigure: true, width: 100 },
          ...figures("Net invoiced", "Tax invoiced"),
          { label: "Credit notes", isFigure: true, width: 120 },
          ...figures("Tax credited", "Net tax"),
        ]}
        rows={rates.map(({ currency, rate_percent, invoices, credit_notes, display }) => ({
          key: `${currency} ${rate_percent}`,
          cells: [
            currency,
            rate_percent === null ? "No tax" : `${rate_percent}%`,
            invoices.toLocaleString(),
            display.invoiced_net,
            display.invoiced_tax,
            credit_notes.toLocaleString(),
            display.credited_tax,
            display.net_tax,
          ],
        }))}
      />
      {totals.map(({ currency, display }) => (
        <p key={currency} className="mt-3">
          Net tax, {currency}: <b className="font-semibold">{display.net_tax}</b>
        </p>
      ))}
    </>
  );
}
