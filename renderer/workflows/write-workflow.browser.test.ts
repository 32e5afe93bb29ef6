import { expect, test } from "vitest";
import { signedUpPage } from "../../main/app/testing.ts";
import { lift } from "../testing/browser.ts";

test("users can write a workflow, reorder its steps by keyboard, see what is missing, and run it", async () => {
  const page = await signedUpPage();
  const goTo = async (hash: string) => {
    await page.getByRole("heading", { name: /Maya$/ }).waitFor();
    await page.evaluate(`location.hash = "${hash}"`);
  };
  await goTo("#/workflows");
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const dialog = page.getByRole("dialog");
  const steps = page.getByRole("list", { name: "Steps" }).locator("> li");
  const save = button("Create workflow");

  await button("Start from a template").click();
  await dialog.getByRole("button", { name: /^Tag contacts with a source/ }).click();
  await button("Add action").click();
  await dialog.getByRole("button", { name: /^Create task/ }).click();
  await save.click();
  await page.getByText("Step 2, Create task: the title is missing.").waitFor();
  await steps.nth(1).getByText("The title is missing.").waitFor();

  const title = page.getByLabel("Title");
  await title.fill("Call ");
  await steps.nth(1).getByRole("button", { name: "Variable" }).first().click();
  await page.getByRole("menuitem", { name: /^First name/ }).click();
  await page.keyboard.type(" back");
  await expect.poll(() => title.inputValue()).toBe("Call {{first_name}} back");
  const details = page.getByLabel("Description (optional)").last();
  await steps.nth(1).getByRole("button", { name: "Variable" }).last().click();
  await page.getByRole("menuitem", { name: /custom payload field/ }).click();
  // The name of the field belongs within the braces.
  await expect.poll(() => details.inputValue()).toBe("{{trigger.payload.}}");
  await page.keyboard.type("source");
  await expect.poll(() => details.inputValue()).toBe("{{trigger.payload.source}}");
  const { hash } = new URL(page.url());
  await page.reload();
  await goTo(hash);
  await expect.poll(() => title.inputValue()).toBe("Call {{first_name}} back");

  await steps.nth(1).getByRole("button", { name: "Drag to reorder" }).focus();
  await lift(page);
  await page.keyboard.press("ArrowUp");
  await page.getByText("Over place 1 of 2.").waitFor();
  await page.keyboard.press("Space");
  await steps.first().getByText("Step 1 · Create task").waitFor();
  await save.click();

  await page.getByText("Workflow created").waitFor();
  await page.evaluate(`api.contacts.create({ first_name: "Ada", source: "web" })`);
  await button("Show run history").click();
  const run = page.getByRole("region", { name: "run history" });
  await expect
    .poll(() => run.innerText(), { interval: 200 })
    .toMatch(/completed.*Create task ok.*Apply tag ok/s);
  expect(
    await page.evaluate("api.tasks.list().then((tasks) => tasks.map(({ title }) => title))"),
  ).toEqual(["Call Ada back"]);
});
