import type { Invoice } from "../../domain/api/billing/invoices.ts";
import type { Quote } from "../../domain/api/billing/quotes.ts";
import { invoiceStatusLabel, quoteStatusLabel } from "../../domain/invoices.ts";
import { StatusPill } from "../ui/pill.tsx";

type InvoiceState = Pick<Invoice, "status" | "due_date" | "sent_at">;

export function InvoiceStatus({ of }: { of: InvoiceState }) {
  const { label, tone } = invoiceStatusLabel(of);
  return <StatusPill tone={tone}>{label}</StatusPill>;
}

export function QuoteStatus({ of }: { of: Pick<Quote, "effective_status" | "valid_until"> }) {
  const { label, tone } = quoteStatusLabel(of);
  return <StatusPill tone={tone}>{label}</StatusPill>;
}
