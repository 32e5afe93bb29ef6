import { expect, test } from "vitest";
import { openPage } from "../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const noor = { id: "n", first_name: "Noor", last_name: "Abbasi", company_id: null };

test("the company form can't be saved while a typed person isn't chosen from the list", async () => {
  const saved: unknown[] = [];
  const none = { list: () => [] };
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      savedViews: none,
      customFields: none,
      tasks: { ...none, overdueCount: () => 0 },
      contacts: {
        pick: () => [noor],
        update: (...change: unknown[]) => saved.push(change),
      },
      companies: {
        ...none,
        industries: () => [],
        create({ name }: { name: string }) {
          saved.push(name);
          return { id: "c", name };
        },
      },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/companies'");
  await page.getByRole("button", { name: "New company" }).first().click();
  await page.getByLabel("Name").fill("Abbasi Homes");
  await page.getByLabel("Contacts").fill("noor");
  const save = page.getByRole("button", { name: "Create company" });
  await save.click();
  await page.getByText("Choose one of these, or clear the field.").waitFor();
  expect(saved).toEqual([]);
  await page.getByRole("button", { name: /^Noor Abbasi/ }).click();
  await save.click();
  await expect
    .poll(() => saved)
    .toEqual(["Abbasi Homes", ["n", { company_id: "c" }, { company_id: null }]]);
});

async function openLarge(nextPage?: Promise<void>) {
  const none = { list: () => [] };
  const people = Array.from({ length: 502 }, (_, i) => ({
    id: `p${i}`,
    first_name: `Person ${i}`,
  }));
  const texts = { addresses_json: "[]", custom_field_values: "{}" };
  const company = { id: "c", name: "Acme", tags: [], contact_count: people.length, ...texts };
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      customFields: none,
      tags: none,
      notes: none,
      activity: none,
      deals: none,
      tasks: { ...none, overdueCount: () => 0 },
      contacts: {
        async list({ limit = 0, offset = 0 }) {
          if (offset > 0) await nextPage;
          return people.slice(offset, offset + limit);
        },
        get: () => null,
      },
      contactPhotos: { list: () => ({ photos: {} }) },
      companies: { get: () => company },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/companies/c'");
  const person = (index: number) => page.getByText(`Person ${index}`, { exact: true });
  async function scrollTo(last: number) {
    for (let seen = 49; seen <= last; seen += 50) await person(seen).scrollIntoViewIfNeeded();
  }
  return { page, person, scrollTo };
}

test("a large company shows its first people, and the others on request", async () => {
  const others = Promise.withResolvers<void>();
  const { page, person, scrollTo } = await openLarge(others.promise);
  const more = page.getByRole("button", { name: "Load more" });
  await scrollTo(499);
  await page.getByText("500 of 502").waitFor();
  await more.press("Enter");
  // The button keeps the focus, so that the next Enter loads the next page.
  await page.getByRole("button", { name: "Loading…" }).waitFor();
  expect(await page.evaluate("document.activeElement.textContent")).toBe("Loading…");
  others.resolve();
  await person(501).waitFor();
  expect(await more.count()).toBe(0);
});

test('"Back" from a person returns to the same position in the list, and a new visit begins at the top', async () => {
  const { page, person, scrollTo } = await openLarge();
  await scrollTo(199);
  const place = await person(199).boundingBox();
  await person(199).click();
  await person(199).waitFor({ state: "detached" });
  await page.goBack();
  await person(199).waitFor();
  await expect.poll(() => person(199).boundingBox()).toEqual(place);

  // Simulates a click on a notification, which changes the address.
  await page.evaluate("location.hash = '#/dashboard'");
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/companies/c'");
  await person(0).waitFor();
  expect(await page.evaluate("document.querySelector('main').scrollTop")).toBe(0);
});
