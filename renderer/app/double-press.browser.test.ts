import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";

/** Moves the page's own clock on, so that the result doesn't depend on the speed of the test. */
async function wait(page: Page, ms: number): Promise<void> {
  await page.locator("button:disabled").waitFor({ state: "detached" });
  await page.evaluate(`now += ${ms}`);
}

/** Double clicks slowly. */
async function pressTwice(page: Page, button: Locator): Promise<void> {
  const box = (await button.boundingBox()) ?? expect.fail("The button isn't there.");
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.click(x, y);
  await wait(page, 350);
  await page.mouse.click(x + 2, y);
}

test("the second half of a double click doesn't press a button that has just appeared or was busy", async () => {
  const page = await openPage();
  await page.getByRole("heading", { name: /Good/ }).waitFor();
  await page.evaluate(
    "var now = 0; Object.defineProperty(UIEvent.prototype, 'timeStamp', { get: () => now })",
  );
  await page.evaluate(() => {
    document.body.innerHTML = `
      <p>0</p><button id="count">Next</button><button id="other">Create</button>
      <form><button id="busy" type="submit">Save</button><input value="two words" /></form>`;
    const countPress = () => {
      const count = document.querySelector("p") as HTMLElement;
      count.textContent = String(Number(count.textContent) + 1);
    };
    const [next, create, save] = [...document.querySelectorAll("button")];
    next?.addEventListener("click", countPress);
    create?.addEventListener("click", () => {
      countPress();
      const issue = Object.assign(document.createElement("button"), { textContent: "Issue" });
      issue.addEventListener("click", countPress);
      create.replaceWith(issue);
    });
    save?.addEventListener("click", (event) => {
      event.preventDefault();
      countPress();
      save.disabled = true;
      setTimeout(() => (save.disabled = false), 100);
    });
  });
  const presses = async () => Number(await page.locator("p").textContent());
  // A button that doesn't change may be pressed quickly.
  await pressTwice(page, page.getByText("Next"));
  expect(await presses()).toBe(2);
  await pressTwice(page, page.getByText("Create"));
  expect(await presses()).toBe(3);
  await wait(page, 600);
  await page.getByText("Issue").click();
  expect(await presses()).toBe(4);
  await pressTwice(page, page.getByText("Save"));
  expect(await presses()).toBe(5);
  const field = page.getByRole("textbox");
  for (const _ of "123") {
    await field.press("Enter");
    await wait(page, 350);
  }
  expect(await presses()).toBe(6);
  await wait(page, 0);
  await field.fill("two words");
  await field.press("Enter");
  expect(await presses()).toBe(7);
  await field.dblclick();
  expect(await page.evaluate(() => String(getSelection()))).toMatch(/two|words/);
});

/**
 * Clicks the same position again and again, after the given pauses, and returns how many clicks counted. The script
 * `afterPress` runs after each click.
 */
async function pressRepeatedly(
  page: Page,
  body: string,
  pauses: readonly number[],
  afterPress: string,
) {
  await page.getByRole("heading", { name: /Good/ }).waitFor();
  await page.evaluate(`
    var now = 0;
    Object.defineProperty(UIEvent.prototype, "timeStamp", { get: () => now });
    var presses = 0;
    document.body.innerHTML = ${JSON.stringify(body)};
  `);
  const { x, y } = (await page.locator("button, input").first().boundingBox()) ?? expect.fail();
  for (const [index, pause] of [0, ...pauses].entries()) {
    await page.evaluate(`now += ${pause}`);
    await page.mouse.click(x + 5, y + 5);
    await page.evaluate(`{ const count = ${index + 1}; ${afterPress} }`);
  }
  return page.evaluate("presses");
}

const FORM = '<p><button onclick="presses++; this.disabled = true">Record</button></p>';
/** After recording a payment, an empty form for the next payment replaces the old one. */
const SHOW_NEW_FORM = `document.body.innerHTML = ${JSON.stringify(FORM)}`;

test.for([
  ["three", 2, 1],
  ["six, with the reply after two seconds", 5, 4],
] as const)("of several quick presses, only one counts: %s", async ([, more, replyAfter]) => {
  const page = await openPage();
  const afterPress = `if (count === ${replyAfter}) ${SHOW_NEW_FORM}`;
  expect(await pressRepeatedly(page, FORM, Array(more).fill(500), afterPress)).toBe(1);
});

test("the user can tick each row that moves up to the pointer", async () => {
  const row = '<li><input type="checkbox" onchange="presses++; this.parentElement.remove()"></li>';
  const page = await openPage();
  expect(await pressRepeatedly(page, row.repeat(5), [450, 450, 450], "")).toBe(4);
});
