/** Where the hours of a period went, and what of them could still be billed. Running timers don't count yet. */
import type { TimeSummary, WorkedTime } from "../../domain/api/time.ts";
import { fromMinorPreview } from "../../domain/money.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { AMOUNT, CONTACT_NAME, CUSTOMERS } from "./shown.ts";

interface Part {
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
  const parts = db.all<Part>(
    `SELECT coalesce(o.id, c.id, d.id, '') AS key,
       coalesce(o.name, ${CONTACT_NAME}, d.title, 'No customer') AS name,
       o.id AS company_id, iif(o.id IS NULL, c.id, NULL) AS contact_id,
       e.is_billable, e.invoice_id IS NOT NULL AS is_billed, e.currency, sum(e.duration_sec) AS seconds, sum(${AMOUNT}) AS amount
     FROM time_entries e ${CUSTOMERS}
     WHERE e.deleted_at IS NULL AND e.duration_sec IS NOT NULL AND ${condition}
     GROUP BY 1, e.is_billable, is_billed, e.currency`,
    ...args,
  );
  const customers = Map.groupBy(parts, ({ key }) => key)
    .values()
    .map((own) => {
      const { key, name, contact_id, company_id } = own[0] as Part;
      return { key, name, contact_id, company_id, ...worked(own) };
    });
  return {
    totals: { ...worked(parts), billable_sec: secondsOf(parts.filter(isBillable)) },
    customers: [...customers].sort((a, b) => b.total_sec - a.total_sec),
  };
}

function worked(parts: Part[]): WorkedTime {
  const unbilled = parts.filter((part) => isBillable(part) && !part.is_billed);
  const amounts = new Map<string, number>();
  for (const { currency, amount } of unbilled) {
    if (currency && amount) amounts.set(currency, (amounts.get(currency) ?? 0) + amount);
  }
  return {
    total_sec: secondsOf(parts),
    unbilled_sec: secondsOf(unbilled),
    unbilled_amount: [...amounts].map(([currency, minor]) => ({
      currency,
      amount: fromMinorPreview(minor, currency),
    })),
  };
}

const isBillable = (part: Part) => part.is_billable === 1;
const secondsOf = (parts: Part[]) => parts.reduce((sum, { seconds }) => sum + seconds, 0);
