import { expect, test } from "vitest";
import type { UndoneReply } from "../../../domain/api/import.ts";
import type { ConsequencesReply, PlannedDeletion } from "../../../domain/api/records.ts";
import type { SavedViewsReply } from "../../../domain/api/tags.ts";
import type { WorkflowDefinition } from "../../../domain/api/workflows.ts";
import { campaignAccount } from "../../campaigns/testing.ts";
import { createContact } from "../../contacts/contacts.ts";
import { findOrCreateTag, linkTag } from "../../tags/tags.ts";
import { step, workflowsOf } from "../../workflows/testing.ts";

const LATER = Date.parse("2027-04-01T10:00Z") / 1_000;

async function shop() {
  const on = await campaignAccount();
  on.on.setTime("2027-03-01T10:00:00Z");
  const { call } = on;
  const make = async (path: string, body: object) =>
    Object.values((await call<Record<string, { id: string }>>("POST", path, body)).body)[0]?.id ??
    "";
  return {
    ...on,
    make,
    workflows: workflowsOf(on, on.on),
    asks: async (deleting: PlannedDeletion) =>
      (await call<ConsequencesReply>("POST", "/consequences", deleting)).body.consequences,
    remove: (tag: string) => call("DELETE", `/tags/${tag}`),
    undo: (tag: string) => call("POST", "/undo", { kind: "tags", ids: [tag] }),
    /** Returns the problem of each view that the test has created. */
    async views() {
      const { saved_views } = (await call<SavedViewsReply>("GET", "/saved-views")).body;
      const own = saved_views.filter(({ filter_json }) => filter_json.includes("own"));
      return Object.fromEntries(own.map(({ name, problem }) => [name, problem]));
    },
    view: (name: string, condition: object, entity_type = "contact") =>
      make("/saved-views", {
        name,
        entity_type,
        filter_json: JSON.stringify({ conditions: [{ id: "own", ...condition }] }),
      }),
    campaignNow: async (id: string) =>
      (await call<{ campaign: { status: string; problem: string } }>("GET", `/campaigns/${id}`))
        .body.campaign,
  };
}

test("workflows and campaigns that exclude people by a tag stop when it is deleted; those that only add it go on", async () => {
  const on = await shop();
  const { call, make, workflows } = on;
  const ids = on.account.write((tx) => {
    const tag = findOrCreateTag(tx, "No newsletter").id;
    const { id } = createContact(tx, { first_name: "Ada", email: "ada@x.example" });
    createContact(tx, { first_name: "Ben", email: "ben@x.example" });
    linkTag(tx, "contacts", [id], tag, "applied");
    return { tag, ada: id };
  });
  await workflows.settle();
  const audience_filter = { all: [{ type: "tag", op: "has_not", value: "no newsletter" }] };
  const planned = await on.campaign({ audience_filter });
  expect(
    (await call("POST", `/campaigns/${planned}/schedule`, { scheduled_at: LATER })).status,
  ).toBe(200);
  const draft = await on.campaign({ name: "Draft", audience_filter });
  const condition = { field: "entity.tags", op: "not_contains", value: "No newsletter" } as const;
  const note = step("create_note", { body: "Hi" });
  const asking = await workflows.create({
    name: "Greets",
    trigger_event: "contact.created",
    steps: [
      step("branch", {
        condition: { all: [condition] },
        else: [note],
      }),
    ],
  });
  const either = await workflows.create({
    trigger_event: "contact.created",
    condition: {
      any: ["No newsletter", "Gold"].map((value) => ({
        ...{ field: "entity.tags", op: "includes_tag" },
        value,
      })),
    },
    steps: [note],
  });
  const giving = await workflows.on(
    "contact.created",
    step("apply_tag", { tag_name: "No newsletter" }),
  );
  const removing = await workflows.on(
    "contact.updated",
    step("remove_tag", { tag_name: "No newsletter" }),
  );

  const told = await on.asks({ kind: "tags", ids: [ids.tag] });
  expect(told).toHaveLength(3);
  expect(told).toContain("The workflow “Greets” pauses.");
  await call("DELETE", `/tags/${ids.tag}`);
  const problem = "The tag “No newsletter” that it asks for was deleted.";
  expect(await on.campaignNow(planned)).toMatchObject({ status: "paused", problem });
  expect(await on.campaignNow(draft)).toMatchObject({ status: "draft", problem });
  expect((await call("POST", `/campaigns/${draft}/send-now`)).status).toBe(409);
  expect(await workflows.get(asking.id)).toMatchObject({ is_active: false, problem });
  expect((await workflows.get(either.id)).is_active).toBe(true);

  await call("PATCH", `/contacts/${ids.ada}`, { city: "Oslo" });
  await workflows.settle();
  expect((await workflows.runs(removing.id))[0]?.status).toBe("completed");
  expect(
    on.account.all("SELECT 1 FROM tags WHERE deleted_at IS NULL AND name = 'No newsletter'"),
  ).toEqual([]);
  await make("/contacts", { first_name: "Cleo" });
  await workflows.settle();
  expect((await workflows.runs(giving.id))[0]?.status).toBe("completed");

  await call("PATCH", `/campaigns/${draft}`, {
    audience_filter: { all: [{ type: "all_contacts" }] },
  });
  expect(await on.campaignNow(draft)).toMatchObject({ problem: null });
});

