import { setTimeout } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";

interface StoredTag {
  id: string;
  name: string;
  color: string;
}

let page: Page;
let tags: StoredTag[];
let listTags: () => Promise<StoredTag[]> | StoredTag[];
let created: object[];
let createTakes: number;

beforeEach(async () => {
  tags = [
    { id: "1", name: "Lead", color: "#2563EB" },
    { id: "2", name: "Stairs", color: "#D97706" },
  ];
  listTags = () => tags;
  created = [];
  createTakes = 0;
  const create = async (tag: { name: string; color: string }) => {
    created.push(tag);
    await setTimeout(createTakes);
    if (tag.name === "Taken") {
      tags = [...tags, { ...tag, id: "9" }];
      throw new Error("Made in another window meanwhile");
    }
    return { ...tag, id: `new ${created.length}` };
  };
  const setupChecklist = () => ({ items: [], capabilities: { sms: true, email: false } });
  page = await openPage("gallery.html", {
    api: { tags: { list: () => listTags(), create }, dashboard: { setupChecklist } },
  });
  await page.clock.setFixedTime(new Date(2026, 4, 14, 15, 0));
});

const shelf = (name: string) => page.getByRole("region", { name });
const dialog = () => page.getByRole("dialog");
const focused = () => page.evaluate<string>("document.activeElement.textContent");
const notices = () => page.locator("[data-sonner-toast]");

async function press(where: Locator, ...keys: string[]) {
  await where.focus();
  for (const key of keys) await page.keyboard.press(key);
}

test("only the topmost layer answers Escape, and the focus goes back step by step", async () => {
  await shelf("Dialogs").getByRole("button", { name: "New contact" }).click();
  expect(await page.evaluate("document.activeElement.value")).toBe("Noor");
  await dialog().getByRole("button", { name: "Delete" }).click();
  await page.getByRole("dialog", { name: "Delete Isabelle Tessier?" }).waitFor();
  await page.keyboard.press("Escape");
  await notices().getByText("Kept.").waitFor();
  expect(await dialog().count()).toBe(1);
  await expect.poll(focused).toBe("Delete");
  await page.mouse.click(5, 5);
  expect(await dialog().count()).toBe(1);
  await page.keyboard.press("Escape");
  expect(await dialog().count()).toBe(0);
  await expect.poll(focused).toBe("New contact");
});

test.each([
  { keys: ["Enter"], answer: "Deleted." },
  { keys: ["Shift+Tab", "Enter"], answer: "Kept." },
])("a question answered by $keys gives $answer", async ({ keys, answer }) => {
  // Opened by keyboard, because the same press of Enter must not also answer the question.
  await press(shelf("Dialogs").getByRole("button", { name: "Ask to delete" }), "Enter");
  await dialog().waitFor();
  expect(await notices().count()).toBe(0);
  for (const key of keys) await page.keyboard.press(key);
  await notices().getByText(answer).waitFor();
});

test("an Enter that is held down doesn't answer the question it asked", async () => {
  await shelf("Dialogs").getByRole("button", { name: "Ask to delete" }).focus();
  await page.keyboard.down("Enter");
  await dialog().waitFor();
  await page.keyboard.down("Enter");
  await page.keyboard.down("Enter");
  expect(await dialog().count()).toBe(1);
});

test("a ticked choice counts only with a yes", async () => {
  const ask = shelf("Dialogs").getByRole("button", { name: "Ask with a choice" });
  for (const [button, answer] of [
    ["Cancel", "No, not ticked"],
    ["Confirm", "Yes, ticked"],
  ] as const) {
    await ask.click();
    await dialog().getByRole("checkbox").check();
    await dialog().getByText("can't be taken back").waitFor();
    await dialog().getByRole("button", { name: button }).click();
    await notices().getByText(answer).waitFor();
  }
});

test("a menu is gone before the dialog that it opens, which gives the focus back to its button", async () => {
  await press(shelf("Menus").getByRole("button", { name: "More actions" }), "Enter");
  await expect.poll(focused).toBe("Edit");
  await page.keyboard.press("End");
  await expect.poll(focused).toBe("Delete");
  await page.keyboard.press("Enter");
  await dialog().waitFor();
  expect(await page.getByRole("menu").count()).toBe(0);
  await page.keyboard.press("Escape");
  await expect.poll(() => page.evaluate("document.activeElement.ariaLabel")).toBe("More actions");
});

