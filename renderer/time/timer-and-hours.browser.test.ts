import { expect, test } from "vitest";
import { newDataDir, signUp, startProgram } from "../../main/app/testing.ts";

test("a timer keeps running while the program is closed, and a deal's hours are those of its contact and company", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  let page = await first.page();
  const before = `
    const company = await api.companies.create({ name: "Harbour Row" });
    const contact = await api.contacts.create({ first_name: "Ada", company_id: company.id });
    const deal = await api.deals.create({
      title: "Staircase", contact_id: contact.id, company_id: company.id,
    });
    return { company: company.id, contact: contact.id, deal: deal.id };
  `;
  const ids = await signUp<Record<"company" | "contact" | "deal", string>>(page, before);
  await page.evaluate(`location.hash = "#/deals/${ids.deal}"`);
  await page.getByRole("button", { name: "Start timer" }).click();
  await page.getByRole("button", { name: "Stop timer" }).waitFor();
  first.process.kill();
  await first.ended;

  page = await startProgram(dataDir).page();
  await page.setViewportSize({ width: 1440, height: 900 });
  const timer = page.getByRole("region", { name: "Running timer" });
  await timer.getByText("Staircase").waitFor();
  await timer.getByRole("link").click();
  await page.getByText("Running", { exact: true }).waitFor();
  await timer.getByRole("button", { name: "Stop" }).click();
  await page.getByText(/^Logged \d+m on Staircase\.$/).waitFor();
  await expect.poll(() => timer.count()).toBe(0);

  // Use only the keyboard.
  await page.getByRole("button", { name: "Log time" }).press("Enter");
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("What did you work on?").waitFor();
  await page.keyboard.type("Treads");
  await page.keyboard.press("Shift+Tab");
  // A name that isn't chosen from the list would be lost.
  await page.keyboard.type("stairway");
  await dialog.getByRole("button", { name: "Log time" }).last().click();
  await page.getByText("Nothing is called that. Choose another, or clear the field.").waitFor();
  await page.keyboard.press("Control+a");
  // Enter chooses the first result, also before it has arrived.
  await page.keyboard.type("stairc");
  await page.keyboard.press("Enter");
  await dialog.getByRole("button", { name: "Unlink Harbour Row" }).waitFor();
  await dialog.getByLabel("How long").focus();
  await page.keyboard.press("Enter");
  await dialog.getByText("How long? e.g. 1:30, 45m or 1.5h").waitFor();
  await page.keyboard.type("1:30");
  await page.keyboard.press("Enter");
  await page.getByText("Time logged.").waitFor();
  await page.getByRole("button", { name: /^Treads.*1h 30m$/ }).waitFor();

  const totals = new Set<string | null>();
  for (const [name, route] of [
    ["Harbour Row", `companies/${ids.company}`],
    ["Ada", `contacts/${ids.contact}`],
    ["Staircase", `deals/${ids.deal}`],
  ]) {
    await page.evaluate(`location.hash = "#/${route}"`);
    await page.getByRole("heading", { level: 1, name, exact: true }).waitFor();
    if (name !== "Staircase") await page.getByRole("tab", { name: "Time 2" }).click();
    totals.add(await page.getByText(/^Total1h 3\dm$/).textContent());
  }
  expect(totals.size).toBe(1);
});
