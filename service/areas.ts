/** Every area of the service, in the order in which their tables are made. */
import type { Area } from "./area.ts";
import { companyAccess, companySteps } from "./companies/schema.ts";
import { contacts } from "./contacts/index.ts";
import { dealAccess, dealSteps } from "./deals/schema.ts";
import { emailAccess, emailSteps } from "./email/schema.ts";
import { sqlProxy } from "./http/sql-proxy.ts";
import { identity } from "./identity/index.ts";
import { phoneAccess, phoneSteps } from "./phone/schema.ts";
import { settingAccess, settingSteps } from "./settings/schema.ts";
import { storeAccess, storeSteps } from "./store/schema.ts";
import { tagAccess, tagSteps } from "./tags/schema.ts";
import { taskAccess, taskSteps } from "./tasks/schema.ts";
import { textAccess, textSteps } from "./texts/schema.ts";

export const areas: Area[] = [
  { steps: storeSteps, access: storeAccess },
  { steps: settingSteps, access: settingAccess },
  identity,
  sqlProxy,
  contacts,
  { steps: companySteps, access: companyAccess },
  { steps: dealSteps, access: dealAccess },
  { steps: taskSteps, access: taskAccess },
  { steps: tagSteps, access: tagAccess },
  { steps: textSteps, access: textAccess },
  { steps: emailSteps, access: emailAccess },
  { steps: phoneSteps, access: phoneAccess },
];
