/** What this computer and the account hold: backup, export, printed records. */
import type { BillingReportKind } from "../../domain/api/billing/reports.ts";
import type { RestoreReply } from "../../domain/api/data.ts";
import { group, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

export interface PasswordConfirmation {
  password: string;
  /** Of the authenticator, or a recovery code. */
  code?: string;
}

export type RestoreResult = IpcResult<RestoreReply & { mode: string }>;

export interface AccountFigures {
  contacts: number;
  companies: number;
  deals: number;
  /** Texts. */
  messages: number;
  /** They could not be counted. */
  failed?: boolean;
  /** Where on this computer the account's data lies; absent when a service elsewhere keeps it. */
  folder?: string;
}

export const exports = group("export", {
  /** All of a kind, or those named. Answers the path written, null, or "" when there is nothing to export. */
  csv: request<
    (kind: "contacts" | "companies" | "deals" | "tasks", ids?: string[]) => string | null
  >(),
  billingCsv: request<(list: "invoices" | "payments") => string | null>(),
  reportCsv: request<(kind: BillingReportKind, from?: string, to?: string) => string | null>(),
  /** The whole account. */
  json: request<() => string | null>(),
  /** What the last of these lacks, since the account's file is damaged, as a sentence; null when it is whole. */
  backupLacks: request<() => string | null>(),
  record: request<(kind: "contact" | "company" | "deal", id: string) => string | null>(),
});

export const db = group("db", {
  /** Of the file that this computer keeps. */
  getPath: request<() => string>(),
  getSize: request<() => number>(),
  stats: request<() => AccountFigures>(),
  appInfo:
    request<
      () => { version: string; platform: string; arch: string; browser: string; node: string }
    >(),
  reset: request<(confirmation: PasswordConfirmation) => IpcResult>(),
  /** What an end of the program cut off for this user, such as "importing people.csv", until it is forgotten. */
  cutOffWork: request<() => string[]>(),
  forgetCutOffWork: request<() => void>(),
});

export const pdf = group("pdf", {
  /** Both answer the path written, or null. */
  exportRecord: request<(kind: "contact" | "company" | "deal", id: string) => string | null>(),
  exportBulk: request<(kind: "contact" | "company" | "deal", ids: string[]) => string | null>(),
});
