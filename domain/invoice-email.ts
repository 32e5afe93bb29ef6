/** The default text of the email with an invoice. */

export const DEFAULT_INVOICE_EMAIL_SUBJECT =
  "Invoice {number} from {business} — {amount} due{due: by }";

export const DEFAULT_INVOICE_EMAIL_MESSAGE = `Hi {customer},

Here is invoice {number} for {amount}{due:, due by }. The full breakdown is below, and you can reply to this email if anything needs a second look.

Thanks,
{business}`;

const NAMES = ["number", "business", "customer", "amount", "due"] as const;
export const INVOICE_EMAIL_PLACEHOLDERS = NAMES.map((name) => `{${name}}`);

/**
 * Fills in the placeholders. Text after a colon appears only together with the value: "{due: by }" becomes " by May 2,
 * 2026" or nothing.
 */
export function fillInvoiceEmail(
  wording: string,
  values: Record<(typeof NAMES)[number], string | null>,
): string {
  return wording.replace(PLACEHOLDER, (_, name: (typeof NAMES)[number], words = "") =>
    values[name] ? words + values[name] : "",
  );
}

const PLACEHOLDER = new RegExp(`\\{(${NAMES.join("|")})(?::([^{}]*))?\\}`, "g");
