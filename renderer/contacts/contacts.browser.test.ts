import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { MAX_LISTED } from "../../bridge/contract/contacts.ts";
import type { Contact } from "../../domain/api/contacts.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { openPage, type StubApi } from "../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };

function person(id: string, first_name: string): Contact {
  const lists = { tags: [], addresses: [], unsubscribed_channels: [] };
  return { id, first_name, deal_value_cents: 0, status: null, ...lists } as unknown as Contact;
}

const everyone = Array.from({ length: 300 }, (_, i) => person(`p${i}`, `Person ${i}`));

type Groups = Record<string, StubApi>;

async function openContacts({ contacts = {}, ...groups }: Groups, locale?: string) {
  const none = { list: () => [] };
  const api: StubApi = {
    auth: { getActiveSession: () => ({ user }) },
    settings: { getAll: () => ({}), get: () => null, set: () => {} },
    savedViews: none,
    customFields: none,
    tags: none,
    notes: none,
    activity: none,
    contactPhotos: { list: () => ({ photos: {} }) },
    contactConsent: { get: () => ({}) },
    tasks: { ...none, overdueCount: () => 0 },
    deals: { ...none, contactStatuses: { list: () => ({ statuses: [], none_count: 0 }) } },
    contacts: { list: () => everyone, count: () => everyone.length, ...contacts },
    ...groups,
  };
  const page = await openPage("", { api, locale });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/contacts'");
  await page.getByText("Person 0", { exact: true }).waitFor();
  return { page, search: page.getByLabel("Search contacts") };
}

test("a new search shows its first row, and late results of an older search are ignored", async () => {
  const answers = new Map<string, PromiseWithResolvers<Contact[]>>();
  const { page, search } = await openContacts({
    contacts: {
      list({ query = "" }) {
        if (!query) return everyone;
        const answer = answers.get(query) ?? Promise.withResolvers<Contact[]>();
        answers.set(query, answer);
        return answer.promise;
      },
    },
  });
  await page.getByRole("table").hover();
  await page.mouse.wheel(0, 9_000);
  await page.getByText("Person 230", { exact: true }).waitFor();
  await search.fill("old");
  await expect.poll(() => answers.has("old")).toBe(true);
  await search.fill("new");
  await expect.poll(() => answers.has("new")).toBe(true);
  answers.get("new")?.resolve(everyone.slice(100, 200));
  await page.getByText("Person 100", { exact: true }).waitFor();
  answers.get("old")?.resolve([person("o", "Outdated")]);
  await page.getByText("100 contacts").waitFor();
  expect(await page.getByText("Outdated").count()).toBe(0);
});

test("the list shows the landline of people who have no other number", async () => {
  const ann = { ...person("a", "Person 0"), phone: null, phone_secondary: "+14165550101" };
  const { page } = await openContacts({ contacts: { list: () => [ann] } });
  await page.getByRole("cell", { name: "(416) 555-0101" }).waitFor();
});

test("a failed search shows an error with the former rows, can be tried again, and is kept over a reload", async () => {
  let isLost = true;
  const { page, search } = await openContacts({
    contacts: {
      list({ query = "" }) {
        if (query && isLost) throw new Error("The account service can't be reached.");
        return query ? [person("a", "Anna")] : everyone;
      },
    },
  });
  await search.fill("anna");
  await page.getByText("Couldn't load contacts.").waitFor();
  await page.getByText("Person 0", { exact: true }).waitFor();
  expect(await page.getByText("loading…").isVisible()).toBe(false);
  isLost = false;
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByText("Anna").waitFor();

  await page.reload();
  await page.getByText("Customize").waitFor();
  await page.goBack();
  await page.getByText("Anna").waitFor();
  expect(await search.inputValue()).toBe("anna");
});

