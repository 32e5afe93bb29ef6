/** Backups, exports, printed records, and figures about the stored data. */
import type { BillingReportKind } from "../../domain/api/billing/reports.ts";
import type { RestoreReply } from "../../domain/api/data.ts";
import { group, request } from "../operation.ts";
import type { IpcResult } from "../result.ts";

export interface PasswordConfirmation {
  password: string;
  /** A code of the authenticator, or a recovery code. */
  code?: string;
}

export type RestoreResult = IpcResult<RestoreReply & { mode: string }>;

export interface AccountFigures {
  contacts: number;
  companies: number;
  deals: number;
  /** Texts. */
  messages: number;
  /** The records could not be counted. */
  failed?: boolean;
  /** The folder of the account's data on this computer. Missing if a service elsewhere stores the data. */
  folder?: string;
}

export const exports = group("export", {
  /**
   * Exports the records with these ids, or all of the kind. Returns the path of the file, null if the user cancelled,
   * or "" if there is nothing to export.
   */
  csv: request<
    (kind: "contacts" | "companies" | "deals" | "tasks", ids?: string[]) => string | null
  >(),
  billingCsv: request<(list: "invoices" | "payments") => string | null>(),
  reportCsv: request<(kind: BillingReportKind, from?: string, to?: string) => string | null>(),
  /** Exports the whole account. */
  json: request<() => string | null>(),
  /**
   * Says in a sentence what is missing in the last export by `json`, because the account's file is damaged. Null if
   * nothing is missing.
   */
  backupLacks: request<() => string | null>(),
  record: request<(kind: "contact" | "company" | "deal", id: string) => string | null>(),
});

export const db = group("db", {
  /** The path of `crm.db`, the file with the settings of this computer. */
  getPath: request<() => string>(),
  getSize: request<() => number>(),
  stats: request<() => AccountFigures>(),
  appInfo:
    request<
      () => { version: string; platform: string; arch: string; browser: string; node: string }
    >(),
  reset: request<(confirmation: PasswordConfirmation) => IpcResult>(),
  /**
   * Returns long work of this user that stopped because the program ended, such as "importing people.csv". It is
   * returned until `forgetCutOffWork` is called.
   */
  cutOffWork: request<() => string[]>(),
  forgetCutOffWork: request<() => void>(),
});

export const pdf = group("pdf", {
  /** Both operations return the path of the file, or null if the user cancelled. */
  exportRecord: request<(kind: "contact" | "company" | "deal", id: string) => string | null>(),
  exportBulk: request<(kind: "contact" | "company" | "deal", ids: string[]) => string | null>(),
});
