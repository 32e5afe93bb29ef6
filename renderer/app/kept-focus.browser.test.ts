import { expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";

test("the focus returns to a button that was disabled, and moves on when the focused element is removed", async () => {
  const page = await openPage();
  await page.getByRole("heading", { name: /Good/ }).waitFor();
  await page.evaluate(() => {
    const row = (name: string) =>
      `<li id="${name}"><button onclick="this.parentElement.remove()">Delete ${name}</button></li>`;
    document.body.innerHTML = `
      <button id="save" onclick="this.disabled = true">Save</button>
      <ul>${row("one")}${row("two")}${row("three")}</ul>
      <section id="part"><form><button onclick="this.form.remove()">Pay</button></form></section>`;
  });
  const focused = () => page.evaluate<string>("document.activeElement.id");
  const press = (name: string) => page.getByText(name).press("Enter");
  await press("Save");
  await expect.poll(focused).toBe("");
  await page.evaluate("save.disabled = false");
  await expect.poll(focused).toBe("save");
  await press("Delete two");
  await expect.poll(focused).toBe("three");
  await press("Delete three");
  await expect.poll(focused).toBe("one");
  await press("Pay");
  await expect.poll(focused).toBe("part");
});
