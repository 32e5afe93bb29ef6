/** Both kinds of document, which are written, listed and shown alike. */
export type DocumentKind = "invoice" | "quote";

/** Where all of a kind stand. */
export const listOf = (kind: DocumentKind) => ({
  to: `/${kind}s`,
  label: kind === "invoice" ? "Invoices" : "Quotes",
});