test("a deleted field stops the views and workflows that depend on it, until it is restored", async () => {
  const { call, make, workflows, asks } = await shop();
  const field = { entity_type: "contact", name: "No mail", type: "text" };
  const id = await make("/custom-fields", field);
  await make("/custom-fields", { ...field, entity_type: "deal" });
  const filter = {
    conditions: [{ id: "1", fieldKey: "custom__no_mail", operator: "ne", value: "yes" }],
  };
  for (const entity_type of ["contact", "deal"]) {
    await make("/saved-views", {
      entity_type,
      name: entity_type,
      filter_json: JSON.stringify(filter),
    });
  }
  const when = (name: string, at: string): Partial<WorkflowDefinition> => ({
    name,
    trigger_event: "contact.created",
    condition: { all: [{ field: at, op: "not_equals", value: "yes" }] },
    steps: [step("create_note", { body: "Hi" })],
  });
  const asking = await workflows.create(when("Asks", "contact.cf.no_mail"));
  const other = await workflows.create(when("Other", "deal.cf.no_mail"));
  const paused = await workflows.create({
    ...when("Paused", "entity.cf.no_mail"),
    is_active: false,
  });
  const views = async () =>
    (await call<SavedViewsReply>("GET", "/saved-views")).body.saved_views
      .filter(({ name }) => ["contact", "deal"].includes(name))
      .map((view) => view.problem);
  expect((await asks({ kind: "custom_fields", ids: [id] })).sort()).toEqual([
    "The view “contact” shows nothing until its filter is changed.",
    "The workflow “Asks” pauses.",
  ]);
  await call("DELETE", `/custom-fields/${id}`);
  expect(await views()).toEqual(["The field “No mail” that it asks for was deleted.", null]);
  expect((await workflows.get(asking.id)).is_active).toBe(false);
  expect((await workflows.get(paused.id)).problem).toContain("“No mail”");
  expect((await workflows.get(other.id)).is_active).toBe(true);
  await call("POST", "/undo", { kind: "custom_fields", ids: [id] });
  expect(await views()).toEqual([null, null]);
  expect(await workflows.get(asking.id)).toMatchObject({ is_active: true, problem: null });
  expect(await workflows.get(paused.id)).toMatchObject({ is_active: false, problem: null });
});

