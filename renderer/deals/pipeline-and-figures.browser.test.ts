import { expect, test } from "vitest";
import { newDataDir, signUp, startProgram } from "../../main/app/testing.ts";
import { lift } from "../testing/browser.ts";

const HOME_CARDS = ["glance_pipeline", "stat_won"].map((key, i) => ({
  key,
  x: 3 * i,
  y: 0,
  w: 3,
  h: 3,
}));

test("a shop sets up a pipeline and moves deals through it, and all pages show the same figures", async () => {
  const page = await startProgram(newDataDir()).page();
  const before = `
    await api.contacts.create({ first_name: "Ada", last_name: "Reyes" });
    await api.dashboard.layoutSave(${JSON.stringify(HOME_CARDS)});
  `;
  await signUp(page, before);
  await page.setViewportSize({ width: 1440, height: 900 });
  const go = (route: string) => page.evaluate(`location.hash = "#${route}"`);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

  await go("/settings/dealStages");
  await press("New pipeline");
  await page.getByLabel("Name", { exact: true }).fill("Workshop");
  await press("Create pipeline");
  await page.getByText('Pipeline "Workshop" added.').waitFor();
  const row = (name: string) => page.getByRole("listitem").filter({ hasText: name });
  await row("In Progress").getByRole("button", { name: "Rename / change color" }).click();
  await page.getByLabel("Name", { exact: true }).fill("Quoted");
  await page.getByLabel("Chance of winning").fill("50");
  await page.keyboard.press("Enter");
  await page.getByText("Stage updated.").waitFor();
  await page.getByLabel("New stage name").fill("Site visit");
  await press("Add stage");
  await row("Site visit").getByRole("button", { name: "Drag to reorder" }).focus();
  await lift(page);
  await page.getByText("Over place 3 of 5.").waitFor({ state: "attached" });
  await page.keyboard.press("ArrowUp");
  await page.getByText("Over place 2 of 5.").waitFor({ state: "attached" });
  await page.keyboard.press("Space");
  const names = () => page.getByRole("main").getByRole("listitem").allTextContents();
  await expect
    .poll(names)
    .toEqual([
      expect.stringContaining("New"),
      expect.stringContaining("Site visit"),
      expect.stringContaining("Quoted50%"),
      expect.stringContaining("Won"),
      expect.stringContaining("Lost"),
    ]);

  await go("/deals");
  const column = (name: string) => page.getByRole("region", { name, exact: true });
  for (const [title, value] of [
    ["Wardrobe", "1.200,00"],
    ["Staircase", "800"],
    ["Desk", "500"],
  ]) {
    await page.getByRole("button", { name: "New deal" }).first().click();
    await page.getByLabel("Title").fill(title as string);
    await page.getByLabel(/^Value/).fill(value as string);
    await page.getByLabel("Notes").fill(`${title} in oak`);
    await page.getByPlaceholder("Search contacts…").last().fill("Ada");
    await page.getByRole("button", { name: /Ada Reyes/ }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Create deal" }).click();
    await column("New")
      .getByText(title as string)
      .waitFor();
  }

  async function drag(title: string, stage: string) {
    await page.getByRole("button", { name: title }).hover();
    await page.mouse.down();
    await column(stage).hover();
    // The board only looks for the column after the card has been lifted.
    await column(stage).hover({ position: { x: 60, y: 60 } });
    await page.getByText(`Over ${stage}.`).waitFor({ state: "attached" });
    await page.mouse.up();
  }
  await drag("Desk", "Quoted");
  await drag("Wardrobe", "Won");
  await drag("Staircase", "Lost");
  await page.getByLabel("Reason").fill("Went with a cheaper quote");
  await press("Save");
  await column("Lost").getByText("Staircase").click();
  await page.getByText("Went with a cheaper quote").first().waitFor();
  await page.getByText("Staircase in oak").waitFor();
  await page.keyboard.press("Escape");
  await expect
    .poll(() => page.getByLabel("Figures").textContent())
    .toMatch(/Open\$500.*Weighted\$250.*Won this month\$1,200/);

  await go("/dashboard");
  await page.getByText("1 open · 1 won this week").waitFor();
  expect(await page.getByRole("main").textContent()).toMatch(
    /In the pipeline\$500.*Won — all time\$1,200/,
  );
  await go("/contacts");
  await page.getByText("Ada Reyes").click();
  await page.getByText("Lifetime value").waitFor();
  expect(await page.getByRole("main").textContent()).toMatch(
    /Open deals\$500.*Lifetime value\$1,200.*Deal lost: Staircase.*→ Lost.*Deal won: Wardrobe.*→ Won/,
  );
});
