import { type ReplicaSyncStatus, replicaSync } from "../../bridge/contract/desktop.ts";
import type { Shell } from "../../shell/shell.ts";
import { registerBugReportHandlers } from "../app/bug-report.ts";
import { registerVersionHandlers } from "../app/version-check.ts";
import { type Endpoint, serve } from "./endpoint.ts";

/** This computer has no copy of the records. */
const WITHOUT_REPLICA: ReplicaSyncStatus = { status: "offline", lastSyncAt: null, error: null };

export function registerDesktopHandlers(endpoint: Endpoint, shell: Shell): void {
  registerBugReportHandlers(endpoint, shell);
  registerVersionHandlers(endpoint);
  serve(endpoint, replicaSync, {
    status: () => WITHOUT_REPLICA,
    syncNow: () => WITHOUT_REPLICA,
  });
}
