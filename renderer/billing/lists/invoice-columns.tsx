import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import { daysLate } from "../../../domain/invoices.ts";
import { EmptyCell } from "../../records/list/cells.tsx";
import type { ColumnOf } from "../../records/list/record-table.tsx";
import { buttonClass } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { InvoiceStatus } from "../status.tsx";
import { Amount, customerColumn, Faded, issuedColumn, totalColumn } from "./cells.tsx";

const lateOf = ({ due_date, status }: Invoice) => daysLate(due_date, status);

export const invoiceColumns = (
  pay: (invoice: Invoice) => void,
): Record<string, ColumnOf<Invoice>> => ({
  customer: customerColumn,
  issued: issuedColumn,
  due: {
    label: "Due",
    width: 176,
    render(invoice) {
      const late = lateOf(invoice);
      if (!late) return <Faded of={invoice}>{invoice.due_date}</Faded>;
      return (
        <span className="text-danger">
          {invoice.due_date} · {late}d late
        </span>
      );
    },
  },
  status: { label: "Status", width: 116, render: (invoice) => <InvoiceStatus of={invoice} /> },
  total: totalColumn,
  balance: {
    label: "Balance",
    width: 140,
    align: "right",
    render(invoice) {
      const { status, balance, currency } = invoice;
      if (status === "void" || balance.minor <= 0) return <EmptyCell />;
      return (
        <Amount
          value={balance}
          currency={currency}
          className={classes(
            status !== "draft" && "font-semibold",
            lateOf(invoice) && "text-danger",
          )}
        />
      );
    },
  },
  pay: {
    label: "",
    width: 148,
    align: "right",
    render: (invoice) =>
      invoice.number &&
      invoice.status !== "void" &&
      invoice.balance.minor > 0 && (
        <button
          type="button"
          title="Record a payment against this invoice"
          onClick={(event) => {
            // Otherwise the click would open the invoice, too.
            event.preventDefault();
            pay(invoice);
          }}
          className={classes(
            buttonClass("default", "sm"),
            "not-focus-visible:not-in-[tr:hover]:border-transparent bg-transparent text-second",
          )}
        >
          Record payment
        </button>
      ),
  },
});
