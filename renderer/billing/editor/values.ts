/**
 * The values of the editor, and how they are read from a draft. Unsaved values are kept by these names, so don't rename
 * the fields.
 */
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
  /** Null means the rate from the account's table. */
  exchangeRate: string | null;
  issueDate: string;
  /** The number of days to pay. The text of the terms is in `conditions`. */
  terms: number;
  /** Null means that the date follows from `terms`. */
  dueDate: string | null;
  /** Only for quotes. */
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
  /** The id of the saved item from which the line was made. */
  item: string | null;
  name: string;
  description: string;
  quantity: string;
  /** Null means the price of the saved item or the worked time, in the chosen currency. */
  price: string | null;
  discountPercent: string;
  /** Taken off the whole line. Comes only from drafts that were made in another program. */
  discountAmount: string | null;
  /** The ids of taxes that the line doesn't carry. So a new tax applies to all lines at once. */
  untaxed: string[];
  timeEntry: string | null;
  /** The price of an hour of this time. It isn't converted to other currencies. */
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

/**
 * The quantity may come from a program, such as the 1.125 hours of a timer. Its point is written so that nobody reads
 * it as 1,125.
 */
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

/** Lines without a name aren't saved. */
export const isNamed = ({ name, item }: EditorLine): boolean => Boolean(name.trim() || item);

export function newValues(fields: Partial<EditorValues> = {}, now = new Date()): EditorValues {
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
    ...fields,
  };
}

export const dueDateOf = ({ dueDate, issueDate, terms }: EditorValues): string =>
  dueDate ?? addDays(issueDate, terms);

/**
 * Returns the days from the issue date to the due date, also if the due date was typed. Returns null if no terms fit.
 */
export function paymentDaysOf(values: EditorValues): number | null {
  const { days } = Temporal.PlainDate.from(values.issueDate).until(dueDateOf(values));
  return days >= 0 && days <= 365 ? days : null;
}

/** Returns the same values for the same draft, so that every difference is a change by a user. */
export function valuesOf(draft: Invoice | Quote, presets: readonly TaxPreset[]): EditorValues {
  const { currency, lines, charges } = draft;
  const plain = ({ minor }: MoneyValue) => fromMinorPreview(minor, currency);
  const { taxes, carried } = taxesOf(draft, presets);
  // Not `...newValues()`, because a field that is missing here would be emptied by the next edit.
  const { terms, dueDate, validUntil, deposit } = newValues();
  return {
    terms,
    dueDate,
    validUntil,
    deposit,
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

/** Also returns which taxes each line, and then each charge, carries. */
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
