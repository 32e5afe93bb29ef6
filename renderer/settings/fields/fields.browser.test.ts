import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { registerContactsHandlers } from "../../../main/ipc/contacts/index.ts";
import { registerDealsHandlers } from "../../../main/ipc/deals.ts";
import { registerOnboardingHandlers } from "../../../main/ipc/onboarding.ts";
import { registerTagsHandlers } from "../../../main/ipc/tags/index.ts";
import { testDesktop } from "../../../main/ipc/testing.ts";
import { openPage } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };

/** Opens the settings with the real handlers and the real service. Replies are delayed by `delay` milliseconds. */
async function openSettings(section: string, delay = 0) {
  const { api } = await testDesktop(
    registerDealsHandlers,
    registerContactsHandlers,
    registerOnboardingHandlers,
    registerTagsHandlers,
  );
  const { deals, onboarding, customFields, savedViews, tags, recentlyDeleted } = api;
  return {
    api,
    async open(settings: object = {}) {
      const page = await openPage("", {
        api: {
          auth: { getActiveSession: () => ({ user }) },
          settings: { getAll: () => settings, get: () => null, set: () => {} },
          ...withDelay(
            { deals, onboarding, customFields, savedViews, tags, recentlyDeleted },
            delay,
          ),
        } as never,
      });
      await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
      await page.evaluate(`location.hash = "#/settings/${section}"`);
      const rows = page.getByRole("main").getByRole("listitem");
      return { page, rows, row: (name: string) => rows.filter({ hasText: name }) };
    },
  };
}

function withDelay(api: object, delay: number): object {
  const slowed = Object.entries(api).map(([name, entry]) => {
    if (typeof entry !== "function") return [name, withDelay(entry, delay)];
    const slowCall = async (...args: unknown[]) => {
      const reply = await Promise.allSettled([entry(...args)]);
      await setTimeout(delay);
      if (reply[0].status === "rejected") throw reply[0].reason;
      return reply[0].value;
    };
    return [name, slowCall];
  });
  return Object.fromEntries(slowed);
}

/** Longer than the test needs to type the next name. */
const DELAY_MS = 300;

test.for([
  ["tags", "New tag name"],
  ["dealStages", "New stage name"],
  ["contactStatuses", "New status name"],
  ["customFields", "Field label"],
] as const)(
  "the user can add the next item while the last one is being saved: %s",
  async ([section, label]) => {
    const { open } = await openSettings(section, DELAY_MS);
    const { page, row } = await open();
    const field = page.getByLabel(label).first();
    for (const name of ["Rood", "Blauw", "Groen"]) {
      await field.pressSequentially(name, { delay: 30 });
      await field.press("Enter");
    }
    await field.pressSequentially("Ge", { delay: 30 });
    for (const name of ["Rood", "Blauw", "Groen"]) await row(name).waitFor();
    expect(await field.inputValue()).toBe("Ge");
  },
);

test("if saving fails, the name returns to the field, or is shown in the message if the user has typed on", async () => {
  const { open } = await openSettings("tags", DELAY_MS);
  const { page } = await open();
  await page.evaluate(`api.tags.create = () =>
    new Promise((_, refuse) => { window.fail = () => refuse(new Error("Offline")); })`);
  const field = page.getByLabel("New tag name");
  await field.fill("Rood");
  await field.press("Enter");
  await expect.poll(() => field.inputValue()).toBe("");
  await page.evaluate("fail()");
  await expect.poll(() => field.inputValue()).toBe("Rood");
  await field.fill("Groen");
  await field.press("Enter");
  await field.pressSequentially("Blauw");
  await page.evaluate("fail()");
  await page.getByText("“Groen”: Offline").waitFor();
  expect(await field.inputValue()).toBe("Blauw");
});