test("a typed tag is found whatever its case, or made once", async () => {
  const field = shelf("Pickers").getByLabel("Tags");
  await field.fill("lead");
  await field.press("Enter");
  await field.fill("stairs");
  await field.press(",");
  await field.fill("Roof");
  await field.press("Enter");
  await shelf("Pickers").getByRole("button", { name: "Remove Roof" }).waitFor();
  expect(created).toEqual([{ name: "Roof", color: "#16A34A" }]);
  await field.fill("Taken");
  await field.press("Enter");
  await shelf("Pickers").getByRole("button", { name: "Remove Taken" }).waitFor();
  await field.press("Backspace");
  const chips = shelf("Pickers").getByRole("button", { name: /^Remove/ });
  await expect.poll(() => chips.count()).toBe(3);
});

test("tags typed and chosen while others are still being made all stay", async () => {
  createTakes = 300;
  const field = shelf("Pickers").getByLabel("Tags");
  await field.pressSequentially("Red,Blue,Lead,Taken,Gr", { delay: 20 });
  const chips = shelf("Pickers").getByRole("button", { name: /^Remove/ });
  await expect.poll(() => chips.count()).toBe(4);
  expect(await field.inputValue()).toBe("Gr");
});

test("suggestions in a dialog are chosen by keyboard alone", async () => {
  await shelf("Dialogs").getByRole("button", { name: "New contact" }).click();
  const field = dialog().getByLabel("Labels");
  await field.focus();
  await page.getByRole("button", { name: "Stairs" }).waitFor();
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await dialog().getByRole("button", { name: "Remove Stairs" }).waitFor();
  await page.keyboard.type("lea");
  for (const key of ["ArrowDown", "Escape", "Escape"]) await page.keyboard.press(key);
  await expect.poll(() => page.getByRole("button", { name: "Lead" }).count()).toBe(0);
  expect(await field.inputValue()).toBe("lea");
});

