import { exports } from "../../../bridge/contract/data.ts";
import type { Shell } from "../../../shell/shell.ts";
import { backupLacks, exportBackup } from "../../io/backup.ts";
import { exportBillingCsv, exportReportCsv } from "../../io/export-billing.ts";
import { exportEntityCsv } from "../../io/export-csv.ts";
import { exportRecordJson } from "../../io/export-record.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerExportHandlers(endpoint: Endpoint, shell: Shell): void {
  serve(endpoint, exports, {
    csv: (kind, ids) => exportEntityCsv(shell, kind, ids),
    json: () => exportBackup(shell),
    backupLacks,
    record: (kind, id) => exportRecordJson(shell, kind, id),
    billingCsv: (list, fractions) => exportBillingCsv(shell, list, fractions),
    reportCsv: (kind, ...period) => exportReportCsv(shell, kind, ...period),
  });
}