test("a view shows how many contacts it has, even while another filter is active, and a click applies it again", async () => {
  const spring = { id: "t", name: "Spring", color: "#16A34A" };
  const tagged = everyone.slice(0, 2).map((contact) => ({ ...contact, tags: [spring] }));
  const all = [...tagged, ...everyone.slice(2)];
  const view = (id: string, filter: object) => ({
    id,
    name: `View ${id}`,
    filter_json: JSON.stringify(filter),
  });
  const others = [{ id: "c", fieldKey: "first_name", operator: "contains", value: "Person 29" }];
  const { page } = await openContacts({
    contacts: { list: ({ tagName }) => (tagName ? tagged : all) },
    tags: { list: () => [{ ...spring, is_pinned: 1 }] },
    savedViews: {
      list: () => [view("a", { tagName: "Spring" }), view("b", { conditions: others })],
    },
  });
  await page.getByRole("button", { name: "View a 2" }).waitFor();
  await page.getByRole("button", { name: "Spring" }).click();
  await page.getByText("2 contacts", { exact: true }).waitFor();
  const viewOfOthers = page.getByRole("button", { name: "View b 11" });
  await viewOfOthers.click();
  await page.getByRole("button", { name: "Remove condition" }).click();
  await page.getByText("300 contacts", { exact: true }).waitFor();
  // A second click applies the stored filter again.
  await viewOfOthers.click();
  await page.getByText("Showing 11 of 300 contacts").waitFor();
});

test('after "Back", a view uses the new name of a renamed tag, and keeps changes of its filter', async () => {
  let name = "Lead";
  const { page } = await openContacts({
    contacts: {
      list: () => [{ ...person("ada", "Ada"), tags: [{ id: "t", name }] }, ...everyone],
    },
    savedViews: {
      list() {
        const tagged = { id: "c", fieldKey: "tags", operator: "in", value: [name] };
        const filter_json = JSON.stringify({ query: "", conditions: [tagged] });
        return [{ id: "a", name: "Leads", filter_json }];
      },
    },
  });
  await page.getByRole("button", { name: "Leads 1" }).click();
  const found = page.getByText("Showing 1 of 301 contacts");
  await found.waitFor();
  const renameElsewhere = async (next: string) => {
    await page.evaluate("location.hash = '#/settings/tags'");
    await found.waitFor({ state: "detached" });
    name = next;
    await page.goBack();
    await page.getByRole("button", { name: "Leads 1" }).waitFor();
  };
  await renameElsewhere("Prospect");
  await found.waitFor();
  await page.getByRole("button", { name: "Remove condition" }).click();
  await page.getByText("301 contacts", { exact: true }).waitFor();
  await renameElsewhere("Client");
  await page.getByText("301 contacts", { exact: true }).waitFor();
});

test("contacts that were deleted elsewhere are deselected", async () => {
  let rows = everyone.slice(0, 3);
  const { page } = await openContacts({
    contacts: { list: () => rows },
    tags: {
      list: () => [{ id: "t", name: "Spring", color: "#16A34A" }],
      bulkAddToContacts() {
        rows = rows.slice(1);
      },
    },
  });
  await page.getByLabel("Select Person 0").check();
  await page.getByLabel("Select Person 2").click({ modifiers: ["Shift"] });
  await page.getByText("3 contacts selected").waitFor();
  await page.getByRole("button", { name: "Tag", exact: true }).click();
  await page.getByRole("menuitem", { name: "Add tag" }).click();
  await page.getByLabel("Spring").check();
  await page.getByRole("button", { name: "Add 1 tag" }).click();
  await page.getByText("2 contacts selected").waitFor();
});