test("steps and ongoing campaigns continue with the status and the stage that replace the deleted ones", async () => {
  const on = await shop();
  const { call, make, workflows, account } = on;
  const [former, next] = [
    await make("/contact-statuses", { name: "Complaining", is_default: true }),
    await make("/contact-statuses", { name: "Content" }),
  ];
  const stages = [
    await make("/deal-stages", { name: "Quoted" }),
    await make("/deal-stages", { name: "Offered" }),
  ];
  const person = await make("/contacts", { first_name: "Ada", email: "ada@x.example" });
  const series = await on.campaign({ enrolment_mode: "ongoing" });
  await call("POST", `/campaigns/${series}/send-now`);
  await on.pass(2);
  const { id } = await workflows.on(
    "contact.updated",
    step("set_status", { status: former, status_name: "Complaining" }),
    step("create_deal", { title: "Roof", stage_id: stages[0], stage_name: "Sales › Quoted" }),
    step("move_deal_stage", { deal_id: "{{steps.s2.output.deal_id}}", stage_id: stages[0] }),
  );
  await call("DELETE", `/contact-statuses/${former}?move_to=${next}`);
  expect(account.get("SELECT joined_in FROM campaign_recipients")).toEqual({ joined_in: next });
  expect(account.get("SELECT is_default FROM contact_statuses WHERE id = ?", next)).toEqual({
    is_default: 1,
  });
  await make("/deals", { title: "Shed", stage_id: stages[0] });
  await call("DELETE", `/deal-stages/${stages[0]}?reassign_to=${stages[1]}`);
  expect((await workflows.get(id)).steps.map(({ config }) => config)).toMatchObject([
    { status: next, status_name: "Content" },
    { stage_id: stages[1], stage_name: "Sales › Offered" },
    { stage_id: stages[1] },
  ]);
  await call("PATCH", `/contacts/${person}`, { city: "Oslo" });
  await workflows.settle();
  expect(account.get("SELECT stage_id FROM deals WHERE title = 'Roof'")).toEqual({
    stage_id: stages[1],
  });
});

const gone = (...tags: string[]) =>
  tags.map((tag) => `The tag “${tag}” that it asks for was deleted.`).join(" ");

test("a filter for any of several tags works with the others, until the last one is deleted", async () => {
  const { make, workflows, campaign, campaignNow, remove, undo, view, views } = await shop();
  const names = ["Lead", "Hot"];
  const [lead = "", hot = ""] = [
    await make("/tags", { name: "Lead" }),
    await make("/tags", { name: "Hot" }),
  ];
  await view("Any", { fieldKey: "tags", operator: "in", value: names });
  await view("None", { fieldKey: "tags", operator: "not_in", value: names });
  const any = names.map((value) => ({ type: "tag", op: "has", value }));
  const sale = await campaign({ audience_filter: { any } });
  const { id: daily } = await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "daily", time_of_day: "10:00", audience: { tags: names } },
    steps: [step("create_note", { body: "Hi" })],
  });
  const lacking = async () => ({
    ...(await views()),
    sale: (await campaignNow(sale)).problem,
    daily: (await workflows.get(daily)).problem,
  });
  await remove(hot);
  expect(await lacking()).toEqual({ Any: null, None: gone("Hot"), sale: null, daily: null });
  await remove(lead);
  const last = gone("Lead");
  expect(await lacking()).toEqual({
    Any: last,
    None: gone("Hot", "Lead"),
    sale: last,
    daily: last,
  });
  await undo(lead);
  expect(await lacking()).toEqual({ Any: null, None: gone("Hot"), sale: null, daily: null });
});

