/** Reads time entries as the screens show them. */
import type { InvoiceStatus } from "../../domain/api/billing/invoices.ts";
import type { TimeEntry } from "../../domain/api/time.ts";
import { fromMinorPreview } from "../../domain/money.ts";
import { contactName, joinCompanyName, joinContactName } from "../../domain/rows/sql.ts";
import type { Account } from "../core/store/account.ts";
import { type EntryRow, entryGone, secondsBetween } from "./entries.ts";

/** The duration in millionths of an hour, as invoices bill it. */
const HOURS = "((2000000 * e.duration_sec + 3600) / 7200)";
/** With halves of the smallest unit rounded up. Null while the timer runs, and without a rate. */
export const AMOUNT = `(e.rate_minor * (${HOURS} / 1000000)
  + (2 * e.rate_minor * (${HOURS} % 1000000) + 1000000) / 2000000)`;

/** Joins the deal `d`, contact `c` and company `o` of an entry `e`, but no deleted ones. */
export const CUSTOMERS = `
  LEFT JOIN deals d ON d.id = e.deal_id AND d.deleted_at IS NULL
  ${joinContactName("e.contact_id")} ${joinCompanyName("e.company_id")}`;

export const CONTACT_NAME = `nullif(${contactName("c")}, '')`;

interface EntryWithNames extends EntryRow {
  contact_name: string | null;
  company_name: string | null;
  deal_title: string | null;
  amount_minor: number | null;
  invoice_status: InvoiceStatus | null;
  invoice_number: string | null;
}

/** The condition is about `time_entries e`. */
export function loadTimeEntries(
  account: Account,
  condition: string,
  ...args: (string | number)[]
): TimeEntry[] {
  const rows = account.all<EntryWithNames>(
    `SELECT e.*, ${AMOUNT} AS amount_minor, ${CONTACT_NAME} AS contact_name, o.name AS company_name,
       d.title AS deal_title, i.status AS invoice_status, i.number AS invoice_number
     FROM time_entries e LEFT JOIN invoices i ON i.id = e.invoice_id ${CUSTOMERS}
     WHERE e.deleted_at IS NULL AND ${condition}`,
    ...args,
  );
  const now = account.now().toISOString();
  return rows.map((row) => toTimeEntry(row, now));
}

export function loadTimeEntry(account: Account, id: string): TimeEntry {
  const [entry] = loadTimeEntries(account, "e.id = ?", id);
  if (!entry) throw entryGone();
  return entry;
}

function toTimeEntry(row: EntryWithNames, now: string): TimeEntry {
  const { rate_minor, amount_minor, currency, duration_sec } = row;
  const money = (minor: number | null) =>
    minor === null ? null : fromMinorPreview(minor, currency);
  return {
    id: row.id,
    started_at: row.started_at,
    duration_sec: duration_sec ?? secondsBetween(row.started_at, now),
    running: duration_sec === null,
    away: row.away_from && row.away_to ? { from: row.away_from, to: row.away_to } : undefined,
    description: row.description,
    contact_id: row.contact_id,
    company_id: row.company_id,
    deal_id: row.deal_id,
    contact_name: row.contact_name,
    company_name: row.company_name,
    deal_title: row.deal_title,
    billable: row.is_billable === 1,
    rate: money(rate_minor),
    currency,
    amount: money(amount_minor),
    amount_minor,
    invoice_id: row.invoice_id,
    invoice_status: row.invoice_status,
    invoice_number: row.invoice_number,
  };
}
