/** All areas of the service, in the order in which their tables are created. */
import { admin } from "./admin/index.ts";
import { billing } from "./billing/index.ts";
import { calendar } from "./calendar/index.ts";
import { campaigns } from "./campaigns/index.ts";
import { companies } from "./companies/index.ts";
import { connections } from "./connections/index.ts";
import { contacts } from "./contacts/index.ts";
import type { Area } from "./core/area.ts";
import { files } from "./core/files/index.ts";
import { guests } from "./core/guests/index.ts";
import { sqlProxy } from "./core/http/sql-proxy.ts";
import { testInbound } from "./core/http/test-inbound.ts";
import { identity } from "./core/identity/index.ts";
import { deletions } from "./core/records/deletions.ts";
import { purging } from "./core/records/purge.ts";
import { settings } from "./core/settings/index.ts";
import { storeMigrations, storeTables } from "./core/store/schema.ts";
import { dashboard } from "./dashboard/index.ts";
import { data } from "./data/index.ts";
import { deals } from "./deals/index.ts";
import { documents } from "./documents/index.ts";
import { email } from "./email/index.ts";
import { receiveTestEmail } from "./email/test-inbound.ts";
import { frontdesk } from "./frontdesk/index.ts";
import { imports } from "./import/index.ts";
import { onboarding } from "./onboarding/index.ts";
import { receiveTestCall } from "./phone/calls/test-call.ts";
import { phone } from "./phone/index.ts";
import { tags } from "./tags/index.ts";
import { tasks } from "./tasks/index.ts";
import { texts } from "./texts/index.ts";
import { receiveTestText } from "./texts/receiving.ts";
import { timeTracking } from "./time/index.ts";
import { workflows } from "./workflows/index.ts";

export const areas: Area[] = [
  { migrations: storeMigrations, tables: storeTables },
  settings,
  identity,
  guests,
  sqlProxy,
  contacts,
  companies,
  deals,
  tasks,
  tags,
  calendar,
  billing,
  timeTracking,
  files,
  onboarding,
  dashboard,
  texts,
  email,
  campaigns,
  documents,
  phone,
  frontdesk,
  workflows,
  connections,
  data,
  imports,
  purging,
  deletions,
  admin,
  testInbound({ text: receiveTestText, email: receiveTestEmail, call: receiveTestCall }),
];