test.each([
  ["Start it", ["w"]],
  ["Only tag", []],
])(
  "after adding a tag to several contacts, “%s” decides whether its workflow starts",
  async (answer, expected) => {
    const started: string[] = [];
    const { page } = await openContacts({
      // Most of them have the tag already, so they don't count for the limit of 500.
      contacts: {
        list: () => Array.from({ length: 600 }, (_, i) => person(`p${i}`, `Person ${i}`)),
      },
      tags: {
        list: () => [{ id: "t", name: "Fair", color: "#16A34A" }],
        bulkAddToContacts: () => {},
      },
      workflows: {
        startableByTags: () => [{ id: "w", name: "Follow-up", contacts: 2 }],
        startByTags: (_batch: string, id: string) => void started.push(id),
      },
    });
    await page.getByLabel("Select all").check();
    await page.getByRole("button", { name: "Tag", exact: true }).click();
    await page.getByRole("menuitem", { name: "Add tag" }).click();
    await page.getByLabel("Fair").check();
    await page.getByRole("button", { name: "Add 1 tag" }).click();
    await page.getByText("Start “Follow-up” for 2 contacts?").waitFor();
    await page.getByRole("button", { name: answer }).click();
    await page.getByText("Added 1 tag to 600 contacts.").waitFor();
    expect(await page.locator("[data-front=true]").innerText()).toContain("Undo");
    expect(started).toEqual(expected);
  },
);

test("unsaved notes, addresses and searches are kept when the user leaves the page, and only changed fields are saved", async () => {
  const saved: unknown[][] = [];
  const home = { id: "a", label: "home", is_primary: 1, street: "Main Street 1", city: "Oslo" };
  const { page, search } = await openContacts({
    contacts: { get: () => ({ ...everyone[0], addresses: [home] }) },
    contactAddresses: { update: (...call: unknown[]) => void saved.push(call) },
    activity: {
      list: () => saved.map(() => ({ id: "u", entity_type: "contact", action: "updated" })),
    },
  });
  const open = () => page.getByRole("link", { name: "Person 0", exact: true }).click();
  await search.fill("person");
  await open();
  await page.getByLabel("Note").fill("Half a thought");
  await page.getByRole("link", { name: "Contacts" }).last().click();
  expect(await search.inputValue()).toBe("person");
  await open();
  expect(await page.getByLabel("Note").inputValue()).toBe("Half a thought");

  const edit = () => page.getByText("Main Street 1").locator("../..").getByLabel("Edit").click();
  await edit();
  await page.getByLabel("City").fill("Bergen");
  await page.reload();
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/contacts/p0'");
  await edit();
  expect(await page.getByLabel("City").inputValue()).toBe("Bergen");
  await page.getByLabel("City").press("Enter");
  await page.getByText("Address updated.").waitFor();
  expect(saved).toEqual([["a", { city: "Bergen", before: { city: "Oslo" } }]]);
  await page.getByText("Contact updated").waitFor();
});

test("a second note can be saved while the first is still being saved", async () => {
  const saved: { id: string; body: string; created_at: string }[] = [];
  const { page } = await openContacts({
    contacts: { get: () => everyone[0] },
    notes: {
      list: () => [],
      async create({ body }) {
        // The first note takes longest.
        await setTimeout(saved.length === 0 ? 400 : 0);
        saved.push({ id: body, body, created_at: "2026-01-05T09:00:00.000Z" });
        return saved.at(-1);
      },
    },
  });
  await page.getByText("Person 0", { exact: true }).click();
  await page.getByLabel("Note").focus();
  for (const text of ["Side door", "Has a dog"]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Control+Enter");
  }
  await expect.poll(() => saved.map(({ body }) => body)).toEqual(["Side door", "Has a dog"]);
  await page.getByText("Has a dog").waitFor();
  expect(await page.getByLabel("Note").inputValue()).toBe("");
});

test("notes that can't be saved come back in their order, above the text typed since", async () => {
  const replies = Promise.withResolvers<never>();
  const { page } = await openContacts({
    contacts: { get: () => everyone[0] },
    notes: { list: () => [], create: () => replies.promise },
  });
  await page.getByText("Person 0", { exact: true }).click();
  const note = page.getByLabel("Note");
  await note.focus();
  for (const text of ["Side door", "Has a dog"]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Control+Enter");
  }
  await page.keyboard.type("Likes tea");
  replies.reject(new Error("It broke."));
  await expect.poll(() => note.inputValue()).toBe("Side door\n\nHas a dog\n\nLikes tea");
});

