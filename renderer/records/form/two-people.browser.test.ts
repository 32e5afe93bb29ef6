import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { signedUpPage } from "../../../main/app/testing.ts";

interface Case {
  /** A script that creates the record. The other scripts get it as `one`. */
  made: string;
  route: string;
  /** The buttons to click to get to the form. */
  open?: string[];
  field: string;
  /** A script that saves a colleague's change while the form is open. */
  theirs: string;
  save?: string;
  /** The form stays open after saving, so it is tested a second time. */
  staysOpen?: boolean;
  read: string;
  /** The expected record, with `OURS` as typed in this test. */
  both: object;
}

const OURS = "Our words";

const FORMS: Record<string, Case> = {
  "the receptionist's brief": {
    staysOpen: true,
    made: "null",
    route: "/settings/frontdesk",
    field: "Where you work",
    theirs: `api.frontdesk.briefGet().then(({ brief }) =>
      api.frontdesk.briefSave({ brief: { ...brief, hours: "Closed in January" }, before: { brief } }))`,
    read: "(await api.frontdesk.briefGet()).brief",
    both: { where: OURS, hours: "Closed in January" },
  },
  "a playbook": {
    made: `await api.ilvy.createPlaybook({ key: "quote", name: "Quote", call_goal: "Ask" })`,
    route: "/settings/frontdesk",
    open: ["Edit"],
    field: "Name",
    theirs: `api.ilvy.upsertPlaybook({ key: "quote", name: "Quote", call_goal: "Ask again", before: {} })`,
    save: "Save",
    read: `await api.ilvy.getPlaybook("quote")`,
    both: { name: OURS, call_goal: "Ask again" },
  },
  "how a customer is billed": {
    made: `await api.contacts.create({ first_name: "Ada" })`,
    route: "/contacts/:id",
    open: ["Billing", "Set up"],
    field: "Their tax number",
    theirs: `api.billingProfiles.create({ contact_id: one.id, tax_exempt: true, before: {} })`,
    save: "Save",
    read: "await api.billingProfiles.find({ contact_id: one.id })",
    both: { tax_id: OURS, tax_exempt: true },
  },
  "a meeting that people book": {
    made: `(await api.meetingTypes.create({ name: "Visit", slug: "visit",
      availability: { days: [1, 2], start: "09:00", end: "17:00", timezone: "UTC" } })).item`,
    route: "/bookings",
    open: ["Edit"],
    field: "Description (shown to bookers)",
    theirs: `api.meetingTypes.update(one.id, { before: {},
      availability: { ...one.availability, overrides: [{ date: "2030-12-24" }] } })`,
    read: "(await api.meetingTypes.list()).items[0]",
    both: { description: OURS, availability: { overrides: [{ date: "2030-12-24" }] } },
  },
  "a lead form": {
    staysOpen: true,
    made: `(await api.forms.create({ template_id: (await api.forms.templates()).templates[0].id })).form`,
    route: "/campaigns/forms/:id",
    field: "Heading",
    theirs: `api.forms.update(one.id, { before: {},
      fields: [...one.fields, { key: "", label: "Street", type: "text" }] })`,
    save: "Save",
    read: `{ ...(await api.forms.get(one.id)).form, fields: (await api.forms.get(one.id)).form.fields.slice(-1) }`,
    both: { title: OURS, fields: [{ label: "Street" }] },
  },
  "a template": {
    made: "(await api.sms.templates.list())[0]",
    route: "/settings/templates",
    open: ["Edit"],
    field: "Name",
    theirs: `api.sms.templates.update(one.id, { body: "We are late", before: {} })`,
    read: "(await api.sms.templates.list())[0]",
    both: { name: OURS, body: "We are late" },
  },
  "the business": {
    staysOpen: true,
    made: "null",
    route: "/settings/business",
    field: "Business name",
    theirs: `Promise.all([
      api.invoiceSettings.update({ business_phone: "555 0100", before: {} }),
      api.invoiceSettings.taxNumbersPut({ numbers: [{ label: "GST", number: "1" }], before: {} }),
    ])`,
    read: `{ ...(await api.invoiceSettings.get()).settings,
      numbers: await api.invoiceSettings.taxNumbersGet() }`,
    both: { business_name: OURS, business_phone: "555 0100", numbers: [{ label: "GST" }] },
  },
  "what texts say about opting out": {
    staysOpen: true,
    made: `await api.onboarding.updateProfile({ sms_optout_append_enabled: 1, before: {} })`,
    route: "/settings/smsCompliance",
    field: "Disclosure text",
    theirs: `api.onboarding.updateProfile({ sms_optout_append_mode: "every", before: {} })`,
    save: "Save",
    read: "(await api.auth.getActiveSession()).user",
    both: { sms_optout_disclosure_text: OURS, sms_optout_append_mode: "every" },
  },
};

