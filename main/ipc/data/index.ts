import type { Shell } from "../../../shell/shell.ts";
import type { Endpoint } from "../endpoint.ts";
import { registerExportHandlers } from "./export.ts";
import { registerPdfHandlers } from "./pdf.ts";
import { registerProgramHandlers } from "./program.ts";

export function registerDataHandlers(endpoint: Endpoint, shell: Shell): void {
  registerExportHandlers(endpoint, shell);
  registerPdfHandlers(endpoint, shell);
  registerProgramHandlers(endpoint, shell);
}
