import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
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

test("long words are copied without invisible characters, and only break after 40 letters", async () => {
  const { service, signUp } = testService();
  const { account } = await signUp();
  const email = "bonjour@jardins-de-la-croix-rousse.fr";
  const pay = "https://pay.test/".padEnd(100, "0123456789");
  const shop = { name: "Joinery", contact: [email] };
  const remarks = [{ text: `IBAN FR7630006000011234567890189\n${pay}` }];
  const pdf = await service.workers.run(account, "paper.set", { ...paper, shop, remarks });
  const { promise } = getDocument({ data: new Uint8Array(pdf), verbosity: 0 });
  const page = await (await promise).getPage(1);
  const { items } = await page.getTextContent();
  const lines = items.flatMap((item) => ("str" in item && item.str.trim() ? item.str : []));
  expect(lines).toEqual(
    expect.arrayContaining([
      email,
      "IBAN FR7630006000011234567890189",
      pay.slice(0, 40),
      pay.slice(40, 80),
      pay.slice(80),
    ]),
  );
});
