/**
 * The fields of a payment besides its amount. The ledger, the receipt and the spreadsheet list follow from this table.
 * A new field also needs a migration in the service's `schema.ts`, and a label in both forms.
 */
import { type Field, keysOf, type Values } from "./table.ts";

export const PAYMENT_FIELDS = {
  method: { title: "Method", type: "name" },
  received_at: { title: "Received", type: "day" },
  /** The number of a credit note, or the checkout session of a card payment, which begins with "cs_". */
  reference: { title: "Reference", type: "line", maxLength: 200 },
} as const satisfies Record<string, Field & { title: string }>;

export type PaymentKey = keyof typeof PAYMENT_FIELDS;
export const PAYMENT_KEYS = keysOf(PAYMENT_FIELDS);

type Known = "method" | "received_at";
/** The fields that may be empty and that nothing else depends on. */
export type PaymentNotes = Omit<Values<typeof PAYMENT_FIELDS>, Known>;
const NOTE_KEYS = PAYMENT_KEYS.filter((key) => key !== "method" && key !== "received_at");

/** Returns the texts that people understand, so without the ids of Stripe. */
export const noteTexts = (payment: PaymentNotes): string[] =>
  NOTE_KEYS.map((key) => payment[key as keyof PaymentNotes] ?? "").filter(
    (text) => text && !/^(cs|re)_/.test(text),
  );