test("tags that can't be saved disappear from the page again", async () => {
  const { page } = await openContacts({
    contacts: { get: () => everyone[0] },
    tags: {
      list: () => [{ id: "t", name: "Spring", color: "#16A34A" }],
      addToContact() {
        throw new Error("The account service can't be reached.");
      },
    },
  });
  await page.getByText("Person 0", { exact: true }).click();
  await page.getByRole("button", { name: "Add tag" }).click();
  await page.keyboard.type("Spring");
  await page.keyboard.press("Enter");
  await page.getByText("Could not save tags").waitFor();
  await page.getByRole("button", { name: "Remove Spring" }).waitFor({ state: "detached" });
});

test("a value that can't be saved in a custom field stays there, with the reason", async () => {
  const field = { id: "f", label: "Licence", field_key: "licence", field_type: "text" };
  let isLost = true;
  const { page } = await openContacts({
    contacts: { get: () => person("a", "Anna") },
    customFields: {
      list: () => [field],
      setValues(_entity, _id, values) {
        if (isLost) throw new Error("The account service can't be reached.");
        return values;
      },
    },
  });
  await page.getByText("Person 0", { exact: true }).click();
  const licence = page.getByLabel("Licence");
  await licence.fill("B 4711");
  await licence.press("Enter");
  const problem = page.getByText("Not saved: The account service can't be reached.");
  await problem.waitFor();
  expect(await licence.inputValue()).toBe("B 4711");
  isLost = false;
  await problem.getByRole("button", { name: "Try again" }).click();
  await problem.waitFor({ state: "detached" });
  expect(await licence.inputValue()).toBe("B 4711");
});

test("Escape cancels the new caption, and the picture stays open", async () => {
  const picture = { id: "f", name: "Counter.png", content_type: "image/png", is_picture: true };
  const { page } = await openContacts({
    contacts: { get: () => everyone[0] },
    recordFiles: {
      list: () => ({ files: [picture], used_bytes: 0, quota_bytes: 1 }),
      image: () => "data:image/gif;base64,R0lGODlhAQABAAAAACw=",
    },
  });
  await page.getByRole("link", { name: "Person 0", exact: true }).click();
  await page.getByRole("tab", { name: "Files" }).click();
  await page.getByRole("button", { name: "Open Counter" }).click();
  const caption = page.getByTitle("Change the caption");
  await caption.click();
  await page.getByLabel("Caption").fill("Half a caption");
  await page.keyboard.press("Escape");
  expect(await caption.textContent()).toContain("Counter");
  await page.keyboard.press("Escape");
  await caption.waitFor({ state: "detached" });
});

test("Enter chooses the company that was searched for, and doesn't submit the form", async () => {
  const created: unknown[] = [];
  const { page } = await openContacts({
    companies: {
      pick: (text: string) =>
        /^tess/.test(text)
          ? [{ id: "c", name: "Tessier Bakery", city: null }]
          : [{ id: "other", name: "Nowhere Near", city: null }],
    },
    contacts: {
      create(fields: object) {
        created.push(fields);
        return { id: "new" };
      },
    },
  });
  await page.getByRole("button", { name: "New contact" }).click();
  await page.getByLabel("First name").fill("Noor");
  await page.getByLabel("Company").fill("tessier bakery");
  await page.keyboard.press("Tab");
  await page.getByLabel("Remove Tessier Bakery", { exact: true }).click();
  await page.getByLabel("Company").fill("Nowhere");
  await page.getByRole("button", { name: "Create contact" }).click();
  await page.getByText("Choose one of these, or clear the field.").waitFor();
  await page.getByLabel("Company").fill("tess");
  await page.getByRole("button", { name: "Tessier Bakery" }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByLabel("Remove Tessier Bakery").waitFor();
  expect(created).toEqual([]);
  // The focus has moved to the next field, so this Enter saves.
  await page.keyboard.type("Baker");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => created)
    .toMatchObject([{ first_name: "Noor", company_id: "c", position: "Baker" }]);
});

