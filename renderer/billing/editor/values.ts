/** What somebody fills in on an invoice or a quote, and how a draft fills it. */
import type {
  BilledDocument,
  InvoiceCharge,
  InvoiceTax,
} from "../../../domain/api/billing/documents.ts";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import type { TaxPreset } from "../../../domain/api/billing/settings.ts";
import { addDays, today } from "../../../domain/invoices.ts";
import { fromMinorPreview, type MoneyValue } from "../../../domain/money.ts";
import { withClearPoint } from "../../ui/decimal.ts";
import { namedTaxes } from "./taxes.ts";

export interface BilledRecord {
  kind: "contact" | "company";
  id: string;
  name: string;
}

export interface EditorValues {
  customer: BilledRecord | null;
  currency: string;
  /** Null: as the account's table has it. */
  exchangeRate: string | null;
  issueDate: string;
  /** Days. */
  terms: number;
  /** Null: as the terms have it. */
  dueDate: string | null;
  /** Of a quote. */
  validUntil: string;
  deposit: { kind: "none" | "percent" | "amount"; text: string };
  notes: string;
  conditions: string;
  taxes: InvoiceTax[];
  lines: EditorLine[];
  charges: EditorCharge[];
}

export interface EditorLine {
  key: string;
  /** The saved item that it was taken from. */
  item: string | null;
  name: string;
  description: string;
  quantity: string;
  /** Null: as its saved item or its time has it, in whatever currency is chosen. */
  price: string | null;
  discountPercent: string;
  /** Off the whole line, from a draft that was begun elsewhere. */
  discountAmount: string | null;
  /** The taxes that are switched off: a new one is charged at once. */
  untaxed: string[];
  timeEntry: string | null;
  /** What an hour of it costs, which says nothing in another currency. */
  timeRate?: { currency: string; price: string };
}

export interface EditorCharge {
  key: string;
  isDiscount: boolean;
  label: string;
  /** Without the minus of a discount. */
  amount: string;
  taxes: string[];
}

const newKey = () => Math.random().toString(36).slice(2);

/** With the quantity of a program, such as the 1.125 hours of a timer. */
export const newLine = ({ quantity = "1", ...fields }: Partial<EditorLine> = {}): EditorLine => ({
  key: newKey(),
  item: null,
  name: "",
  description: "",
  quantity: withClearPoint(quantity),
  price: "",
  discountPercent: "",
  discountAmount: null,
  untaxed: [],
  timeEntry: null,
  ...fields,
});

export const newCharge = (fields: Partial<EditorCharge> = {}): EditorCharge => ({
  key: newKey(),
  isDiscount: false,
  label: "",
  amount: "",
  taxes: [],
  ...fields,
});

/** Lines without a name are left out when it is saved. */
export const isNamed = ({ name, item }: EditorLine): boolean => Boolean(name.trim() || item);

export function newValues(usual: Partial<EditorValues> = {}, now = new Date()): EditorValues {
  return {
    customer: null,
    currency: "USD",
    exchangeRate: null,
    issueDate: today(now),
    terms: 30,
    dueDate: null,
    validUntil: addDays(today(now), 30),
    deposit: { kind: "none", text: "" },
    notes: "",
    conditions: "",
    taxes: [],
    lines: [newLine()],
    charges: [],
    ...usual,
  };
}

export const dueDateOf = ({ dueDate, issueDate, terms }: EditorValues): string =>
  dueDate ?? addDays(issueDate, terms);

/** A due date that was typed has terms, too; null where no terms say it. */
export function termsOf(values: EditorValues): number | null {
  const { days } = Temporal.PlainDate.from(values.issueDate).until(dueDateOf(values));
  return days >= 0 && days <= 365 ? days : null;
}

/** The same for the same draft, so that what differs was changed by somebody. */
export function valuesOf(draft: Invoice | Quote, presets: readonly TaxPreset[]): EditorValues {
  const { currency, lines, charges } = draft;
  const plain = ({ minor }: MoneyValue) => fromMinorPreview(minor, currency);
  const { taxes, carried } = taxesOf(draft, presets);
  return {
    ...newValues(),
    customer: customerOf(draft),
    currency,
    exchangeRate: draft.exchange_rate,
    issueDate: draft.issue_date,
    notes: draft.notes ?? "",
    conditions: draft.terms ?? "",
    ...("due_date" in draft
      ? { dueDate: draft.due_date }
      : { validUntil: draft.valid_until, deposit: depositOf(draft) }),
    taxes,
    lines:
      lines.length === 0
        ? [newLine({ key: "first" })]
        : lines.map((line, at) =>
            newLine({
              key: line.id,
              name: line.name,
              description: line.description ?? "",
              quantity: String(line.quantity),
              price: plain(line.unit_price),
              discountPercent: line.discount_percent ?? "",
              discountAmount:
                line.discount_amount && !line.discount_percent ? plain(line.discount_amount) : null,
              untaxed: taxes.flatMap(({ id }) => (carried[at]?.includes(id) ? [] : [id])),
              timeEntry: line.time_entry_id ?? null,
            }),
          ),
    charges: charges.map((charge, at) => ({
      key: charge.id,
      isDiscount: charge.amount.minor < 0,
      label: charge.label,
      amount: plain(charge.amount).replace("-", ""),
      taxes: carried[lines.length + at] ?? [],
    })),
  };
}

function customerOf({ contact_id, company_id, customer_name: name }: BilledDocument) {
  if (contact_id) return { kind: "contact" as const, id: contact_id, name };
  return company_id ? { kind: "company" as const, id: company_id, name } : null;
}

/** With the taxes that each line and then each charge carries. */
function taxesOf({ taxes, lines, charges }: BilledDocument, presets: readonly TaxPreset[]) {
  if (!taxes) return namedTaxes([...lines, ...charges], presets);
  const all = taxes.map(({ id }) => id);
  return {
    taxes,
    carried: [
      ...lines.map(({ tax_ids }) => tax_ids ?? all),
      ...charges.map(({ tax_ids }: InvoiceCharge) => tax_ids ?? []),
    ],
  };
}

function depositOf({ deposit_percent, deposit_amount, currency }: Quote): EditorValues["deposit"] {
  if (deposit_percent) return { kind: "percent", text: deposit_percent };
  if (!deposit_amount) return { kind: "none", text: "" };
  return { kind: "amount", text: fromMinorPreview(deposit_amount.minor, currency) };
}
