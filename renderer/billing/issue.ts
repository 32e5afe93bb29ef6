/** Issues a draft. First asks the user about a deposit that is more than the invoice, and about a date in the past. */
import type { BilledDocument } from "../../domain/api/billing/documents.ts";
import type { Invoice } from "../../domain/api/billing/invoices.ts";
import type { Quote } from "../../domain/api/billing/quotes.ts";
import { datesForIssue } from "../../domain/invoices.ts";
import { moneyValue } from "../../domain/money.ts";
import { withCurrency } from "../../domain/papers.ts";
import { apiClient } from "../api/client.ts";
import { confirm, confirmWithChoice } from "../ui/confirm.ts";
import { formatDateText } from "../ui/dates.ts";

/** Returns null if the user cancels. */
export async function issueDraft(draft: Invoice | Quote): Promise<Invoice | Quote | null> {
  if (!("due_date" in draft)) return apiClient.quotes.issue(draft.id, shownDraft(draft));
  if (draft.amount_paid.minor > draft.total.minor && !(await acceptsSurplus(draft))) return null;
  const today = datesForIssue(draft);
  if (!today) return apiClient.invoices.issue(draft.id, shownDraft(draft));
  const { ok, checked } = await askDate(draft, today);
  const issue_date = checked ? undefined : today.issue_date;
  return ok ? apiClient.invoices.issue(draft.id, { ...shownDraft(draft), issue_date }) : null;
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
