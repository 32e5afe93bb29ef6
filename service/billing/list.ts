/** Lists invoices with their sums and counts. Has to be fast for 20,000 invoices, too. */
import type { DocumentFilter } from "../../domain/api/billing/documents.ts";
import type { InvoiceFilter, InvoicesReply } from "../../domain/api/billing/invoices.ts";
import { CONTACTS_WITH_TEXT } from "../../domain/rows/contacts.ts";
import { foldText } from "../../domain/text.ts";
import { accountDay } from "../core/settings/zone.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { toInvoice } from "./invoices.ts";
import { type DocumentFields, type RowOf, readRow, type StoredInvoice } from "./rows.ts";

type Filter = InvoiceFilter & { limit: number; offset: number };
export type Condition = [sql: string, ...args: string[]];

export function listInvoices(account: Account, filter: Filter): InvoicesReply {
  const customer = customerCondition(filter);
  const order = filter.due_first
    ? "i.due_date, i.rowid"
    : filter.changed_first
      ? "i.updated_at DESC, i.rowid"
      : NEWEST;
  const conditions = [customer, ...conditionsOf(filter)];
  const { documents, total } = findPage<StoredInvoice>(
    account,
    "invoices",
    conditions,
    filter,
    order,
  );
  return {
    invoices: documents.map((invoice) => toInvoice(account, invoice)),
    total,
    ...sumsOf(account, customer),
  };
}

const NEWEST = "i.issue_date DESC, i.created_at DESC";

/** Returns a page of documents, usually the newest first, and their total number. Conditions call the table `i`. */
export function findPage<Document extends DocumentFields>(
  db: Db,
  table: "invoices" | "quotes",
  conditions: Condition[],
  { limit, offset }: Pick<Filter, "limit" | "offset">,
  order = NEWEST,
): { documents: Document[]; total: number } {
  const [condition, ...args] = joinConditions(conditions);
  const found = `SELECT i.rowid AS place FROM ${table} i WHERE i.deleted_at IS NULL AND ${condition}`;
  // The inner query needs only an index. Whole rows are read just for this page.
  const rows = db.all<RowOf<Document>>(
    `SELECT i.* FROM ${table} i JOIN (${found} ORDER BY ${order} LIMIT ? OFFSET ?) ON i.rowid = place
     ORDER BY ${order}`,
    ...args,
    limit,
    offset,
  );
  const documents = rows.map((row) => readRow(row));
  if (offset === 0 && documents.length < limit) return { documents, total: documents.length };
  // The order makes SQLite choose the index that has all searched columns.
  const count = `SELECT count(*) AS n FROM (${found} ORDER BY ${NEWEST} LIMIT -1)`;
  return { documents, total: db.get<{ n: number }>(count, ...args)?.n ?? 0 };
}

/**
 * The plus keeps SQLite from using an index by status, because it would read and sort all rows with that status for one
 * page.
 */
const STATUS = "+i.status";
const IS_OPEN = `i.balance_minor > 0 AND ${STATUS} IN ('issued', 'partially_paid')`;

function conditionsOf({ q, status, outstanding }: Filter): Condition[] {
  return [
    ...textConditions(q),
    ...(status ? [[`${STATUS} = ?`, status] as Condition] : []),
    ...(outstanding ? [[IS_OPEN] as Condition] : []),
  ];
}

/** Returns a condition that finds the text in the document, or in its customer's present name. */
export function textConditions(typed: string | undefined): Condition[] {
  const text = foldText(typed?.trim());
  return text ? [[MATCHES_TEXT, text, text, text]] : [];
}

const MATCHES_TEXT = `(instr(i.searchable_text, ?)
  OR i.contact_id IN (${CONTACTS_WITH_TEXT})
  OR i.company_id IN (SELECT id FROM companies WHERE deleted_at IS NULL AND instr(searchable_text, ?)))`;

export function customerCondition({ contact_id, company_id }: DocumentFilter): Condition {
  return joinConditions([
    ...(contact_id ? [["i.contact_id = ?", contact_id] as Condition] : []),
    ...(company_id ? [["i.company_id = ?", company_id] as Condition] : []),
  ]);
}

const joinConditions = (conditions: Condition[]): Condition => [
  ["TRUE", ...conditions.map(([sql]) => sql)].join(" AND "),
  ...conditions.flatMap(([, ...args]) => args),
];

interface StatusSums {
  status: string;
  currency: string;
  count: number;
  open: number;
  owed: number;
  late: number;
}

function sumsOf(
  account: Account,
  [condition, ...args]: Condition,
): Pick<InvoicesReply, "outstanding" | "overdue_by_currency" | "status_totals"> {
  const parts = account.all<StatusSums>(
    `SELECT i.status, i.currency, count(*) AS count, sum(${IS_OPEN}) AS open,
       sum(iif(${IS_OPEN}, i.balance_minor, 0)) AS owed, sum(${IS_OPEN} AND i.due_date < ?) AS late
     FROM invoices i WHERE i.deleted_at IS NULL AND ${condition} GROUP BY i.status, i.currency`,
    accountDay(account),
    ...args,
  );
  const sum = (name: "count" | "open", rows = parts) =>
    rows.reduce((total, part) => total + part[name], 0);
  const countOf = (status: string) =>
    sum(
      "count",
      parts.filter((part) => part.status === status),
    );
  return {
    outstanding: byCurrency(parts, "owed"),
    overdue_by_currency: byCurrency(parts, "late"),
    status_totals: {
      outstanding: sum("open"),
      all: sum("count"),
      draft: countOf("draft"),
      paid: countOf("paid"),
    },
  };
}

function byCurrency(parts: StatusSums[], name: "owed" | "late"): Record<string, number> {
  const sums: Record<string, number> = {};
  for (const part of parts) {
    if (part[name] > 0) sums[part.currency] = (sums[part.currency] ?? 0) + part[name];
  }
  return sums;
}