test("no form overwrites what a colleague has saved meanwhile", async () => {
  const page = await signedUpPage();
  page.setDefaultTimeout(10_000);
  for (const [name, form] of Object.entries(FORMS)) {
    await fill(page, form).catch((cause) => {
      throw new Error(`${name}: ${cause.message}`, { cause });
    });
  }
  await writeNote(page);
});

interface List {
  made: string;
  /** A script that saves a colleague's change. The variable `name` holds the new name. */
  theirs: string;
  /** The button that opens the row's form, and the form's field. */
  open: string;
  field?: string;
  read: string;
  /** Other fields that the colleague has changed. */
  rest?: object;
}

const COLOURED = { rest: { color: "#222222" } };

/** Keys are the routes below `/settings`. */
const LISTS: Record<string, List> = {
  tags: {
    made: `await api.tags.create({ name: "Ours", color: "#111111" })`,
    theirs: `api.tags.update(one.id, { name, color: "#222222", before: {} })`,
    open: "Rename",
    read: "(await api.tags.list()).find(({ id }) => id === one.id)",
    ...COLOURED,
  },
  contactStatuses: {
    made: `await api.deals.contactStatuses.create({ name: "Ours", color: "#111111" })`,
    theirs: `api.deals.contactStatuses.update(one.id, { name, color: "#222222", before: {} })`,
    open: "Rename or recolour",
    read: "(await api.deals.contactStatuses.list()).statuses.find(({ id }) => id === one.id)",
    ...COLOURED,
  },
  dealStages: {
    made: `await api.deals.stages.create({ name: "Ours", color: "#111111" })`,
    theirs: `api.deals.stages.update(one.id, { name, color: "#222222", before: {} })`,
    open: "Rename / change color",
    read: "(await api.deals.stages.list()).find(({ id }) => id === one.id)",
    ...COLOURED,
  },
  customFields: {
    made: `await api.customFields.create({ entity: "contact", field_type: "text", label: "Ours" })`,
    theirs: "api.customFields.update(one.id, { label: name, before: {} })",
    open: "Edit label / options",
    field: "Field label",
    read: `(await api.customFields.listAll()).map(({ label }) => ({ name: label }))[0]`,
  },
  savedViews: {
    made: `await api.savedViews.create({ entity: "contacts", name: "Ours", filter_json: "{}" })`,
    theirs: `api.savedViews.update(one.id, { name, color: "#222222", before: {} })`,
    open: "Edit",
    field: "View name",
    read: "(await api.savedViews.list()).find(({ id }) => id === one.id)",
    ...COLOURED,
  },
  voicemailDrops: {
    made: `(await api.voicemailDrops.create("Ours")).drop`,
    theirs: "api.voicemailDrops.rename(one.id, name)",
    open: "Rename",
    read: "(await api.voicemailDrops.list()).drops[0]",
  },
};

test("rows of the settings ask only about fields that both have changed", async () => {
  const page = await signedUpPage();
  page.setDefaultTimeout(10_000);
  for (const [route, list] of Object.entries(LISTS)) {
    await decide(page, route, list).catch((cause) => {
      throw new Error(`${route}: ${cause.message}`, { cause });
    });
  }
});