test("in the question about a possible duplicate, Enter opens the existing contact", async () => {
  const { page } = await openContacts({
    contacts: { findDuplicates: () => everyone.slice(7, 8), get: () => everyone[7] },
  });
  await page.getByRole("button", { name: "New contact" }).click();
  await page.getByLabel("First name").fill("Noor");
  await page.getByLabel("Email").fill("noor@example.test");
  const now = Date.now();
  await page.clock.setFixedTime(now);
  await page.keyboard.press("Enter");
  const question = page.getByRole("dialog", { name: "Possible duplicate" });
  await question.waitFor();
  // This Enter was still meant for the form, so it is ignored.
  await page.keyboard.press("Enter");
  await page.clock.setFixedTime(now + 700);
  await question.waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => page.evaluate("location.hash")).toBe("#/contacts/p7");
});

test("a new company and tag are created together with the new contact, and only once", async () => {
  const made: [kind: string, name: unknown][] = [];
  let isReached = false;
  const { page } = await openContacts({
    companies: {
      pick: () => [],
      create({ name }: { name: string }) {
        made.push(["company", name]);
        return { id: "c", name };
      },
    },
    tags: {
      list: () => [],
      create({ name }: { name: string }) {
        made.push(["tag", name]);
        return { id: "t", name, color: "" };
      },
      addToContact: (_: string, tag: string) => made.push(["tagged", tag]),
    },
    contacts: {
      create({ company_id }: { company_id: string }) {
        if (!isReached) throw new Error("The account service doesn't answer.");
        made.push(["contact at", company_id]);
        return { id: "new" };
      },
    },
  });
  await page.getByRole("button", { name: "New contact" }).click();
  await page.getByLabel("First name").fill("Noor");
  await page.getByLabel("Company").fill("Abbasi Homes");
  await page.keyboard.press("Tab");
  await page.getByText("Abbasi Homes · new").waitFor();
  // The focus stays in the next field.
  await page.locator("input:focus[placeholder='e.g. Account Executive']").waitFor();
  await page.getByRole("button", { name: "add tag" }).click();
  await page.getByLabel("Tag name").fill("Trade");
  const save = page.getByRole("button", { name: "Create contact" });
  await save.click();
  await page.getByText("The account service doesn't answer.").waitFor();
  isReached = true;
  await save.click();
  await expect
    .poll(() => made)
    .toEqual([
      ["company", "Abbasi Homes"],
      ["contact at", "c"],
      ["tag", "Trade"],
      ["tagged", "t"],
    ]);
});

test("in a German account, phone numbers need no country code, and the address form names Germany", async () => {
  const made: unknown[] = [];
  const { page } = await openContacts({
    auth: { getActiveSession: () => ({ user: { ...user, country: "DE" } }) },
    contacts: {
      findDuplicates: () => [],
      create({ phone }: { phone: string }) {
        made.push(phone);
        return { id: "new" };
      },
    },
  });
  await page.getByRole("button", { name: "New contact" }).click();
  // One of the two names is enough.
  await page.getByLabel("Last name").fill("Noor");
  await page.getByText("Add street, province").click();
  await page.getByPlaceholder("Country (default Germany)").waitFor();
  const phone = page.getByLabel("Phone", { exact: true });
  const save = page.getByRole("button", { name: "Create contact" });
  await phone.fill("0171");
  await save.click();
  await page.getByText("Outside Germany, begin with + and the country's code.").waitFor();
  await phone.fill("0171 2345678");
  await save.click();
  await expect.poll(() => made).toEqual(["+491712345678"]);
});

test("contacts that a colleague has added are shown when the user comes back to the window", async () => {
  let rows = everyone.slice(0, 1);
  const { page } = await openContacts({ contacts: { list: () => rows } });
  rows = everyone.slice(0, 2);
  await page.clock.setFixedTime(Date.now() + 60_000);
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await page.getByText("Person 1", { exact: true }).waitFor();
  // Moving the mouse after a pause is enough, without leaving the window.
  rows = everyone.slice(0, 3);
  await page.clock.setFixedTime(Date.now() + 120_000);
  await page.mouse.move(300, 300);
  await page.getByText("Person 2", { exact: true }).waitFor();
});

