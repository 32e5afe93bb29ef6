import { expect, test } from "vitest";
import {
  addDays,
  datesForIssue,
  daysLate,
  invoiceStatusLabel,
  lineTaxLabel,
  normalizeTaxRate,
  quoteStatusLabel,
  refundAmountFromPrompt,
  settledSplit,
  termsDayOptions,
} from "./invoices.ts";

/** The first minutes after a night with one hour less. */
const now = new Date(2026, 2, 9, 0, 30);

test.each([
  ["2026-03-09", "issued", null],
  ["2026-03-08", "issued", 1],
  ["2026-02-25T05:00:00Z", "issued", 12],
  ["2026-02-25", "paid", null],
  ["soon", "issued", null],
  [null, "issued", null],
])("due %j and %s: %j days late", (due, status, days) => {
  expect(daysLate(due, status, now)).toBe(days);
});

test.each([
  [{ status: "partially_paid", due_date: "2026-03-08" }, "1 day late", "danger"],
  [{ status: "partially_paid", due_date: "2026-04-01" }, "Part paid", "warning"],
  [{ status: "issued", sent_at: null }, "Not sent", "warning"],
  [{ status: "issued", sent_at: "2026-03-01" }, "Sent", "neutral"],
  [{ status: "void", due_date: "2026-01-01" }, "Void", "neutral"],
])("%j is labelled %s", (invoice, label, tone) => {
  expect(invoiceStatusLabel(invoice, now)).toEqual({ label, tone });
});

test.each([
  ["open", "2026-03-13", "Open", "neutral"],
  ["open", "2026-03-12", "3d left", "warning"],
  ["open", "2026-03-09", "Expires today", "warning"],
  ["expired", "2026-03-08", "Expired", "danger"],
  ["accepted", "2026-03-09", "Accepted", "success"],
])("a quote that is %s until %s is labelled %s", (effective_status, valid_until, label, tone) => {
  expect(quoteStatusLabel({ effective_status, valid_until }, now)).toEqual({ label, tone });
});

test("unusual terms are added to the common ones", () => {
  expect(termsDayOptions(21)).toEqual([0, 7, 14, 15, 21, 30, 45, 60, 90]);
  for (const terms of [30, 400, -1, 2.5, null]) expect(termsDayOptions(terms)).toHaveLength(8);
});

test("days are added with the calendar", () => {
  expect(addDays("2028-02-28", 1)).toBe("2028-02-29");
  expect(addDays("soon", 1)).toBe("soon");
});

test.each([
  ["2027-03-20", "2027-04-19", "2027-04-02", { issue_date: "2027-04-02", due_date: "2027-05-02" }],
  ["2027-04-01", "2027-04-08", "2027-04-09", { issue_date: "2027-04-09", due_date: "2027-04-16" }],
  ["2027-04-01", "2027-04-15", "2027-04-02", null],
  ["2027-05-01", "2027-05-15", "2027-04-02", null],
])("a draft of %s, due %s, is issued on %s as of %j", (issue_date, due_date, day, dates) => {
  expect(datesForIssue({ issue_date, due_date }, day)).toEqual(dates);
});

test("a line names its taxes", () => {
  const taxes = [
    { id: "1", name: "GST", rate: "5" },
    { id: "2", name: "PST", rate: "7" },
  ];
  expect(lineTaxLabel({ taxes }, { tax_ids: ["2", "1"] })).toBe("Taxed: GST + PST");
  expect(lineTaxLabel({ taxes }, { tax_ids: [], tax_rate: "13" })).toBeNull();
  expect(lineTaxLabel({ taxes: [] }, { tax_rate: "13" })).toBe("Taxed at 13%");
  // In Germany, for example, both rates have one name.
  const sameName = taxes.map((tax) => ({ ...tax, name: "VAT" }));
  expect(lineTaxLabel({ taxes: sameName }, { tax_ids: ["2"] })).toBe("Taxed: 7% VAT");
});

test("credit notes are separated from received money", () => {
  const ledger = [
    { method: "credit_note", amount: { minor: 300 } },
    { method: "credit_note", reversed: true, amount: { minor: 50 } },
    { method: "cash", amount: { minor: 700 } },
  ];
  expect(settledSplit(1000, ledger)).toEqual({ paidMinor: 700, creditedMinor: 300 });
});

test.each([
  [null, { refund: false }],
  ["  ", { refund: false }],
  ["100.00", { refund: true }],
  [" 25 ", { refund: true, amount: "25" }],
])("reads the answer %j to the refund question", (answer, refund) => {
  expect(refundAmountFromPrompt(answer, "100.00")).toEqual(refund);
});

test.each([
  ["05.50", "5.5"],
  ["9.975 %", "9.975"],
  ["100", "100"],
  ["0.0001", "0.0001"],
  ["100.01", ""],
  ["12.34567", ""],
  ["-5", ""],
  ["", ""],
])("a tax of %j is %j percent", (text, rate) => expect(normalizeTaxRate(text)).toBe(rate));