async function decide(page: Page, route: string, list: List): Promise<void> {
  const { made, theirs, open, field = "Name", read, rest } = list;
  const run = <T>(script: string, one?: unknown, name = ""): Promise<T> =>
    page.evaluate(
      `(async (one, name) => (${script}))(${JSON.stringify(one ?? null)}, ${JSON.stringify(name)})`,
    );
  const one = await run(made);
  await goTo(page, `/settings/${route}`);
  const main = page.getByRole("main");
  const rows = main.getByRole("listitem");
  const name = rows
    .getByLabel(field, { exact: true })
    .or(page.getByRole("dialog").getByLabel(field));
  const openRow = (shown: string) =>
    rows.filter({ hasText: shown }).getByRole("button", { name: open, exact: true }).click();
  let shown = "Ours";
  // The colleague saves while the form is open, and then once more after our save.
  for (const [others, ours] of [
    [`Theirs in ${route}`, OURS],
    [`Their second in ${route}`, "Our second"],
  ] as const) {
    await openRow(shown);
    await name.fill(ours);
    await run(theirs, one, others);
    await name.press("Enter");
    await page.getByText(`Somebody else has changed this to “${others}”.`).last().waitFor();
    // Some forms close. They keep the typed text.
    if (!(await name.isVisible())) await openRow(others);
    await name.press("Enter");
    await expect.poll(() => run(read, one)).toMatchObject({ name: ours, ...rest });
    await main.getByText(ours).first().waitFor();
    shown = ours;
  }
}

test("a row reports a colleague's change even if the list was reloaded meanwhile", async () => {
  const page = await signedUpPage();
  page.setDefaultTimeout(10_000);
  await page.evaluate(`api.voicemailDrops.create("Ours")`);
  await goTo(page, "/settings/voicemailDrops");
  await page.getByRole("button", { name: "Rename" }).click();
  const name = page.getByLabel("Name", { exact: true });
  await name.fill(OURS);
  await page.evaluate(`api.voicemailDrops.list().then(({ drops }) =>
    api.voicemailDrops.rename(drops[0].id, "Theirs", "Ours"))`);
  await page.getByRole("button", { name: "Create" }).click();
  await page.getByText("Untitled drop").waitFor();
  await name.press("Enter");
  await page.getByText("Somebody else has changed this to “Theirs”.").waitFor();
  await name.press("Enter");
  await page.getByRole("listitem").filter({ hasText: OURS }).waitFor();
});

test("switching a rule on keeps what a colleague has just written", async () => {
  const page = await signedUpPage();
  page.setDefaultTimeout(10_000);
  await goTo(page, "/frontdesk");
  await page.getByRole("button", { name: /Auto-followups/ }).click();
  const on = page.getByRole("switch", { name: "Callback requested" });
  await on.waitFor();
  await page.evaluate(`api.ilvy.upsertFollowupRule({ outcome: "callback", action_type: "create_task",
    action_body: "Theirs", delay_hours: 5, enabled: true, playbook_key: null, before: {} })`);
  await on.click();
  const task = page.getByLabel("Task after “Callback requested”");
  await expect.poll(() => task.inputValue()).toBe("Theirs");
});

/** Settings that are saved one by one. `theirs` is a colleague's change, and `save` the button, if there is one. */
const LIMITS: [route: string, field: string, theirs: string, read: string, save?: string][] = [
  [
    "invoicing?tab=email",
    "Days after the due date",
    "api.invoiceSettings.remindersPut({ days: [20], before: {} })",
    "api.invoiceSettings.remindersGet().then(({ days }) => days[0])",
  ],
  [
    "emailIntegration?tab=campaigns",
    "Emails per day",
    "api.sendingSettings.update(20)",
    "api.sendingSettings.get().then((settings) => settings.daily_email_send_cap)",
    "Save",
  ],
];

