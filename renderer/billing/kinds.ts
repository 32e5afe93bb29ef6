import type { BilledDocument, ShownDraft } from "../../domain/api/billing/documents.ts";

/** Both kinds of document, which are written, listed and shown alike. */
export type DocumentKind = "invoice" | "quote";

/** What the user sees of it while they issue it. */
export const shownDraft = ({ updated_at, total }: BilledDocument): ShownDraft => ({
  updated_at,
  total_minor: total.minor,
});

/** Where all of a kind stand. */
export const listOf = (kind: DocumentKind) => ({
  to: `/${kind}s`,
  label: kind === "invoice" ? "Invoices" : "Quotes",
});
