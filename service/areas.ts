/** Every area of the service, in the order in which their tables are made. */
import type { Area } from "./area.ts";
import { companyKind } from "./companies/companies.ts";
import { companies } from "./companies/index.ts";
import { contactKind } from "./contacts/contacts.ts";
import { contacts } from "./contacts/index.ts";
import { data } from "./data/index.ts";
import { dealKind } from "./deals/deals.ts";
import { deals } from "./deals/index.ts";
import { emailAccess, emailSteps } from "./email/schema.ts";
import { sqlProxy } from "./http/sql-proxy.ts";
import { identity } from "./identity/index.ts";
import { onboarding } from "./onboarding/index.ts";
import { phoneAccess, phoneSteps } from "./phone/schema.ts";
import { purging } from "./records/purge.ts";
import { settings } from "./settings/index.ts";
import { storeAccess, storeSteps } from "./store/schema.ts";
import { tags } from "./tags/index.ts";
import { tasks } from "./tasks/index.ts";
import { textAccess, textSteps } from "./texts/schema.ts";

export const areas: Area[] = [
  { steps: storeSteps, access: storeAccess },
  settings,
  identity,
  sqlProxy,
  contacts,
  companies,
  deals,
  tasks,
  tags,
  onboarding,
  { steps: textSteps, access: textAccess },
  { steps: emailSteps, access: emailAccess },
  { steps: phoneSteps, access: phoneAccess },
  data,
  purging([contactKind, companyKind, dealKind]),
];
