/** Registers all handlers for requests of the page. */
import { contract } from "../../bridge/contract/index.ts";
import type { Shell } from "../../shell/shell.ts";
import { registerBillingHandlers } from "./billing.ts";
import { registerCalendarHandlers } from "./calendar.ts";
import { registerCompaniesHandlers } from "./companies.ts";
import { registerContactsHandlers } from "./contacts/index.ts";
import { registerDashboardHandlers } from "./dashboard/index.ts";
import { registerDataHandlers } from "./data/index.ts";
import { registerDealsHandlers } from "./deals.ts";
import { registerDesktopHandlers } from "./desktop.ts";
import { registerDocumentsHandlers } from "./documents.ts";
import { registerEmailHandlers } from "./email/index.ts";
import { type Endpoint, serveForwarded } from "./endpoint.ts";
import { registerFilesHandlers } from "./files.ts";
import { registerFrontdeskHandlers } from "./frontdesk.ts";
import { registerIdentityHandlers } from "./identity.ts";
import { registerImportHandlers } from "./import.ts";
import { registerOnboardingHandlers } from "./onboarding.ts";
import { registerPhoneHandlers } from "./phone/index.ts";
import { registerRecordsHandlers } from "./records/index.ts";
import { registerSettingsHandlers } from "./settings.ts";
import { registerTagsHandlers } from "./tags/index.ts";
import { registerTasksHandlers } from "./tasks/index.ts";
import { registerTextsHandlers } from "./texts/index.ts";

/** Call it once at start, when crm.db and the session are open. */
export function registerAllHandlers(endpoint: Endpoint, shell: Shell): void {
  serveForwarded(endpoint, contract);
  registerIdentityHandlers(endpoint, shell);
  registerOnboardingHandlers(endpoint);
  registerSettingsHandlers(endpoint);
  registerDesktopHandlers(endpoint, shell);
  registerDashboardHandlers(endpoint);
  registerRecordsHandlers(endpoint);
  registerContactsHandlers(endpoint);
  registerCompaniesHandlers(endpoint);
  registerDealsHandlers(endpoint);
  registerTasksHandlers(endpoint);
  registerCalendarHandlers(endpoint, shell);
  registerBillingHandlers(endpoint, shell);
  registerDocumentsHandlers(endpoint, shell);
  registerTagsHandlers(endpoint);
  registerTextsHandlers(endpoint);
  registerPhoneHandlers(endpoint, shell);
  registerFrontdeskHandlers(endpoint);
  registerFilesHandlers(endpoint, shell);
  registerImportHandlers(endpoint, shell);
  registerDataHandlers(endpoint, shell);
  registerEmailHandlers(endpoint, shell);
}
