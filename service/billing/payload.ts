/** What makes an invoice, a quote or a credit note, and what their lists ask. */
import { z } from "zod";
import { addDays, normalizeTaxRate } from "../../domain/invoices.ts";
import { parseDecimal } from "../../domain/money.ts";
import { count, name, prose, text, unused } from "../ground/http/read.ts";
import { faulty } from "../ground/refusal.ts";
import { accountDay } from "../ground/settings/zone.ts";
import type { Tx } from "../ground/store/account.ts";

const MOST_LINES = 1_000;
const MOST_TAXES = 20;
const MOST_OF_ONE = 1e9;

export const currency = text(10)
  .trim()
  .toUpperCase()
  .regex(/^[A-Z]{3}$/, "is no currency such as CAD");

export const date = z.iso
  .date("is not a date such as 2027-03-08")
  .refine((day) => day >= "1990" && day < "2100", "has a year that can't be meant");

/** What has happened, or does so soon: a year typed wrong would keep it out of every report. */
export function assertNotAhead(tx: Tx, field: string, day: string): void {
  if (day > addDays(accountDay(tx), A_YEAR)) throw faulty(field, "is more than a year ahead");
}

const A_YEAR = 366;

/** Of the draft that is to be issued. Programs that show none leave it out. */
export const shownDraft = z.object({ updated_at: text(40), total_minor: z.int() }).partial();

/** Decimal text, kept as typed. */
export const amount = text(40)
  .trim()
  .refine((typed) => parseDecimal(typed), "is not an amount such as 1,234.50");

/** Empty texts are none. */
const optional = <S extends z.ZodType>(schema: S) =>
  z
    .union([z.literal(""), schema])
    .nullish()
    .transform((value) => value || null);

/** Percent. */
export const rate = text(40).transform((typed, context) => {
  const normal = normalizeTaxRate(typed);
  if (!normal) context.addIssue("is not a percentage from 0 to 100, such as 9.975");
  return normal;
});

/** What one unit of the account's own currency buys. */
export const exchangeRate = amount.refine(
  (typed) => (parseDecimal(typed)?.digits ?? 0n) > 0n,
  "is not above 0",
);

const id = text(100).nullish().default(null);
const taxIds = z.array(text(20)).max(MOST_TAXES);

const quantity = text(40)
  .trim()
  .transform((typed) => typed || "1")
  .refine((typed) => parseDecimal(typed), "is not a number such as 1.5")
  .refine(
    (typed) => Math.abs(Number(typed.replaceAll(",", ""))) <= MOST_OF_ONE,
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
  .refine((one) => one.name || one.item_id, { path: ["name"], message: "is missing" });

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
    .max(MOST_TAXES, `are more than ${MOST_TAXES}`)
    .refine((taxes) => new Set(taxes.map(({ id }) => id)).size === taxes.length, "name one twice"),
  lines: z.array(billedLine).max(MOST_LINES, `are more than ${MOST_LINES.toLocaleString("en")}`),
  charges: z
    .array(z.object({ label: name(200), amount, tax_ids: taxIds }))
    .max(MOST_LINES, `are more than ${MOST_LINES.toLocaleString("en")}`),
});

const yearOf = (day: string) => Number(day.slice(0, 4));

export const invoiceBody = documentBody
  .extend({ due_date: date, sync_time: unused })
  // One that is due in 2072 would never be late.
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

/** Whose documents, and which part of the list. */
export const anyList = z.object({
  q: text(200).optional(),
  contact_id: text(100).optional(),
  company_id: text(100).optional(),
  limit: count(200, 50),
  offset: count(1e9, 0),
});

export type QuoteBody = z.output<typeof quoteBody>;
export type DocumentBody = z.output<typeof documentBody>;
export type InvoiceBody = z.output<typeof invoiceBody>;
