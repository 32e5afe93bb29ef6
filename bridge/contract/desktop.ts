/** Notifications, bug reports, versions and restarts. */
import { group, request } from "../operation.ts";

export interface BugReportRequest {
  kind: "bug" | "idea" | "question";
  page: string;
  description: string;
  email?: string;
  screenshot_base64?: string;
}

export interface SystemInfo {
  app_version: string;
  browser_version: string;
  platform: string;
  os_version: string;
  arch: string;
  db_size_bytes: number;
}

/** How users can reach the makers of the program. */
export interface MakersContact {
  takesReports: boolean;
  email: string | null;
  site: string | null;
}

export interface VersionCheckResult {
  hasUpdate: boolean;
  currentVersion: string;
  latestVersion: string;
  downloadUrl: string;
  releaseNotes: string;
}

/** Always "offline", because this computer has no copy of the records. */
export interface ReplicaSyncStatus {
  status: "offline" | "syncing" | "synced" | "error";
  lastSyncAt: string | null;
  error: string | null;
}

export const notify = group("notify", {
  incomingCall: request<(caller: string) => void>(),
  /** The name of the other party, or null after the call. During a call, the program doesn't quit. */
  inCall: request<(other: string | null) => void>(),
});

export const bug = group("bug", {
  systemInfo: request<() => SystemInfo>(),
  report: request<(report: BugReportRequest) => { ok: true } | { ok: false; message: string }>(),
  contact: request<() => MakersContact>(),
});

export const version = group("version", {
  check: request<() => VersionCheckResult>(),
});

/** What has changed since the program was started. */
export type RestartReason = "version" | "service";

export const restart = group("restart", {
  reason: request<() => RestartReason | null>(),
  /** Restarts the program with the settings of its last start. */
  begin: request<() => void>(),
});

export const replicaSync = group("turso", {
  status: request<() => ReplicaSyncStatus>({ channel: "turso:syncStatus" }),
  syncNow: request<() => ReplicaSyncStatus>(),
});
