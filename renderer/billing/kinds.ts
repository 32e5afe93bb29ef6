export type DocumentKind = "invoice" | "quote";

export const listOf = (kind: DocumentKind) => ({
  to: `/${kind}s`,
  label: kind === "invoice" ? "Invoices" : "Quotes",
});
