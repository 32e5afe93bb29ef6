/** The state that the sidebar's sync line asks for. Records have no copy on this computer, so it never shows. */
import { type ReplicaSyncStatus, replicaSync } from "../../bridge/contract/desktop.ts";
import { type Endpoint, serve } from "./endpoint.ts";

const WITHOUT_REPLICA: ReplicaSyncStatus = { status: "offline", lastSyncAt: null, error: null };

export function registerReplicaSyncHandlers(endpoint: Endpoint): void {
  serve(endpoint, replicaSync, {
    status: () => WITHOUT_REPLICA,
    syncNow: () => WITHOUT_REPLICA,
  });
}
