import { expect, test } from "vitest";
import type { Paper } from "../../../domain/paper.ts";
import { testService } from "../../testing.ts";

const paper: Paper = {
  kind: "Invoice",
  number: "INV-7",
  shop: { name: "Joinery", contact: ["9 Burlington St"] },
  customer: ['Ana #read("/etc/passwd") <b>'],
  dates: [{ label: "Due", value: "2027-03-08" }],
  lines: [{ name: "שלום $x$ ـ Ελλάς", about: null, quantity: "1", rate: "5.00", amount: "5.00" }],
  sums: [{ label: "Total", amount: "CAD 5.00", weight: "total" }],
  // Half of an emoji.
  remarks: [{ text: "Thanks\n= no heading \ud83d" }],
  footnotes: [],
  size: "A4",
  language: "en",
};

test("a paper becomes a PDF, and code in its texts does not run", async () => {
  const { service, signUp } = testService();
  const { account } = await signUp();
  const set = (one: Paper) => service.workers.run(account, "paper.set", one);
  const pdf = Buffer.from(await set(paper));
  expect(pdf.subarray(0, 5).toString()).toBe("%PDF-");
  const long = await set({ ...paper, mark: "Void", lines: Array(500).fill(paper.lines[0]) });
  expect(
    Buffer.from(long)
      .toString("latin1")
      .match(/\/Type\s*\/Page\b/g)?.length,
  ).toBeGreaterThan(10);
});
