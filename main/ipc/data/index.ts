/** Data in and out, and what this computer and the account hold. */
import type { Shell } from "../../../shell/shell.ts";
import type { Endpoint } from "../endpoint.ts";
import { registerImportExportHandlers } from "./import-export.ts";
import { registerPdfHandlers } from "./pdf.ts";
import { registerProgramHandlers } from "./program.ts";

export function registerDataHandlers(endpoint: Endpoint, shell: Shell): void {
  registerImportExportHandlers(endpoint, shell);
  registerPdfHandlers(endpoint, shell);
  registerProgramHandlers(endpoint, shell);
}
