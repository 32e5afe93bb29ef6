/** The schemas of requests about invoices, quotes and credit notes. */
import { z } from "zod";
import { addDays, normalizeTaxRate } from "../../domain/invoices.ts";
import { parseDecimal } from "../../domain/money.ts";
import { count, name, prose, text, unused } from "../core/http/read.ts";
import { refuseField } from "../core/refusal.ts";
import { accountDay } from "../core/settings/zone.ts";
import type { Tx } from "../core/store/account.ts";

const MAX_LINES = 1_000;
const MAX_TAXES = 20;
const MAX_QUANTITY = 1e9;

export const currency = text(10)
  .trim()
  .toUpperCase()
  .regex(/^[A-Z]{3}$/, "is no currency such as CAD");

export const date = z.iso
  .date("is not a date such as 2027-03-08")
  .refine((day) => day >= "1990" && day < "2100", "has a year that can't be meant");

/** Refuses dates far in the future, because a mistyped year would keep the entry out of every report. */
export function assertNotAhead(tx: Tx, field: string, day: string): void {
  if (day > addDays(accountDay(tx), MAX_DAYS_AHEAD))
    throw refuseField(field, "is more than a year ahead");
}

const MAX_DAYS_AHEAD = 366;

/** The draft as the user saw it before issuing. Programs that don't show drafts leave it out. */
export const seenDraft = z.object({ updated_at: text(40), total_minor: z.int() }).partial();

/** A decimal number, kept as typed. */
export const amount = text(40)
  .trim()
  .refine((typed) => parseDecimal(typed), "is not an amount such as 1,234.50");

/** Turns an empty text into null. */
const optional = <S extends z.ZodType>(schema: S) =>
  z
    .union([z.literal(""), schema])
    .nullish()
    .transform((value) => value || null);

/** In percent. */
export const rate = text(40).transform((typed, context) => {
  const normal = normalizeTaxRate(typed);
  if (!normal) context.addIssue("is not a percentage from 0 to 100, such as 9.975");
  return normal;
});

/** The amount that one unit of the account's currency buys. */
export const exchangeRate = amount.refine(
  (typed) => (parseDecimal(typed)?.digits ?? 0n) > 0n,
  "is not above 0",
);

const id = text(100).nullish().default(null);
const taxIds = z.array(text(20)).max(MAX_TAXES);

const quantity = text(40)
  .trim()
  .transform((typed) => typed || "1")
  .refine((typed) => parseDecimal(typed), "is not a number such as 1.5")
  .refine(
    (typed) => Math.abs(Number(typed.replaceAll(",", ""))) <= MAX_QUANTITY,
    "is more than can be billed",
  );

const percentage = amount.refine(
  (typed) => Number(typed.replaceAll(",", "")) >= 0 && Number(typed.replaceAll(",", "")) <= 100,
  "is not a percentage from 0 to 100",
);

const billedLine = z
  .object({
    item_id: id,
    name: text(500).trim(),
    description: prose(),
    quantity,
    unit_price: optional(amount),
    tax_ids: taxIds,
    discount_percent: optional(percentage),
    discount_amount: optional(amount),
    time_entry_id: id,
  })
  .refine((line) => line.name || line.item_id, { path: ["name"], message: "is missing" });

const documentBody = z.object({
  request_id: text(100).optional(),
  updated_at: text(40).optional(),
  contact_id: id,
  company_id: id,
  currency,
  exchange_rate: exchangeRate.optional(),
  issue_date: date,
  notes: prose(),
  terms: prose(),
  taxes: z
    .array(
      z.object({ id: text(20).regex(/^t\d+$/, "is not one such as t1"), name: name(100), rate }),
    )
    .max(MAX_TAXES, `are more than ${MAX_TAXES}`)
    .refine((taxes) => new Set(taxes.map(({ id }) => id)).size === taxes.length, "name one twice"),
  lines: z.array(billedLine).max(MAX_LINES, `are more than ${MAX_LINES.toLocaleString("en")}`),
  charges: z
    .array(z.object({ label: name(200), amount, tax_ids: taxIds }))
    .max(MAX_LINES, `are more than ${MAX_LINES.toLocaleString("en")}`),
});

const yearOf = (day: string) => Number(day.slice(0, 4));

export const invoiceBody = documentBody
  .extend({ due_date: date, sync_time: unused })
  // A mistyped year, such as 2072, would keep the invoice from ever being late.
  .refine(({ issue_date, due_date }) => yearOf(due_date) - yearOf(issue_date) <= 5, {
    path: ["due_date"],
    message: "is years after the date of issue",
  })
  .refine(({ issue_date, due_date }) => due_date >= issue_date, {
    path: ["due_date"],
    message: "is before the date of issue",
  });

export const quoteBody = documentBody
  .extend({
    valid_until: date,
    deposit_percent: optional(percentage),
    deposit_amount: optional(amount),
  })
  .refine(({ issue_date, valid_until }) => valid_until >= issue_date, {
    path: ["valid_until"],
    message: "is before the date of issue",
  });

export const creditBody = z.object({
  request_id: text(100).optional(),
  amount,
  tax_ids: z.array(text(20)).max(100).optional(),
  tax_rate: z
    .union([z.literal("").transform(() => null), rate])
    .nullable()
    .default(null),
  reason: name(500),
});

/** The filters that all lists have. */
export const baseListQuery = z.object({
  q: text(200).optional(),
  contact_id: text(100).optional(),
  company_id: text(100).optional(),
  limit: count(200, 50),
  offset: count(1e9, 0),
});

export type QuoteBody = z.output<typeof quoteBody>;
export type DocumentBody = z.output<typeof documentBody>;
export type InvoiceBody = z.output<typeof invoiceBody>;
