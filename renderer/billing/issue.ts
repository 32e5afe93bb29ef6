/**
 * Issues a draft. First asks the user about missing prices, a deposit that is more than the invoice, and a date in the
 * past.
 */
import type { BilledDocument } from "../../domain/api/billing/documents.ts";
import type { Invoice } from "../../domain/api/billing/invoices.ts";
import type { Quote } from "../../domain/api/billing/quotes.ts";
import type { SavedItem } from "../../domain/api/billing/saved.ts";
import { datesForIssue } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { withCurrency } from "../../domain/papers.ts";
import { foldWords } from "../../domain/text.ts";
import { apiClient } from "../api/client.ts";
import { confirm, confirmWithChoice } from "../ui/confirm.ts";
import { formatDateText } from "../ui/dates.ts";
import { searchFor } from "../ui/search.ts";
import type { DocumentKind } from "./kinds.ts";

/** Returns null if the user cancels. */
export async function issueDraft(draft: Invoice | Quote): Promise<Invoice | Quote | null> {
  const unpriced = draft.lines.filter(({ unit_price }) => unit_price.minor === 0);
  const isMeant = await arePricesMeant({
    kind: "due_date" in draft ? "invoice" : "quote",
    totalMinor: draft.total.minor,
    unpriced: unpriced.map(({ name }) => name),
    // If they can't be loaded, the draft can still be issued.
    items: unpriced.length > 0 ? await apiClient.invoiceItems.list().catch(() => []) : [],
    cancelLabel: "Keep the draft",
  });
  return isMeant ? issuePriced(draft) : null;
}

/** Issues a draft whose prices the user has confirmed. */
export async function issuePriced(draft: Invoice | Quote): Promise<Invoice | Quote | null> {
  if (!("due_date" in draft)) return apiClient.quotes.issue(draft.id, shownDraft(draft));
  const { amount_paid, total } = draft;
  // The service refuses this, and says what to do.
  if (total.minor < 0) return apiClient.invoices.issue(draft.id, shownDraft(draft));
  if (amount_paid.minor > total.minor && !(await acceptsSurplus(draft))) return null;
  const today = datesForIssue(draft);
  if (!today) return apiClient.invoices.issue(draft.id, shownDraft(draft));
  const { ok, checked } = await askDate(draft, today);
  const issue_date = checked ? undefined : today.issue_date;
  return ok ? apiClient.invoices.issue(draft.id, { ...shownDraft(draft), issue_date }) : null;
}

interface Prices {
  kind: DocumentKind;
  totalMinor: number;
  /** The names of the lines without a price. */
  unpriced: readonly string[];
  items: readonly SavedItem[];
  cancelLabel: string;
}

/**
 * Asks the user about a price that seems to be missing. They may have typed it into the quantity, or typed the name of a
 * saved item without choosing the item. Once issued, such a document can't be corrected.
 */
export async function arePricesMeant(prices: Prices): Promise<boolean> {
  const { kind, totalMinor, unpriced, items, cancelLabel } = prices;
  // The service refuses such a document, whatever the answer is.
  if (totalMinor < 0) return true;
  const question = { confirmLabel: "Issue it", cancelLabel, danger: false };
  const fixed = "Once it is issued, its prices can't be changed.";
  if (totalMinor === 0) {
    return confirm({
      ...question,
      title: "Issue it without an amount?",
      body: `The total of this ${kind} is zero. ${fixed}`,
    });
  }
  const forgotten = findForgottenPrices(unpriced, items);
  if (forgotten.length === 0) return true;
  const lines = quoted(forgotten.map(({ name }) => name));
  const saved = quoted(forgotten.map(({ item }) => item.name));
  const reason =
    forgotten.length === 1
      ? `Your saved item ${saved} has a price, but this line has none.`
      : `Your saved items ${saved} have prices, but these lines have none.`;
  return confirm({
    ...question,
    title: `Issue it without a price for ${lines}?`,
    body: `${reason} ${fixed}`,
  });
}

const quoted = (names: string[]) =>
  new Intl.ListFormat("en").format([...new Set(names)].map((name) => `“${name}”`));

/** Lines without a price are remarks, unless a saved item is called that. */
export function findForgottenPrices(unpriced: readonly string[], items: readonly SavedItem[]) {
  const priced = items.filter(({ unit_price, prices }) =>
    [unit_price, ...prices.map((price) => price.unit_price)].some((price) => Number(price) > 0),
  );
  return unpriced.flatMap((name) => {
    // A remark may have only punctuation, which would match every item.
    const isCalledThat = foldWords(name) ? searchFor(name) : () => false;
    const item = priced.find((candidate) => isCalledThat([candidate.name]));
    return item ? [{ name, item }] : [];
  });
}

const shownDraft = ({ updated_at, total }: BilledDocument) => ({
  updated_at,
  total_minor: total.minor,
});

function acceptsSurplus(draft: Invoice): Promise<boolean> {
  const { amount_paid, total, currency } = draft;
  const paid = withCurrency(draft, amount_paid);
  const surplus = withCurrency(draft, moneyValue(amount_paid.minor - total.minor, currency));
  return confirm({
    title: "Issue it for less than was paid?",
    body: `The customer has paid ${paid} already, and this invoice is for ${withCurrency(draft, total)}. The next invoice won't take off the other ${surplus} by itself. Better bill at least ${paid} here.`,
    confirmLabel: "Issue it anyway",
    cancelLabel: "Keep the draft",
    danger: false,
  });
}

function askDate(draft: Invoice, today: { issue_date: string; due_date: string }) {
  const day = (date: string) => formatDateText(`${date}T00:00`);
  const why =
    draft.due_date < today.issue_date
      ? "it would be overdue at once"
      : "its tax would fall into that month";
  return confirmWithChoice({
    title: "Date this invoice today?",
    body: `The draft is dated ${day(draft.issue_date)}, so ${why}. Dated today, it is due on ${day(today.due_date)}.`,
    confirmLabel: "Issue invoice",
    danger: false,
    choice: {
      label: `Leave it dated ${day(draft.issue_date)}`,
      load: async () => ({ show: true }),
    },
  });
}