test.for([
  ["tags", "Rename"],
  ["dealStages", "Rename / change color"],
  ["customFields", "Edit label / options"],
] as const)(
  "the form of a row stays open when another row has been saved: %s",
  async ([section, edit]) => {
    const { api, open } = await openSettings(section, DELAY_MS);
    for (const name of ["Rood", "Blauw"]) {
      await api.tags.create({ name, color: "#16A34A" });
      await api.customFields.create({ entity: "contact", label: name, field_type: "text" });
    }
    const { page, rows } = await open();
    await rows.nth(0).getByRole("button", { name: edit }).click();
    const form = rows.getByRole("textbox").first();
    await form.fill("First");
    await form.press("Enter");
    await rows.nth(1).getByRole("button", { name: edit }).click();
    await form.pressSequentially(" and more", { delay: 30 });
    await rows.filter({ hasText: "First" }).waitFor();
    await page.waitForTimeout(2 * DELAY_MS);
    expect(await form.inputValue()).toContain(" and more");
    await form.press("Enter");
    await form.waitFor({ state: "detached" });
    // The new name is shown before the list is loaded again.
    expect(await rows.nth(1).textContent()).toContain("and more");
  },
);

test('quick clicks on "Move up" all count', async () => {
  const { api, open } = await openSettings("contactStatuses", DELAY_MS);
  const names = async () =>
    (await api.deals.contactStatuses.list()).statuses.map(({ name }) => name);
  await api.deals.contactStatuses.create({ name: "Partner", color: "#0EA5E9" });
  const [first, second, third] = await names();
  const { row, page } = await open();
  const up = row("Partner").getByRole("button", { name: "Move up" });
  for (const _ of "123") {
    await up.click();
    await page.waitForTimeout(DELAY_MS * 1.5);
  }
  await expect.poll(names).toEqual(["Partner", first, second, third]);
});

test("a stage with deals is deleted after its deals were moved to another stage", async () => {
  const { api, open } = await openSettings("dealStages");
  const stages = await api.deals.stages.list();
  const [first, second] = stages;
  const deal = await api.deals.create({ title: "Desk", stage_id: first?.id });
  const { page, row } = await open();

  await row("1 deal").getByRole("button", { name: "Delete" }).click();
  await page.getByText("1 deal is currently in this stage. Move it to another stage").waitFor();
  await page.getByRole("button", { name: "Move 1 & Delete" }).click();
  await page.getByText(`Deleted stage "${first?.name}".`).waitFor();
  await row("1 deal")
    .getByText(second?.name as string)
    .waitFor();
  expect((await api.deals.get(deal.id))?.stage_id).toBe(second?.id);
});

test("by keyboard, a status can be renamed, moved up, and deleted after moving its contacts", async () => {
  const { api, open } = await openSettings("contactStatuses");
  const { statuses } = await api.deals.contactStatuses.list();
  const [first, , third] = statuses.map(({ name }) => name);
  const contact = await api.contacts.create({ first_name: "Ada" });
  const { page, rows, row } = await open();

  await rows.nth(1).getByRole("button", { name: "Rename or recolour" }).press("Enter");
  await page.keyboard.press("Control+A");
  await page.keyboard.type("Regular");
  await page.keyboard.press("Enter");
  // When the form closes, its row gets the focus.
  await row("Regular").and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await expect
    .poll(async () => (await rows.allTextContents()).map((text) => text.split(/default|\d/)[0]))
    .toEqual(["Regular", first, third]);

  await row("1 contact").getByRole("button", { name: "Delete status" }).press("Enter");
  await page.getByLabel("Move contacts to").selectOption("Regular");
  await page.getByRole("button", { name: "Delete", exact: true }).press("Enter");
  await page.getByText(`Deleted "${first}" and moved 1 contact.`).waitFor();
  expect((await api.contacts.get(contact.id))?.status?.name).toBe("Regular");
});

test("only saved views that filter by a tag alone show the number of matches", async () => {
  const { api, open } = await openSettings("savedViews");
  const view = (name: string, filter: object) =>
    api.savedViews.create({ entity: "contacts", name, filter_json: JSON.stringify(filter) });
  await view("Oak buyers", { query: "", tagName: "Oak", conditions: [] });
  await view("All of Leeds", { query: "Leeds", conditions: [] });
  await view("Everybody", { query: "", conditions: [] });
  const { page, row } = await open();

  await row("Oak buyers").getByText("0 matches").waitFor();
  expect(await row("All of Leeds").textContent()).toBe("All of LeedsContacts");
  expect(await row("Everybody").textContent()).toBe("EverybodyContacts(no filter)");

  await row("Everybody").getByRole("button", { name: "Edit" }).click();
  await page.getByLabel("View name").fill("All people");
  await page.getByRole("button", { name: "Save changes" }).click();
  await row("All people").waitFor();
  const views = await api.savedViews.list();
  expect(views.find(({ name }) => name === "All people")?.color).toBe("#B91C1C");
});

