import { expect, test } from "vitest";
import type { Bridge } from "../../../bridge/contract/index.ts";
import { signInWithToken } from "../../../main/account/testing.ts";
import { dataDesktop } from "../../../main/io/testing.ts";
import { registerCompaniesHandlers } from "../../../main/ipc/companies.ts";
import { registerContactsHandlers } from "../../../main/ipc/contacts/index.ts";
import { registerDealsHandlers } from "../../../main/ipc/deals.ts";
import { registerRecordsHandlers } from "../../../main/ipc/records/index.ts";
import { registerTagsHandlers } from "../../../main/ipc/tags/index.ts";
import { openPage } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const password = "correct horse";

const newDesktop = () =>
  dataDesktop(
    registerContactsHandlers,
    registerCompaniesHandlers,
    registerDealsHandlers,
    registerTagsHandlers,
    registerRecordsHandlers,
  );

async function openSettings(api: Bridge, section: string) {
  const { contacts, deals, db, recentlyDeleted, savedViews } = api;
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }), mfaStatus: () => ({ enabled: false }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      ...{ contacts, deals, db, recentlyDeleted, savedViews },
      ...{ export: api.export, import: api.import },
    } as never,
  });
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate(`location.hash = "#/settings/${section}"`);
  return page;
}

/** Returns the records of the account, without the id of the user. */
async function readRecords(api: Bridge): Promise<unknown> {
  const records = await Promise.all([
    api.contacts.list(),
    api.companies.list(),
    api.deals.list(),
    api.deals.stages.list(),
    api.tags.list(),
    api.customFields.listAll(),
    api.savedViews.list(),
  ]);
  return JSON.parse(JSON.stringify(records), (key, value) =>
    key === "user_id" ? undefined : value,
  );
}

async function createRecords(api: Bridge): Promise<void> {
  const tag = await api.tags.create({ name: "Roofs", color: "#2F8F4E" });
  await api.customFields.create({ label: "Size", entity: "contact", field_type: "text" });
  const company = await api.companies.create({ name: "Harbour Mill" });
  const contact = await api.contacts.create({
    first_name: "Ada",
    company_id: company.id,
    custom_fields: { size: "10" },
  });
  await api.tags.addToContact(contact.id, tag.id);
  const stages = await api.deals.stages.list();
  await api.deals.create({
    title: "Roof",
    value_cents: 120_000,
    contact_id: contact.id,
    stage_id: stages[1]?.id,
  });
  await api.savedViews.create({ name: "Roofers", entity: "contacts", filter_json: "{}" });
}

test("a backup restores the same records in a new account, but only with the right password", async () => {
  const { api, choose, saved, service } = await newDesktop();
  await createRecords(api);
  const before = await readRecords(api);
  let page = await openSettings(api, "backup");
  await page.getByRole("button", { name: "Export JSON" }).click();
  await page.getByText("Backup saved.").waitFor();
  await choose("backup.json", [...saved.values()][0] ?? "", "backup");

  signInWithToken((await service.signUp()).token);
  await api.contacts.create({ first_name: "Ben" });
  const fresh = await readRecords(api);
  page = await openSettings(api, "backup");
  await page.getByText("1 contact · 0 companies · 0 deals").waitFor();
  await page.getByRole("button", { name: "Replace with backup" }).click();
  const dialog = page.getByRole("dialog", { name: "Replace your data with the backup" });
  const replace = dialog.getByRole("button", { name: "Replace", exact: true });
  await page.keyboard.type("restore");
  await dialog.getByLabel("Your account password").fill("a guess");
  expect(await replace.isDisabled()).toBe(true);
  await dialog.getByLabel("Type RESTORE to confirm").fill("RESTORE");
  await replace.click();
  await dialog.getByText("That password isn't right.").waitFor();
  expect(await readRecords(api)).toEqual(fresh);

  await dialog.getByLabel("Your account password").fill(password);
  await page.keyboard.press("Enter");
  await page.getByText(/^Restored \d+ rows/).waitFor();
  await page.getByText("1 contact · 1 company · 1 deal").waitFor();
  expect(await readRecords(api)).toEqual(before);
});

test("deleted records can be restored one by one, or all that were deleted together", async () => {
  const { api } = await newDesktop();
  await createRecords(api);
  for (const first_name of ["Ben", "Cleo", "Dan"]) await api.contacts.create({ first_name });
  const readActive = async () => ({
    contacts: (await api.contacts.list()).map(({ first_name, tags }) => [first_name, tags?.length]),
    companies: (await api.companies.list()).map(({ name }) => name),
    deals: (await api.deals.list()).map(({ title, stage_id }) => [title, stage_id]),
  });
  const before = await readActive();
  const ids = (await api.contacts.list()).map(({ id }) => id);
  await api.contacts.bulkDelete(ids.slice(0, 1));
  await api.contacts.bulkDelete(ids.slice(1));
  for (const { id } of await api.companies.list()) await api.companies.delete(id);
  for (const { id } of await api.deals.list()) await api.deals.delete(id);
  expect(await readActive()).toEqual({ contacts: [], companies: [], deals: [] });

  const page = await openSettings(api, "recentlyDeleted");
  await page.getByText(/^Deleted together/).waitFor();
  await page.getByLabel("Select Ben").press("Space");
  await page.getByRole("button", { name: "Restore 1" }).click();
  await page.getByText("Restored 1.").waitFor();
  await page.getByRole("button", { name: "Restore all from this delete" }).click();
  await page.getByText("Restored 2.").waitFor();
  await page.getByRole("button", { name: /^Restore ./ }).click();
  await page.getByText("Nothing deleted here.").waitFor();
  for (const kind of ["Companies", "Deals"]) {
    await page.getByRole("button", { name: kind, exact: true }).click();
    await page.getByRole("button", { name: /^Restore ./ }).click();
    await page.getByText("Nothing deleted here.").waitFor();
  }
  expect(await readActive()).toEqual(before);
});
