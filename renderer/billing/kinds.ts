/** Invoices and quotes, which share their editor, lists and pages. */
export type DocumentKind = "invoice" | "quote";

/** The list of all documents of a kind. */
export const listOf = (kind: DocumentKind) => ({
  to: `/${kind}s`,
  label: kind === "invoice" ? "Invoices" : "Quotes",
});
