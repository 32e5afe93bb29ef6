/** Data for the settings pages. */
import { type AccountFigures, db } from "../../../bridge/contract/data.ts";
import program from "../../../package.json" with { type: "json" };
import type { Shell } from "../../../shell/shell.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { cutOffWork, forgetCutOffWork } from "../../account/long-work.ts";
import { ownServiceFolder } from "../../account/service-process.ts";
import { resetAccount } from "../../io/backup.ts";
import { dbFilePath, dbFileSize } from "../../store/db.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerProgramHandlers(endpoint: Endpoint, shell: Shell): void {
  const handlers = {
    getPath: dbFilePath,
    getSize: dbFileSize,
    stats,
    appInfo: () => ({
      version: program.version,
      platform: process.platform,
      arch: process.arch,
      browser: shell.browserVersion,
      node: process.versions.node,
    }),
    reset: resetAccount,
    cutOffWork,
    forgetCutOffWork,
  };
  serve(endpoint, db, handlers, { logFailures: false });
}

async function stats(): Promise<AccountFigures> {
  const folder = ownServiceFolder();
  try {
    const { sms_messages, email_messages, ...counts } = await cloudDb.count(
      "contacts",
      "companies",
      "deals",
      "sms_messages",
      "email_messages",
    );
    return { ...counts, messages: sms_messages + email_messages, folder };
  } catch {
    return { contacts: 0, companies: 0, deals: 0, messages: 0, failed: true, folder };
  }
}