test("Enter keeps the typed text until an arrow key marks an entry", async () => {
  const free = page.getByRole("combobox", { name: "Item" });
  await free.focus();
  await page.keyboard.type("osei");
  await page.getByRole("option", { name: /Amara/ }).hover();
  await page.keyboard.press("Enter");
  expect(await free.inputValue()).toBe("osei");
  for (const key of ["ArrowDown", "Enter"]) await page.keyboard.press(key);
  expect(await free.inputValue()).toBe("Amara Osei");
  expect(await page.getByRole("listbox").count()).toBe(0);

  const person = page.getByRole("combobox", { name: "Person" });
  await person.fill("an");
  for (const key of ["ArrowDown", "Escape", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  expect(await person.inputValue()).toBe("Anders Lindqvist");
});

test("a record links to one of each kind", async () => {
  const field = shelf("Pickers").getByLabel("Links");
  for (const [typed, found] of [
    ["tess isa", "Isabelle Tessier"],
    ["counter", "Bakery counter"],
    ["callum", "Callum Reid"],
  ] as const) {
    await field.fill(typed);
    await page.getByRole("button", { name: found }).click();
  }
  const linked = await shelf("Pickers")
    .getByRole("button", { name: /^Unlink/ })
    .all();
  const names = await Promise.all(linked.map((button) => button.getAttribute("aria-label")));
  expect(names).toEqual(["Unlink Bakery counter and shelving", "Unlink Callum Reid"]);
  await field.fill("nobody");
  await page.getByText("Nothing matches “nobody”.").waitFor();
});

test("late replies of an earlier load are dropped, and a failed load can be repeated", async () => {
  const loads = shelf("Loading with useLoad");
  await expect.poll(() => loads.getByRole("status").textContent()).toBe("Lead");
  const waiting: ((tags: StoredTag[]) => void)[] = [];
  listTags = () => new Promise((resolve) => waiting.push(resolve));
  await loads.getByRole("button", { name: "2" }).click();
  await loads.getByRole("button", { name: "3" }).click();
  await expect.poll(() => waiting.length).toBe(2);
  waiting[1]?.([]);
  await loads.getByText("There is no tag 3.").waitFor();
  waiting[0]?.(tags);
  listTags = () => [{ id: "3", name: "Third", color: "#2563EB" }];
  await loads.getByRole("button", { name: "Load again" }).click();
  await loads.getByText("Third").waitFor();
});

test("a date keeps 9 o'clock until told otherwise, and local midnight means no time", async () => {
  const field = shelf("Pickers").getByLabel("Due");
  const picker = page.getByRole("dialog", { name: "Pick a date" });
  const shown = () => field.inputValue();
  await field.click();
  // Text that is no date stays in the field, so that the user can correct it.
  await page.keyboard.type("next yaer");
  await shelf("Pickers").getByRole("heading").first().click();
  await expect.poll(() => field.getAttribute("aria-invalid")).toBe("true");
  expect(await shown()).toBe("next yaer");
  await field.fill("");
  await field.click();
  expect(await picker.getByRole("button", { name: "Apply" }).isDisabled()).toBe(true);
  await picker.getByRole("button", { name: "Tomorrow" }).click();
  await picker.getByRole("button", { name: "Apply" }).click();
  await expect.poll(shown).toBe("May 15, 2026 · 9:00 AM");
  await field.click();
  await picker.getByLabel("Time", { exact: true }).fill("00:30");
  await page.keyboard.press("Enter");
  await expect.poll(shown).toBe("May 15, 2026 · 12:30 AM");
  await field.click();
  await picker.getByLabel("Set time").uncheck();
  await picker.getByRole("button", { name: "+1 week" }).click();
  await picker.getByRole("button", { name: "Apply" }).click();
  await expect.poll(shown).toBe("May 21, 2026");
});

test("a day is typed, or chosen by the arrow keys, and pressing it again keeps it", async () => {
  const field = shelf("Pickers").getByLabel("Received on");
  const picker = page.getByRole("dialog", { name: "Pick a date" });
  const shown = () => field.inputValue();
  for (const [typed, expected] of [
    ["Mon 4 May", "May 4, 2026"],
    // Nothing that can't be used is silently replaced by the former date.
    ["next year", "next year"],
    ["2026-05-15", "2026-05-15"],
    ["", "May 4, 2026"],
  ] as const) {
    await field.fill(typed);
    await field.press("Tab");
    expect(await shown()).toBe(expected);
    expect(await field.getAttribute("aria-invalid")).toBe(typed === expected ? "true" : null);
  }
  await field.press("ArrowDown");
  await expect.poll(focused).toBe("4");
  for (const key of ["ArrowRight", "Enter", "Enter"]) await page.keyboard.press(key);
  await expect.poll(shown).toBe("May 5, 2026");
  await field.click();
  await picker.getByRole("button", { name: "May 5th" }).click();
  await picker.getByRole("button", { name: "Apply" }).click();
  expect(await shown()).toBe("May 5, 2026");
  await field.click();
  await page.keyboard.type("May 3");
  await picker.getByRole("button", { name: "May 3rd, 2026, selected" }).waitFor();
  await page.keyboard.press("Escape");
  await field.blur();
  expect(await shown()).toBe("May 5, 2026");
  await field.click();
  await page.keyboard.type("May 3");
  await picker.getByRole("button", { name: "Apply" }).click();
  await expect.poll(shown).toBe("May 3, 2026");
  // Somebody looks at the calendar, and goes on elsewhere without choosing a day there.
  await field.click();
  await page.keyboard.type("May 6");
  await picker.getByRole("button", { name: "Go to the Next Month" }).click();
  await shelf("Pickers").getByRole("heading").first().click();
  await expect.poll(shown).toBe("May 6, 2026");
});

test("a crashed screen says so, leaves the others alone and can be drawn again", async () => {
  const crashing = shelf("A screen that crashes");
  await crashing.getByRole("button", { name: "Crash" }).click();
  await crashing.getByText("A figure was missing.").waitFor();
  expect(await shelf("Buttons").isVisible()).toBe(true);
  await crashing.getByRole("button", { name: "Try again" }).click();
  await crashing.getByRole("button", { name: "Crash" }).waitFor();
});

test("a page names only what is missing, until that is dismissed for good", async () => {
  const setup = shelf("Something to set up first");
  await setup.getByText("Connect your email to send from here").waitFor();
  expect(await setup.getByRole("link", { name: "Set up texting" }).count()).toBe(1);
  await setup.getByRole("button", { name: "Dismiss" }).click();
  await page.reload();
  await expect
    .poll(() => shelf("Loading with useLoad").getByRole("status").textContent())
    .toBe("Lead");
  expect(await setup.getByRole("link", { name: "Set up" }).count()).toBe(1);
});
