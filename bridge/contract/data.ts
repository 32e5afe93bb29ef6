/** Backups, exports, printed records, and figures about the stored data. */
import type { BillingReportKind } from "../../domain/api/billing/reports.ts";
import type { RestoreReply } from "../../domain/api/data.ts";
import type { Fractions } from "../../domain/csv.ts";
import { writesCommaFractions } from "../../domain/typed.ts";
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
  /** Texts and emails. */
  messages: number;
  failed?: boolean;
  /** The folder with the account's data. Missing if another computer stores it. */
  folder?: string;
}

/** The accountant's spreadsheet program reads fractions as this computer writes them. */
const usualFractions = (): Fractions => (writesCommaFractions() ? "comma" : "point");

export const exports = group("export", {
  /** Without ids, exports all. Returns the path, null if the user cancelled, or "" if there is nothing to export. */
  csv: request<
    (kind: "contacts" | "companies" | "deals" | "tasks", ids?: string[]) => string | null
  >(),
  billingCsv: request<(list: "invoices" | "payments", fractions?: Fractions) => string | null>({
    fill: (list, fractions = usualFractions()) => [list, fractions],
  }),
  reportCsv: request<
    (kind: BillingReportKind, from?: string, to?: string, fractions?: Fractions) => string | null
  >({
    fill: (kind, from = "", to = "", fractions = usualFractions()) => [kind, from, to, fractions],
  }),
  /** Exports the whole account. */
  json: request<() => string | null>(),
  /** Says in a sentence what the last backup by `json` lacks because of damage. Null if it is complete. */
  backupLacks: request<() => string | null>(),
  record: request<(kind: "contact" | "company" | "deal", id: string) => string | null>(),
});

export const db = group("db", {
  /** The path of `crm.db`. */
  getPath: request<() => string>(),
  getSize: request<() => number>(),
  stats: request<() => AccountFigures>(),
  appInfo:
    request<
      () => { version: string; platform: string; arch: string; browser: string; node: string }
    >(),
  reset: request<(confirmation: PasswordConfirmation) => IpcResult>(),
  /** Returns work that the end of the program interrupted, such as "importing people.csv". */
  cutOffWork: request<() => string[]>(),
  forgetCutOffWork: request<() => void>(),
});

export const pdf = group("pdf", {
  /** Both return the path, or null if the user cancelled. */
  exportRecord: request<(kind: "contact" | "company" | "deal", id: string) => string | null>(),
  exportBulk: request<(kind: "contact" | "company" | "deal", ids: string[]) => string | null>(),
});