test("a colleague's new days and limits are shown before they are overwritten", async () => {
  const page = await signedUpPage();
  page.setDefaultTimeout(10_000);
  for (const [route, label, theirs, read, button] of LIMITS) {
    await goTo(page, `/settings/${route}`);
    const field = page.getByLabel(label, { exact: true }).first();
    const save = page.getByRole("button", { name: button ?? "", exact: true }).last();
    await field.fill("5");
    await page.evaluate(theirs);
    await (button ? save.click() : field.blur());
    await page.getByText("Somebody else has changed this to “20”.").last().waitFor();
    expect(await page.evaluate(read), label).toBe(20);
    await field.focus();
    await (button ? save.click() : field.blur());
    await expect.poll(() => page.evaluate(read), { message: label }).toBe(5);
  }
});

test("saving a second time overwrites what somebody else has saved", async () => {
  const page = await signedUpPage();
  await goTo(page, "/settings/general");
  const name = page.getByLabel("First name", { exact: true });
  await name.fill(OURS);
  await page.evaluate(`api.onboarding.updateProfile({ first_name: "Theirs", before: {} })`);
  const save = page.getByRole("button", { name: "Save changes", exact: true });
  await save.click();
  await page.getByText("Somebody else has changed this to “Theirs”.").waitFor();
  await save.click();
  await expect
    .poll(() => page.evaluate("api.auth.getActiveSession().then(({ user }) => user.first_name)"))
    .toBe(OURS);
});

const goTo = (page: Page, route: string) => page.evaluate(`location.hash = "#${route}"`);

async function fill(page: Page, form: Case): Promise<void> {
  const run = <T>(script: string, one?: unknown): Promise<T> =>
    page.evaluate(`(async (one) => (${script}))(${JSON.stringify(one ?? null)})`);
  const main = page.getByRole("main");
  await goTo(page, "/dashboard");
  await page.getByRole("heading", { name: /Maya$/ }).waitFor();
  const one = await run<{ id: string } | null>(form.made);
  await goTo(page, form.route.replace(":id", one?.id ?? ""));
  for (const name of form.open ?? []) {
    const [button, tab] = [
      main.getByRole("button", { name, exact: true }),
      main.getByRole("tab", { name }),
    ];
    await button.or(tab).first().click();
  }
  const field = page.getByLabel(form.field, { exact: true });
  const save = page.getByRole("button", { name: form.save ?? "Save changes", exact: true });
  if (form.staysOpen) {
    await field.fill("Our first words");
    await save.click();
    await expect.poll(() => run(`JSON.stringify(${form.read})`, one)).toContain("Our first words");
  }
  await field.fill(OURS);
  await run(form.theirs, one);
  await save.click();
  await expect.poll(() => run(form.read, one)).toMatchObject(form.both);
}

/** The list of notes is reloaded while the user is writing. */
async function writeNote(page: Page): Promise<void> {
  const note = await page.evaluate<string>(`(async () => {
    const { id } = await api.contacts.create({ first_name: "Ben" });
    const note = await api.notes.create({ contact_id: id, body: "Likes oak" });
    location.hash = "#/contacts/" + id;
    return note.id;
  })()`);
  await page.getByRole("tab", { name: "Notes" }).click();
  const noteCard = page.getByRole("article").filter({ hasText: "Likes oak" });
  await noteCard.getByRole("button", { name: "Edit" }).click();
  const text = page.getByLabel("Note", { exact: true }).and(page.locator("[data-own-escape]"));
  await text.fill("Likes oak and ash");
  await page.evaluate(`api.notes.update("${note}", "Likes pine", "Likes oak")`);
  await page.evaluate(`
    const later = Date.now() + 60_000;
    window.dispatchEvent(new Event("blur"));
    Date.now = () => later;
    window.dispatchEvent(new Event("focus"));
  `);
  await page.waitForTimeout(1_000);
  expect(await text.inputValue()).toBe("Likes oak and ash");
  await text.press("Control+Enter");
  await page.getByText("Somebody else has changed this to “Likes pine”.").waitFor();
  await text.press("Control+Enter");
  await page.getByRole("article").filter({ hasText: "Likes oak and ash" }).waitFor();
}
