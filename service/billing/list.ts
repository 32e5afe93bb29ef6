/** Lists of invoices with their sums and counts, also of 20,000. */
import type { DocumentFilter } from "../../domain/api/billing/documents.ts";
import type { InvoiceFilter, InvoicesReply } from "../../domain/api/billing/invoices.ts";
import { CONTACTS_NAMED } from "../../domain/rows/contacts.ts";
import { foldText } from "../../domain/text.ts";
import { accountDay } from "../ground/settings/zone.ts";
import type { Account } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { invoiceOf } from "./invoices.ts";
import { type DocumentFields, type RowOf, readRow, type StoredInvoice } from "./rows.ts";

type Filter = InvoiceFilter & { limit: number; offset: number };
export type Condition = [sql: string, ...args: string[]];

export function listInvoices(account: Account, filter: Filter): InvoicesReply {
  const customer = customerIs(filter);
  const order = filter.due_first
    ? "i.due_date, i.rowid"
    : filter.changed_first
      ? "i.updated_at DESC, i.rowid"
      : NEWEST;
  const conditions = [customer, ...conditionsOf(filter)];
  const { documents, total } = pageOf<StoredInvoice>(
    account,
    "invoices",
    conditions,
    filter,
    order,
  );
  return {
    invoices: documents.map((invoice) => invoiceOf(account, invoice)),
    total,
    ...sumsOf(account, customer),
  };
}

const NEWEST = "i.issue_date DESC, i.created_at DESC";

/** Some, usually the newest first, and how many there are in all. Conditions name the documents `i`. */
export function pageOf<Document extends DocumentFields>(
  db: Db,
  table: "invoices" | "quotes",
  conditions: Condition[],
  { limit, offset }: Pick<Filter, "limit" | "offset">,
  order = NEWEST,
): { documents: Document[]; total: number } {
  const [condition, ...args] = all(conditions);
  const found = `SELECT i.rowid AS place FROM ${table} i WHERE i.deleted_at IS NULL AND ${condition}`;
  // The page is found in an index; only its own records are read.
  const rows = db.all<RowOf<Document>>(
    `SELECT i.* FROM ${table} i JOIN (${found} ORDER BY ${order} LIMIT ? OFFSET ?) ON i.rowid = place
     ORDER BY ${order}`,
    ...args,
    limit,
    offset,
  );
  const documents = rows.map((row) => readRow(row));
  if (offset === 0 && documents.length < limit) return { documents, total: documents.length };
  // Without an order, SQLite takes an index that lacks what is searched.
  const count = `SELECT count(*) AS n FROM (${found} ORDER BY ${NEWEST} LIMIT -1)`;
  return { documents, total: db.get<{ n: number }>(count, ...args)?.n ?? 0 };
}

/** The plus keeps SQLite from an index by status: it would read and sort all that it finds there for one page. */
const STATUS = "+i.status";
const OPEN = `i.balance_minor > 0 AND ${STATUS} IN ('issued', 'partially_paid')`;

function conditionsOf({ q, status, outstanding }: Filter): Condition[] {
  return [
    ...textIs(q),
    ...(status ? [[`${STATUS} = ?`, status] as Condition] : []),
    ...(outstanding ? [[OPEN] as Condition] : []),
  ];
}

/** What was typed to find a document, if anything: part of its own words, or of its customer's present name. */
export function textIs(typed: string | undefined): Condition[] {
  const text = foldText(typed?.trim());
  return text ? [[FOUND, text, text, text]] : [];
}

const FOUND = `(instr(i.searchable_text, ?)
  OR i.contact_id IN (${CONTACTS_NAMED})
  OR i.company_id IN (SELECT id FROM companies WHERE deleted_at IS NULL AND instr(searchable_text, ?)))`;

/** Whom a list is about. */
export function customerIs({ contact_id, company_id }: DocumentFilter): Condition {
  return all([
    ...(contact_id ? [["i.contact_id = ?", contact_id] as Condition] : []),
    ...(company_id ? [["i.company_id = ?", company_id] as Condition] : []),
  ]);
}

const all = (conditions: Condition[]): Condition => [
  ["TRUE", ...conditions.map(([sql]) => sql)].join(" AND "),
  ...conditions.flatMap(([, ...args]) => args),
];

interface Part {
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
  const parts = account.all<Part>(
    `SELECT i.status, i.currency, count(*) AS count, sum(${OPEN}) AS open,
       sum(iif(${OPEN}, i.balance_minor, 0)) AS owed, sum(${OPEN} AND i.due_date < ?) AS late
     FROM invoices i WHERE i.deleted_at IS NULL AND ${condition} GROUP BY i.status, i.currency`,
    accountDay(account),
    ...args,
  );
  const sum = (name: "count" | "open", some = parts) =>
    some.reduce((total, part) => total + part[name], 0);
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

function byCurrency(parts: Part[], name: "owed" | "late"): Record<string, number> {
  const sums: Record<string, number> = {};
  for (const part of parts) {
    if (part[name] > 0) sums[part.currency] = (sums[part.currency] ?? 0) + part[name];
  }
  return sums;
}
