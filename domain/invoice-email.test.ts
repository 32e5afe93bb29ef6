import { expect, test } from "vitest";
import { DEFAULT_INVOICE_EMAIL_SUBJECT, fillInvoiceEmail } from "./invoice-email.ts";

const values = {
  number: "INV-0042",
  business: "{due} & Sons",
  customer: "Ada",
  amount: "CAD 90.00",
  due: "May 2, 2026",
};

test("the subject names the due date if there is one, and braces in a name are no placeholder", () => {
  const fill = (due: string | null) =>
    fillInvoiceEmail(DEFAULT_INVOICE_EMAIL_SUBJECT, { ...values, due });
  expect(fill(values.due)).toBe(
    "Invoice INV-0042 from {due} & Sons — CAD 90.00 due by May 2, 2026",
  );
  expect(fill(null)).toBe("Invoice INV-0042 from {due} & Sons — CAD 90.00 due");
  expect(fillInvoiceEmail("{Number} {due:{x}}", values)).toBe("{Number} {due:{x}}");
});
