/** Sums the hours of a period for each customer. Running timers don't count. */
import type { TimeSummary, WorkedTime } from "../../domain/api/time.ts";
import { fromMinorPreview } from "../../domain/money.ts";
import type { Db } from "../core/store/sqlite.ts";
import { AMOUNT, CONTACT_NAME, CUSTOMERS } from "./list.ts";

interface SummaryRow {
  key: string;
  name: string;
  contact_id: string | null;
  company_id: string | null;
  is_billable: 0 | 1;
  is_billed: 0 | 1;
  currency: string | null;
  seconds: number;
  amount: number | null;
}

export function summarize(db: Db, condition: string, ...args: string[]): TimeSummary {
  const rows = db.all<SummaryRow>(
    `SELECT coalesce(o.id, c.id, d.id, '') AS key,
       coalesce(o.name, ${CONTACT_NAME}, d.title, 'No customer') AS name,
       o.id AS company_id, iif(o.id IS NULL, c.id, NULL) AS contact_id,
       e.is_billable, e.invoice_id IS NOT NULL AS is_billed, e.currency, sum(e.duration_sec) AS seconds, sum(${AMOUNT}) AS amount
     FROM time_entries e ${CUSTOMERS}
     WHERE e.deleted_at IS NULL AND e.duration_sec IS NOT NULL AND ${condition}
     GROUP BY 1, e.is_billable, is_billed, e.currency`,
    ...args,
  );
  const customers = Map.groupBy(rows, ({ key }) => key)
    .values()
    .map((customerRows) => {
      const { key, name, contact_id, company_id } = customerRows[0] as SummaryRow;
      return { key, name, contact_id, company_id, ...sumUp(customerRows) };
    });
  return {
    totals: { ...sumUp(rows), billable_sec: secondsOf(rows.filter(isBillable)) },
    customers: [...customers].sort((a, b) => b.total_sec - a.total_sec),
  };
}

function sumUp(rows: SummaryRow[]): WorkedTime {
  const unbilled = rows.filter((row) => isBillable(row) && !row.is_billed);
  const amounts = new Map<string, number>();
  for (const { currency, amount } of unbilled) {
    if (currency && amount) amounts.set(currency, (amounts.get(currency) ?? 0) + amount);
  }
  return {
    total_sec: secondsOf(rows),
    unbilled_sec: secondsOf(unbilled),
    unbilled_amount: [...amounts].map(([currency, minor]) => ({
      currency,
      amount: fromMinorPreview(minor, currency),
    })),
  };
}

const isBillable = (row: SummaryRow) => row.is_billable === 1;
const secondsOf = (rows: SummaryRow[]) => rows.reduce((sum, { seconds }) => sum + seconds, 0);
