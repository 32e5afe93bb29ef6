/** Saves CSV files about invoices, payments and reports, which the account service writes. */
import type { BillingReportKind } from "../../domain/api/billing/reports.ts";
import type { Fractions } from "../../domain/csv.ts";
import type { Shell } from "../../shell/shell.ts";
import { workerApiText } from "../account/worker-api.ts";
import { today } from "./export-csv.ts";

const LISTS = { invoices: "Export invoices", payments: "Export payments received" };
const REPORTS = { aging: "owed-by-age", revenue: "money-received", tax: "tax" };

export async function exportBillingCsv(
  shell: Pick<Shell, "saveAs">,
  list: string,
  fractions: Fractions = "point",
): Promise<string | null> {
  if (!Object.hasOwn(LISTS, list)) throw new Error("Unknown export");
  return save(
    shell,
    list,
    `/export/${list}.csv?fractions=${fractions}`,
    LISTS[list as keyof typeof LISTS],
  );
}

export async function exportReportCsv(
  shell: Pick<Shell, "saveAs">,
  kind: BillingReportKind,
  from = "",
  to = "",
  fractions: Fractions = "point",
): Promise<string | null> {
  if (!Object.hasOwn(REPORTS, kind)) throw new Error("Unknown report");
  const query = new URLSearchParams({ from, to, format: "csv", fractions });
  return save(shell, REPORTS[kind], `/invoices/reports/${kind}?${query}`, "Save report");
}

async function save(
  shell: Pick<Shell, "saveAs">,
  name: string,
  path: string,
  title: string,
): Promise<string | null> {
  const text = await workerApiText(path);
  return shell.saveAs(`halvery-${name}-${today()}.csv`, text, title);
}
