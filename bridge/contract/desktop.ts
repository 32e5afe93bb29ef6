/** This computer: notices, bug reports, versions and the replica state. */
import { group, request } from "../operation.ts";

export interface BugReportRequest {
  kind: "bug" | "idea" | "question";
  /** The screen the user was on. */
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

/** How this copy reaches those who make or run it, as far as its settings tell. */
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

/** Every read asks the account service, so there is no replica to bring up to date: always "offline". */
export interface ReplicaSyncStatus {
  status: "offline" | "syncing" | "synced" | "error";
  lastSyncAt: string | null;
  error: string | null;
}

export const notify = group("notify", {
  incomingCall: request<(caller: string) => void>(),
  /** With whom the user speaks, so that neither closing the window nor quitting cuts them off; null afterwards. */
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

/** Why a further start differs from the program that is open. */
export type RestartReason = "version" | "service";

export const restart = group("restart", {
  reason: request<() => RestartReason | null>(),
  /** Ends the program, and starts it as it was last started. */
  begin: request<() => void>(),
});

export const replicaSync = group("turso", {
  status: request<() => ReplicaSyncStatus>({ channel: "turso:syncStatus" }),
  syncNow: request<() => ReplicaSyncStatus>(),
});
