import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";

/** So many milliseconds lie between the presses, however long the test takes. What was busy is ready by then. */
async function pass(page: Page, time: number): Promise<void> {
  await page.locator("button:disabled").waitFor({ state: "detached" });
  await page.evaluate(`now += ${time}`);
}

/** As somebody does who double clicks everything, and slowly. */
async function pressTwice(page: Page, thing: Locator): Promise<void> {
  const { x, y, width, height } = (await thing.boundingBox()) ?? expect.fail("It isn't there.");
  const [atX, atY] = [x + width / 2, y + height / 2];
  await page.mouse.click(atX, atY);
  await pass(page, 350);
  await page.mouse.click(atX + 2, atY);
}

test("the second half of a double click doesn't press what has appeared since, or was busy", async () => {
  const page = await openPage();
  await page.getByRole("heading", { name: /Good/ }).waitFor();
  await page.evaluate(
    "var now = 0; Object.defineProperty(UIEvent.prototype, 'timeStamp', { get: () => now })",
  );
  await page.evaluate(() => {
    document.body.innerHTML = `
      <p>0</p><button id="count">Next</button><button id="other">Create</button>
      <form><button id="busy" type="submit">Save</button><input value="two words" /></form>`;
    const did = () => {
      const count = document.querySelector("p") as HTMLElement;
      count.textContent = String(Number(count.textContent) + 1);
    };
    const [next, create, save] = [...document.querySelectorAll("button")];
    next?.addEventListener("click", did);
    create?.addEventListener("click", () => {
      did();
      const issue = Object.assign(document.createElement("button"), { textContent: "Issue" });
      issue.addEventListener("click", did);
      create.replaceWith(issue);
    });
    save?.addEventListener("click", (event) => {
      event.preventDefault();
      did();
      save.disabled = true;
      setTimeout(() => (save.disabled = false), 100);
    });
  });
  const done = async () => Number(await page.locator("p").textContent());
  // What stays the same may be pressed as fast as one likes.
  await pressTwice(page, page.getByText("Next"));
  expect(await done()).toBe(2);
  await pressTwice(page, page.getByText("Create"));
  expect(await done()).toBe(3);
  await pass(page, 600);
  await page.getByText("Issue").click();
  expect(await done()).toBe(4);
  await pressTwice(page, page.getByText("Save"));
  expect(await done()).toBe(5);
  const field = page.getByRole("textbox");
  for (const _ of "123") {
    await field.press("Enter");
    await pass(page, 350);
  }
  expect(await done()).toBe(6);
  await pass(page, 0);
  await field.fill("two words");
  await field.press("Enter");
  expect(await done()).toBe(7);
  await field.dblclick();
  expect(await page.evaluate(() => String(getSelection()))).toMatch(/two|words/);
});

/** Presses one place, whatever stands there by then, and answers what counted. `between` runs after each press. */
async function pressOn(page: Page, body: string, apart: readonly number[], between: string) {
  await page.getByRole("heading", { name: /Good/ }).waitFor();
  await page.evaluate(`
    var now = 0;
    Object.defineProperty(UIEvent.prototype, "timeStamp", { get: () => now });
    var did = 0;
    document.body.innerHTML = ${JSON.stringify(body)};
  `);
  const { x, y } = (await page.locator("button, input").first().boundingBox()) ?? expect.fail();
  for (const [count, time] of [0, ...apart].entries()) {
    await page.evaluate(`now += ${time}`);
    await page.mouse.click(x + 5, y + 5);
    await page.evaluate(`{ const count = ${count + 1}; ${between} }`);
  }
  return page.evaluate("did");
}

const RECORD = '<p><button onclick="did++; this.disabled = true">Record</button></p>';
/** What was recorded has made the form anew, for what is still owed. */
const MADE_ANEW = `document.body.innerHTML = ${JSON.stringify(RECORD)}`;

test.for([
  ["three", 2, 1],
  ["six, with the answer after two seconds", 5, 4],
] as const)("of quick presses one counts: %s", async ([, more, answered]) => {
  const page = await openPage();
  const answer = `if (count === ${answered}) ${MADE_ANEW}`;
  expect(await pressOn(page, RECORD, Array(more).fill(500), answer)).toBe(1);
});

test("each row that moves up to the pointer can be ticked", async () => {
  const row = '<li><input type="checkbox" onchange="did++; this.parentElement.remove()"></li>';
  const page = await openPage();
  expect(await pressOn(page, row.repeat(5), [450, 450, 450], "")).toBe(4);
});
