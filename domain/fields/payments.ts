/**
 * What is told of a payment besides its amount. Its forms, the ledger, the receipt and the list for a spreadsheet follow
 * from these lines. A new one takes a step in the service's `schema.ts`, and both forms ask for its label.
 */
import { type Field, keysOf, type Values } from "./table.ts";

export const PAYMENT_FIELDS = {
  method: { title: "Method", type: "name" },
  received_at: { title: "Received", type: "day" },
  /** The number of a credit note; the session of a card payment through Stripe, which begins with "cs_". */
  reference: { title: "Reference", type: "line", longest: 200 },
} as const satisfies Record<string, Field & { title: string }>;

export type PaymentKey = keyof typeof PAYMENT_FIELDS;
export const PAYMENT_KEYS = keysOf(PAYMENT_FIELDS);

type Known = "method" | "received_at";
/** Those that may be blank, and nothing depends on. */
export type PaymentNotes = Omit<Values<typeof PAYMENT_FIELDS>, Known>;
const NOTES = PAYMENT_KEYS.filter((key) => key !== "method" && key !== "received_at");

/** Their texts, but for what only Stripe understands. */
export const notesOf = (payment: PaymentNotes): string[] =>
  NOTES.map((key) => payment[key as keyof PaymentNotes] ?? "").filter(
    (text) => text && !/^(cs|re)_/.test(text),
  );
