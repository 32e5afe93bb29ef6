import { expect, test } from "vitest";
import { registerSettingsHandlers } from "../../../main/ipc/settings.ts";
import { testDesktop } from "../../../main/ipc/testing.ts";
import { openPage } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };

test("theme, accent and sidebar are synced to a second computer, the corner radius isn't", async () => {
  const { api } = await testDesktop(registerSettingsHandlers);
  async function openComputer() {
    const page = await openPage("", {
      api: {
        auth: { getActiveSession: () => ({ user }) },
        settings: { getAll: () => ({}), get: () => null, set: () => {} },
        appearance: { ...api.appearance },
        nav: { ...api.nav },
      },
    });
    const links = page.getByRole("navigation", { name: "Places" }).getByRole("link");
    await links.first().waitFor();
    const look = () =>
      page.evaluate(() => {
        const { dataset, style } = document.documentElement;
        return [dataset.theme, style.getPropertyValue("--accent"), style.getPropertyValue("--r")];
      });
    return { page, look, sidebar: () => links.allTextContents() };
  }

  const first = await openComputer();
  const { page } = first;
  expect((await first.sidebar()).slice(0, 2)).toEqual(["Home", "Contacts"]);
  await page.evaluate("location.hash = '#/settings/appearance'");
  await page.getByRole("button", { name: "Dark" }).click();
  await page.getByRole("radio", { name: "Brick" }).press("ArrowLeft");
  expect(await page.getByRole("radio", { name: "Pine" }).getAttribute("aria-checked")).toBe("true");
  await page.getByRole("button", { name: "Rounded" }).click();
  await page.getByRole("button", { name: "Move Contacts up" }).click();
  await page.getByRole("switch", { name: "Main list: Deals" }).click();
  await expect.poll(async () => (await api.nav.layoutGet()).layout?.main.at(-1)).toBe("deals");
  expect(await first.look()).toEqual(["dark", "#2F8F4E", "10px"]);
  const lookAfter = (event: string) =>
    page.evaluate(`dispatchEvent(new Event("${event}"))`).then(first.look);
  expect((await lookAfter("beforeprint"))[0]).toBe("light");
  expect((await lookAfter("afterprint"))[0]).toBe("dark");

  const second = await openComputer();
  await expect.poll(second.look).toEqual(["dark", "#2F8F4E", "6px"]);
  await expect.poll(second.sidebar).toEqual(await first.sidebar());
  expect((await second.sidebar()).slice(0, 2)).toEqual(["Contacts", "Home"]);
});
