import { expect, test } from "vitest";
import { openPage } from "../../testing/browser.ts";

const step = (key: string, changes = {}) => ({
  key,
  title: `Do ${key}`,
  detail: `About ${key}`,
  href: "/dashboard",
  done: false,
  checked: false,
  optional: false,
  ...changes,
});

test("the list opens by itself once, saves ticks, undoes refused ones, and can be hidden for good", async () => {
  let refuses = false;
  const ticks: unknown[][] = [];
  const page = await openPage("", {
    api: {
      auth: {
        getActiveSession: () => ({
          user: { id: "maya", email: "maya@shop.test", timezone: "UTC", display_name: "Maya" },
        }),
      },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      dashboard: {
        setupChecklist: () => ({
          items: [
            step("a", { done: true }),
            step("b"),
            step("far", { href: "/nowhere" }),
            step("c", { optional: true }),
            step("d", { optional: true }),
          ],
        }),
        setupChecklistCheck: (...args: unknown[]) => {
          ticks.push(args);
          if (refuses) throw new Error("No.");
        },
      },
    },
  });
  const button = page.getByRole("button", { name: /^Set up/ });
  const list = page.getByRole("dialog", { name: "Getting set up" });
  await list.waitFor();
  expect(await button.innerText()).toContain("1/4");
  expect(await list.getByText("Also available").count()).toBe(1);
  expect(await list.getByText("Do far").count()).toBe(0);
  expect(await list.getByRole("button", { name: "Do a — done" }).isDisabled()).toBe(true);

  await list.getByRole("button", { name: 'Mark "Do b" done' }).click();
  await list.getByText("2 of 4").waitFor();
  refuses = true;
  await list.getByRole("button", { name: 'Mark "Do c" done' }).click();
  await expect.poll(() => ticks.length).toBe(2);
  await list.getByText("2 of 4").waitFor();
  expect(ticks).toEqual([
    ["b", true],
    ["c", true],
  ]);
  await page.keyboard.press("Escape");
  await list.waitFor({ state: "detached" });

  await page.reload();
  await button.waitFor();
  expect(await list.count()).toBe(0);
  await page.setViewportSize({ width: 600, height: 500 });
  await button.click();
  const hide = list.getByRole("button", { name: "Hide forever" });
  await hide.click();
  await page.getByRole("button", { name: "Undo" }).click();
  await button.click();
  await hide.click();
  await button.waitFor({ state: "detached" });
  await page.reload();
  await page.getByRole("link", { name: "Home" }).waitFor();
  expect(await button.count()).toBe(0);
});