test('the first contacts are shown while the others are loading, and "Select all" waits for all of them', async () => {
  let answer = (_: Contact[]) => {};
  const { page } = await openContacts({
    contacts: {
      list: ({ limit }: { limit?: number }) =>
        limit ? everyone.slice(0, limit) : new Promise((resolve) => (answer = resolve)),
    },
  });
  const all = page.getByLabel("Select all");
  expect(await all.isDisabled()).toBe(true);
  expect(await page.getByText("60", { exact: true }).isVisible()).toBe(false);
  answer(everyone);
  await page.getByText("300 contacts").waitFor();
  await all.click();
  await page.getByText("300 contacts selected").waitFor();
});

test("a list that can't be loaded shows no count, and loads by itself later", async () => {
  let isThere = true;
  const { page } = await openContacts({
    contacts: {
      list() {
        if (!isThere) throw new Error("The account service doesn't answer.");
        return everyone;
      },
    },
  });
  isThere = false;
  await page.reload();
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/contacts'");
  await page.getByText("Your contacts could not be loaded").waitFor();
  expect(await page.getByRole("button", { name: "All contacts" }).innerText()).toBe("All contacts");
  isThere = true;
  await page.evaluate("document.dispatchEvent(new Event('visibilitychange'))");
  await page.getByText("Person 0", { exact: true }).waitFor();
});

test("a task created from the search is linked to the contact of the page, and is shown there", async () => {
  const tasks: { contact_id?: string }[] = [];
  const { page } = await openContacts({
    contacts: { get: () => everyone[0] },
    tasks: {
      list: () => tasks,
      search: () => [],
      overdueCount: () => 0,
      create(task: { title: string; contact_id: string }) {
        tasks.push({ id: "t", kind: "task", is_done: 0, ...task } as object);
        return tasks[0];
      },
    },
  });
  await page.getByText("Person 0", { exact: true }).click();
  await page.getByRole("heading", { name: "Person 0" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("new task");
  await page.keyboard.press("Enter");
  await page.getByLabel("Title").fill("Call back");
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "Tasks 1" }).waitFor();
  expect(tasks).toMatchObject([{ contact_id: "p0" }]);

  // A colleague adds another task.
  tasks.push({ ...tasks[0], id: "u" } as object);
  await page.clock.setFixedTime(Date.now() + 60_000);
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await page.getByRole("tab", { name: "Tasks 2" }).waitFor();
});

test("a Shift selection begins at the contact that was selected, even after sorting", async () => {
  const five = everyone.slice(0, 5);
  const { page } = await openContacts({
    contacts: {
      list: ({ orderDir }: { orderDir: string }) => (orderDir === "asc" ? five : five.toReversed()),
    },
  });
  await page.getByLabel("Select Person 3").check();
  await page.getByTitle("Sorted ascending").click();
  await page.getByRole("row").nth(1).getByText("Person 4").waitFor();
  await page.getByLabel("Select Person 1").click({ modifiers: ["Shift"] });
  const ticked = page.locator("tbody input:checked");
  const names = () => ticked.evaluateAll((all) => all.map((box) => box.ariaLabel));
  await expect.poll(names).toEqual([3, 2, 1].map((i) => `Select Person ${i}`));
});

test("a yes/no condition filters by both answers, but not before one is chosen", async () => {
  const housed = { ...person("h", "Housed"), addresses: [{ city: "Oslo" }] };
  const { page } = await openContacts({ contacts: { list: () => [everyone[0], housed] } });
  await page.getByRole("button", { name: "Filter", exact: true }).click();
  await page.getByRole("button", { name: "Add condition" }).click();
  await page.getByLabel("Field", { exact: true }).selectOption("Has any address");
  const shown = () => page.locator("tbody tr").allTextContents();
  const answer = page.getByLabel("Value");
  expect(await answer.inputValue()).toBe("");
  expect(await shown()).toHaveLength(2);
  await answer.selectOption("no");
  await expect.poll(shown).toEqual([expect.stringContaining("Person 0")]);
  await answer.selectOption("yes");
  await expect.poll(shown).toEqual([expect.stringContaining("Housed")]);
});

