import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { dropFile, openPage, type StubApi } from "../testing/browser.ts";

const maya = {
  id: "maya",
  email: "maya@example.test",
  display_name: "Maya Okafor",
  onboarding_completed_at: "2026-01-05T09:00:00.000Z",
};

async function open(api: StubApi): Promise<Page> {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user: maya }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contacts: { list: () => [], count: () => 0 },
      tags: { list: () => [{ id: "1", name: "Newsletter", color: "#2563EB" }] },
      customFields: { list: () => [] },
      ...api,
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  return page;
}

test("a workbook that is dropped on the home page can be imported, even after several errors", async () => {
  const sheets = [
    { name: "Empty", rowCount: 0 },
    { name: "Customers", rowCount: 1204 },
  ];
  const checks: { mapping: object; answer: (created: number) => void }[] = [];
  const imports: unknown[][] = [];
  let answerImport = (_: object) => {};
  const page = await open({
    workflows: { list: () => [{ is_active: true, trigger_event: "tag.applied" }] },
    import: {
      previewBuffer: (_bytes: unknown, _name: string, sheet: number) => ({
        headers: sheet === 0 ? [] : ["Full name", "Shoe", "E-mail"],
        rows: [["Ada Reyes", "38", "ada@example.com"]],
        total: 1204,
        emptyColumns: [],
        sheets,
      }),
      dryRun: (_source: unknown, mapping: object) =>
        new Promise((resolve) => {
          const answer = (created: number) => resolve({ created, updated: 0, skipped: 0 });
          checks.push({ mapping, answer });
        }),
      fileBuffer: (_bytes: unknown, ...choices: unknown[]) => {
        imports.push(choices);
        if (imports.length === 1) throw new Error("The disk is full.");
        return new Promise((resolve) => (answerImport = resolve));
      },
    },
  });
  const press = (name: string | RegExp) => page.getByRole("button", { name }).click();
  const dialog = page.getByRole("dialog", { name: "Import contacts" });

  await dropFile(page, "photo.png");
  await page.getByText("Only CSV, Excel (.xlsx) or contact card (.vcf) files").waitFor();
  await dropFile(page, "LIST.XLSX");
  await dialog.getByText("step 2 of 4").waitFor();
  await press("Continue");
  await page.getByText('Sheet "Empty" has no header row.').waitFor();
  await dialog.getByText("Customers").click();
  await press("Continue");
  await dialog.getByText("2 columns mapped · 1 skipped.").waitFor();

  await press("Review");
  await expect.poll(() => checks.length).toBe(1);
  await press("Back");
  await dialog.getByLabel("Field for Shoe").selectOption("Notes");
  await press("Review");
  await expect.poll(() => checks.length).toBe(2);
  checks[1]?.answer(1200);
  checks[0]?.answer(7);
  await dialog.getByText("1,200 new contacts ·").waitFor();
  expect(checks[1]?.mapping).toEqual({ 0: "Name", 1: "Notes", 2: "Email" });

  await dialog.getByLabel("Name this import").fill("Open house");
  await dialog.getByLabel("Also tag everyone with").fill("new");
  await press("Newsletter");
  await dialog.getByText("An import starts no workflow.").waitFor();
  await dialog.getByLabel("Also tag everyone with").fill("vip");
  await press("Import 1,200 contacts");
  await dialog.getByRole("alert").getByText("The disk is full.").waitFor();
  await press("Import 1,200 contacts");
  await dialog.getByText("please don't close this window").waitFor();
  await page.keyboard.press("Escape");
  answerImport({ created: 1200, updated: 0, skipped: 4, errors: [] });
  await dialog.getByText('Imported sheet "Customers" — 1 other sheet skipped.').waitFor();
  expect(imports[1]).toEqual([
    "LIST.XLSX",
    { 0: "Name", 1: "Notes", 2: "Email" },
    "Open house",
    1,
    ["Newsletter", "vip"],
    null,
    false,
  ]);
  await press("Done");
  await dialog.waitFor({ state: "detached" });
});

test("a file of deals is checked again after each change, and a failed check can be repeated", async () => {
  const sent: unknown[][] = [];
  let checked = Promise.resolve();
  const page = await open({
    async importEntities(kind: string, rows: Uint8Array, options: object) {
      sent.push([kind, JSON.parse(new TextDecoder().decode(rows)), options]);
      if (sent.length === 1) throw new Error("Busy.");
      await checked;
      return { create: 1, created: 1 };
    },
  });
  await page.evaluate('location.hash = "/import/deals"');
  await page.getByLabel("CSV file").setInputFiles({
    name: "leads.2026.csv",
    mimeType: "text/csv",
    buffer: Buffer.from("Name;Betrag;Caf\xe9\r\nStairs;1.200,50;x\r\n", "latin1"),
  });
  await page.getByRole("button", { name: "Try again" }).click();
  const { promise, resolve: endCheck } = Promise.withResolvers<void>();
  checked = promise;
  await page.getByLabel("Field for Betrag").selectOption("Value");
  await page.getByLabel("Field for Café").selectOption("Notes");
  await page.getByText("Checking your file…").waitFor();
  endCheck();
  await page.getByRole("button", { name: "Import 1 rows" }).click();
  await page.getByText("1 deal added.").waitFor();
  const rows = [{ title: "Stairs", value: "1.200,50", notes: "x" }];
  expect(sent.slice(-2)).toEqual([
    ["deals", rows, { preview: true }],
    ["deals", rows, { label: "leads.2026" }],
  ]);
});
