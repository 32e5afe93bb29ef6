/** Everything that the page may ask of the main process. */
import type { Shell } from "../../shell/shell.ts";
import { registerBugReportHandlers } from "../app/bug-report.ts";
import { registerVersionHandlers } from "../app/version-check.ts";
import { registerActivityHandlers } from "./activity.ts";
import { registerAddressesHandlers } from "./addresses.ts";
import { registerAuthHandlers } from "./auth.ts";
import { registerCompaniesHandlers } from "./companies.ts";
import { registerContactsHandlers } from "./contacts.ts";
import { registerCustomFieldsHandlers } from "./custom-fields.ts";
import { registerDashboardHandlers } from "./dashboard.ts";
import { registerDbHandlers } from "./db.ts";
import { registerDealsHandlers } from "./deals.ts";
import type { Endpoint } from "./endpoint.ts";
import { registerImportExportHandlers } from "./import-export.ts";
import { registerNotesHandlers } from "./notes.ts";
import { registerOnboardingHandlers } from "./onboarding.ts";
import { registerPdfHandlers } from "./pdf.ts";
import { registerReplicaSyncHandlers } from "./replica-sync.ts";
import { registerSavedViewsHandlers } from "./saved-views.ts";
import { registerSettingsHandlers } from "./settings.ts";
import { registerTagsHandlers } from "./tags.ts";
import { registerTasksHandlers } from "./tasks.ts";

/** Called once at start, when crm.db and the session are open. */
export function registerAllHandlers(endpoint: Endpoint, shell: Shell): void {
  registerAuthHandlers(endpoint, shell);
  registerContactsHandlers(endpoint);
  registerCompaniesHandlers(endpoint);
  registerAddressesHandlers(endpoint);
  registerDealsHandlers(endpoint);
  registerTasksHandlers(endpoint);
  registerNotesHandlers(endpoint);
  registerTagsHandlers(endpoint);
  registerActivityHandlers(endpoint);
  registerSavedViewsHandlers(endpoint);
  registerSettingsHandlers(endpoint);
  registerImportExportHandlers(endpoint, shell);
  registerDbHandlers(endpoint, shell);
  registerCustomFieldsHandlers(endpoint);
  registerPdfHandlers(endpoint, shell);
  registerBugReportHandlers(endpoint, shell);
  registerDashboardHandlers(endpoint);
  registerVersionHandlers(endpoint);
  registerReplicaSyncHandlers(endpoint);
  registerOnboardingHandlers(endpoint);
}