test("when a deleted tag is restored, everything that it had stopped goes on, and nothing else", async () => {
  const on = await shop();
  const { call, make, workflows, account, campaign, campaignNow, remove, undo } = on;
  on.addContacts(1);
  const [vip, gold] = [await make("/tags", { name: "VIP" }), await make("/tags", { name: "Gold" })];
  const out = (value: string) => ({ type: "tag", op: "has_not", value });
  const campaigns: Record<string, string> = {};
  for (const name of ["planned", "paused", "sending", "sent"]) {
    const enrolment_mode = name === "sending" ? "ongoing" : "once";
    const audience_filter = { all: [out("VIP")] };
    campaigns[name] = await campaign({ name, audience_filter, enrolment_mode });
    const isPlanned = name.startsWith("p");
    const [path, body] = isPlanned ? ["schedule", { scheduled_at: LATER }] : ["send-now"];
    expect((await call("POST", `/campaigns/${campaigns[name]}/${path}`, body)).status).toBe(200);
  }
  await call("POST", `/campaigns/${campaigns.paused}/pause`);
  await on.pass(20);
  const unless = async (name: string, ...tags: string[]) =>
    workflows.create({
      name,
      trigger_event: "contact.created",
      condition: {
        all: tags.map((value) => ({ field: "entity.tags", op: "not_contains", value })),
      },
      steps: [step("create_note", { body: "Hi" })],
    });
  const [one, both, failing] = [
    await unless("One", "VIP"),
    await unless("Both", "VIP", "Gold"),
    await unless("Failing", "VIP"),
  ];
  account.write((tx) =>
    tx.run(
      "UPDATE workflows SET is_active = 0, last_status = 'auto_paused', consecutive_failures = 20 WHERE id = ?",
      failing.id,
    ),
  );
  const states = async () => {
    const all = Object.entries(campaigns).map(async ([name, id]) => {
      const { status, problem } = await campaignNow(id);
      return [name, problem ?? status];
    });
    const active = [one, both, failing].map(async ({ id, name }) => {
      const { is_active, problem } = await workflows.get(id);
      return [name, problem ?? is_active];
    });
    return Object.fromEntries(await Promise.all([...all, ...active]));
  };
  const before = await states();
  expect(before).toMatchObject({ planned: "scheduled", sending: "sending", sent: "sent" });
  // The warning doesn't mention campaigns that were sent already.
  expect((await on.asks({ kind: "tags", ids: [vip] })).join()).not.toContain("“sent”");

  await remove(gold);
  await remove(vip);
  const stopped = gone("VIP");
  expect(await states()).toEqual({
    ...{ planned: stopped, paused: stopped, sending: stopped, sent: "sent" },
    ...{ One: stopped, Both: gone("Gold", "VIP"), Failing: stopped },
  });
  await undo(vip);
  expect(await states()).toEqual({ ...before, Both: gone("Gold") });
  await undo(gold);
  expect(await states()).toEqual(before);
  await make("/contacts", { first_name: "Ada", email: "ada@x.example" });
  await on.pass(400);
  expect(on.resend.mails.map(({ to }) => to)).toContainEqual(["ada@x.example"]);
});

test("a workflow may name a status by its id, and the status of a quote isn't one of a contact", async () => {
  const { call, make, workflows, asks } = await shop();
  const [sent, other] = [
    await make("/contact-statuses", { name: "Sent" }),
    await make("/contact-statuses", { name: "Other" }),
  ];
  const when = (trigger_event: string, field: string, value: string) =>
    workflows.create({
      trigger_event,
      condition: { all: [{ field, op: "equals", value }] },
      steps: [step("create_note", { body: "Hi" })],
    });
  const becoming = await when("contact.status_changed", "trigger.payload.to_status_id", sent);
  const paper = await when("quote.issued", "entity.status", "sent");
  await call("PATCH", `/contact-statuses/${sent}`, { name: "Mailed" });
  expect((await workflows.get(paper.id)).condition?.all?.[0]?.value).toBe("sent");
  expect(await asks({ kind: "contact_statuses", ids: [sent], next: other })).toEqual([
    "The workflow “W” pauses.",
  ]);
  await call("DELETE", `/contact-statuses/${sent}?move_to=${other}`);
  expect((await workflows.get(becoming.id)).is_active).toBe(false);
});

test("an undone import keeps its tag if a workflow uses that", async () => {
  const { call, account, workflows } = await shop();
  const batch_id = "0190d5a0-0000-7000-8000-000000000001";
  const rows = [{ first_name: "Bo", email: "bo@x.example", tags: ["Fair", "Other"] }];
  const body = { rows, batch_id, custom_name: "Fair", extra_tags: [] };
  expect((await call("POST", "/import/contacts", body)).status).toBe(200);
  await workflows.on("contact.created", step("remove_tag", { tag_name: "fair" }));
  const undo = () => call<UndoneReply>("POST", `/batches/${batch_id}/undo`);
  while ((await undo()).body.more);
  const tags = "SELECT name FROM tags WHERE deleted_at IS NULL";
  expect(account.all(tags)).toEqual([{ name: "Fair" }]);
});
