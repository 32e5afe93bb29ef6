import { expect, test } from "vitest";
import type { ConsequencesReply, Deleting } from "../../../domain/api/records.ts";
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
    asks: async (deleting: Deleting) =>
      (await call<ConsequencesReply>("POST", "/consequences", deleting)).body.consequences,
    campaignNow: async (id: string) =>
      (await call<{ campaign: { status: string; problem: string } }>("GET", `/campaigns/${id}`))
        .body.campaign,
  };
}

test("what keeps people out by a tag stops when that is deleted; what only gives it goes on", async () => {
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

test("a deleted field stops the views and workflows that ask for it, until it is brought back", async () => {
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

test("steps and series go on with the status and the stage that others went to", async () => {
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