test('in a German window, "10.000" means ten thousand', async () => {
  const [small, large] = [50, 20_000].map((value) => ({
    ...person(`${value}`, `Worth ${value}`),
    deal_value_cents: value * 100,
  }));
  const { page } = await openContacts(
    { contacts: { list: () => [everyone[0], small, large] } },
    "de-DE",
  );
  await page.getByRole("button", { name: "Filter", exact: true }).click();
  await page.getByRole("button", { name: "Add condition" }).click();
  await page.getByLabel("Field", { exact: true }).selectOption("Deal value ($)");
  await page.getByLabel("Comparison").selectOption("greater than");
  await page.getByLabel("Value").pressSequentially("10.000");
  const shown = () => page.locator("tbody tr").allTextContents();
  await expect.poll(shown).toEqual([expect.stringContaining("Worth 20000")]);
  expect(await page.getByLabel("Value").inputValue()).toBe("10.000");
});

test("while many contacts are being deleted, a message says so", async () => {
  let end = (_: object) => {};
  const { page } = await openContacts({
    contacts: { bulkDelete: () => new Promise((resolve) => (end = resolve)) },
  });
  await page.getByLabel("Select all").check();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete 300 contacts" }).click();
  const sign = page.getByText("Deleting 300 contacts…");
  await sign.waitFor();
  end({ deleted: 300 });
  await page.getByText("Deleted 300 contacts.").waitFor();
  await sign.waitFor({ state: "detached" });
});

test('"Edit" on a note in the timeline focuses its text, and Escape returns to the button', async () => {
  const note = { id: "n", body: "Side door", created_at: "2026-01-05T09:00:00.000Z" };
  const { page } = await openContacts({
    contacts: { get: () => everyone[0] },
    notes: { list: () => [note] },
  });
  await page.getByText("Person 0", { exact: true }).click();
  await page.getByRole("tabpanel").getByRole("button", { name: "Edit" }).press("Enter");
  const focused = () =>
    page.evaluate(() => {
      const { value, textContent } = document.activeElement as HTMLTextAreaElement;
      return value || textContent;
    });
  await expect.poll(focused).toBe("Side door");
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("Edit");
  await page.getByRole("tab", { selected: true }).press("ArrowLeft");
  await expect.poll(focused).toBe("Timeline");
  await page.getByRole("tabpanel", { name: "Timeline" }).waitFor();
});

test("the timeline only shows the period for which everything is loaded, and more on request", async () => {
  const day = (ago: number) => new Date(Date.UTC(2026, 5, 30, 12) - ago * DAY_MS).toISOString();
  const log = Array.from({ length: 300 }, (_, i) => ({
    id: `a${i}`,
    entity_type: "email",
    action: "sent",
    metadata: JSON.stringify({ subject: `Letter ${i}` }),
    occurred_at: day(i),
  }));
  const note = { id: "n", body: "Side door", created_at: day(100) };
  const { page } = await openContacts({
    contacts: { get: () => everyone[0] },
    notes: { list: () => [note] },
    activity: { list: ({ limit, offset = 0 }) => log.slice(offset, offset + limit) },
  });
  await page.getByText("Person 0", { exact: true }).click();
  await page.getByText("Letter 49").scrollIntoViewIfNeeded();
  const earlier = page.getByRole("button", { name: "Show earlier" });
  await page.getByText("All since May 2").waitFor();
  expect(await page.getByText("Side door").count()).toBe(0);
  await earlier.click();
  await page.getByText("Letter 99").scrollIntoViewIfNeeded();
  await page.getByText("Side door").waitFor();
});

test("a list that doesn't contain all contacts says so", async () => {
  const first = Array.from({ length: MAX_LISTED }, (_, i) => person(`p${i}`, `Person ${i}`));
  const { page, search } = await openContacts({
    contacts: { list: () => first, count: () => MAX_LISTED + 3 },
  });
  await page.getByText("50,000 contacts. Search to find the 3 others.").waitFor();
  await search.fill("person");
  await page.getByText("50,000 contacts. There may be more: search for less.").waitFor();
});