test('before deleting a field, the user is warned about views that use it; without the question, there is an "Undo"', async () => {
  const { api, open } = await openSettings("customFields");
  const field = { entity: "contact", field_type: "text" } as const;
  await api.customFields.create({ ...field, label: "No mail" });
  const conditions = [{ id: "1", fieldKey: "custom__no_mail", operator: "empty", value: "" }];
  const filter_json = JSON.stringify({ conditions });
  const { id } = await api.savedViews.create({
    entity: "contacts",
    name: "Wants mail",
    filter_json,
  });
  const problem = async () => (await api.savedViews.list()).find((view) => view.id === id)?.problem;
  const withQuestion = await open();
  await withQuestion.row("No mail").getByRole("button", { name: "Delete" }).click();
  const warning = "The view “Wants mail” shows nothing until its filter is changed.";
  await withQuestion.page.getByText(warning).waitFor();
  await withQuestion.page.getByRole("button", { name: "Cancel" }).click();

  const { page, row } = await open({ confirm_deletes: "0" });
  await row("No mail").getByRole("button", { name: "Delete" }).click();
  await expect.poll(problem).toContain("“No mail”");
  await page.getByRole("button", { name: "Undo" }).click();
  await row("No mail").waitFor();
  expect(await problem()).toBeNull();
});

test('an empty stage is deleted without a question, and "Undo" restores its position and the views that use it', async () => {
  const { api, open } = await openSettings("dealStages");
  const stages = await api.deals.stages.list();
  const [stage] = stages;
  const conditions = [{ id: "1", fieldKey: "stage_name", operator: "eq", value: stage?.name }];
  const filter_json = JSON.stringify({ conditions });
  const withQuestions = await open();
  await withQuestions.rows.nth(1).getByRole("button", { name: "Delete" }).click();
  await withQuestions.page.getByRole("button", { name: "Undo" }).click();
  await withQuestions.page.getByText("Restored.").waitFor();
  await api.savedViews.create({ entity: "deals", name: "Just in", filter_json });
  const { page, row } = await open({ confirm_deletes: "0" });
  await row(stage?.name ?? "")
    .getByRole("button", { name: "Delete" })
    .click();
  await page.getByText("The view “Just in” shows nothing until its filter is changed.").waitFor();
  await page.getByRole("button", { name: "Undo" }).click();
  await row(stage?.name ?? "").waitFor();
  expect(await api.deals.stages.list()).toEqual(stages);
  expect((await api.savedViews.list())[0]?.problem).toBeNull();
});

test("renaming an option can update the records that have it, and keeps an option that a colleague has added", async () => {
  const { api, open } = await openSettings("customFields");
  const { customFields, contacts } = api;
  const [cold, warm, hot] = ["Cold lead", "Warm", "Hot"];
  const field = { entity: "contact", field_type: "select", label: "Lead" } as const;
  const { id, field_key } = await customFields.create({ ...field, options: [cold, warm] });
  const ada = await contacts.create({ first_name: "Ada" });
  await customFields.setValues("contact", ada.id, { [field_key]: cold }, {});
  const { page, row } = await open();

  await row("Lead").getByRole("button", { name: "Edit label / options" }).click();
  await customFields.update(id, { options: [cold, warm, hot], before: {} });
  await page.getByLabel("Options").last().fill(`Cold\n${warm}`);
  await page.getByRole("button", { name: "Save" }).click();
  await page.getByText(`Change “${cold}” on 1 contact, too?`).waitFor();
  await page.getByRole("button", { name: "Change them" }).click();
  await page.getByText("Field updated.").waitFor();
  expect((await customFields.listAll())[0]?.options).toBe(JSON.stringify(["Cold", warm, hot]));
  expect((await contacts.get(ada.id))?.custom_field_values).toContain('"Cold"');
});

test("a dialog asks before it discards typed text", async () => {
  const { open } = await openSettings("dealStages");
  const { page } = await open();
  await page.getByRole("button", { name: "New pipeline" }).click();
  const name = page.getByRole("dialog").getByLabel("Name");
  await name.fill("Listings");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Keep editing" }).click();
  expect(await name.inputValue()).toBe("Listings");
  await name.fill("");
  await page.keyboard.press("Escape");
  await name.waitFor({ state: "detached" });
});
