import { pdf } from "../../../bridge/contract/data.ts";
import type { Shell } from "../../../shell/shell.ts";
import { longWork } from "../../account/long-work.ts";
import { exportRecordPdf, exportRecordsPdf } from "../../io/record-pdf/export.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerPdfHandlers(endpoint: Endpoint, shell: Shell): void {
  serve(endpoint, pdf, {
    exportRecord: (kind, id) => exportRecordPdf(shell, kind, id),
    exportBulk: (kind, ids) =>
      longWork(`printing ${ids.length.toLocaleString("en")} records`, () =>
        exportRecordsPdf(shell, kind, ids),
      ),
  });
}
