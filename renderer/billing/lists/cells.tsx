/** The cells that the lists of invoices and quotes share. */
import type { ReactNode } from "react";
import { Link } from "react-router";
import type { BilledDocument } from "../../../domain/api/billing/documents.ts";
import type { MoneyValue } from "../../../domain/money.ts";
import type { ColumnOf } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { classes } from "../../ui/classes.ts";
import { Customer } from "../customer.tsx";

type Listed = BilledDocument & { status: string };

/** Whether nobody waits for the document any more. */
const isOver = ({ status }: Pick<Listed, "status">): boolean =>
  status === "void" || status === "declined";

export const DocumentNumber = ({ of, to }: { of: BilledDocument; to: string }) => (
  <Link
    to={to}
    {...FROM_LIST}
    className={classes("font-normal", isOver(of as Listed) && "text-muted")}
  >
    {of.number ?? <i className="text-second">Draft</i>}
  </Link>
);

export const customerColumn: ColumnOf<Listed> = {
  label: "Customer",
  width: 224,
  grows: true,
  render: (row) => (
    <span
      className={classes(
        "block font-semibold",
        isOver(row) && "font-normal text-muted [&>span>:first-child]:opacity-50",
      )}
    >
      <Customer of={row} />
    </span>
  ),
};

export const issuedColumn: ColumnOf<Listed> = {
  label: "Issued",
  width: 112,
  render: (row) => <Faded of={row}>{row.issue_date}</Faded>,
};

export const totalColumn: ColumnOf<Listed> = {
  label: "Total",
  width: 152,
  align: "right",
  render: (row) => (
    <Faded of={row}>
      <Amount value={row.total} currency={row.currency} />
    </Faded>
  ),
};

export const Faded = ({ of, children }: { of: Listed; children: ReactNode }) =>
  isOver(of) ? <span className="text-muted">{children}</span> : children;

interface AmountProps {
  value: MoneyValue;
  currency: string;
  /** Applies only to the number, not to the currency. */
  className?: string;
}

export const Amount = ({ value, currency, className }: AmountProps) => (
  <>
    <span className={className}>{value.display}</span>{" "}
    <span className="font-normal text-second text-small">{currency}</span>
  </>
);
