import { expect, test } from "vitest";
import type { InboundWebhookCreated } from "../../domain/api/connections.ts";
import type { WorkflowCondition } from "../../domain/api/workflows.ts";
import { testService } from "../testing.ts";
import { step, workflowsOf } from "./testing.ts";

async function shop() {
  const on = testService();
  const client = await on.signUp();
  const make = async (path: string, body: object) => {
    const reply = await client.call<Record<string, { id: string }>>("POST", path, body);
    expect(reply.status, path).toBeLessThan(300);
    return Object.values(reply.body)[0]?.id ?? "";
  };
  const rename = async (path: string, name: string) =>
    expect((await client.call("PATCH", path, { name })).status).toBe(200);
  return { on, client, workflows: workflowsOf(client, on), make, rename };
}

test("workflows, webhooks, forms and campaigns follow a tag to its new name", async () => {
  const { on, client, workflows, make, rename } = await shop();
  const { account, call } = client;
  const tag = await make("/tags", { name: "VIP" });
  const note = step("create_note", { body: "{{trigger.event}}" });
  const onTag = (condition: WorkflowCondition) =>
    workflows.create({
      trigger_event: "tag.applied",
      condition: { all: [condition] },
      steps: [note],
    });
  await onTag({ field: "trigger.payload.tag_name", op: "equals", value: "vip" });
  await onTag({ field: "entity.tags", op: "includes_tag", value: "VIP" });
  // This condition compares a city, not a tag.
  const other = await onTag({ field: "entity.city", op: "equals", value: "VIP" });
  await workflows.on("contact.created", step("apply_tag", { tag_name: "Vip" }));
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "daily", time_of_day: "10:00", audience: { tags: ["VIP"] } },
    steps: [step("create_task", { title: "Call {{first_name}}" })],
  });
  const event = "contact.find_or_create";
  const mapping = { actions: [{ event, fields: { email: "tags" }, static: { tags: "web,VIP" } }] };
  const { body } = await call<InboundWebhookCreated>("POST", "/inbound-webhooks", {
    name: "Web",
    mapping_mode: "mapped",
    mapping,
  });
  const form = await make("/forms", { template_id: "contact-me" });
  await call("PATCH", `/forms/${form}`, { tags: ["VIP"] });
  const audience_filter = { any: [{ type: "tag", op: "has_not", value: "vip" }] };
  const campaign = await make("/campaigns", { name: "Sale", audience_filter });
  await rename(`/tags/${tag}`, "Vip");
  await rename(`/tags/${tag}`, "Gold, first");
  await make("/contacts", { first_name: "Ada" });
  await workflows.settle();
  on.setTime("2027-03-01T10:00:01Z");
  await workflows.settle();
  expect(account.all("SELECT body FROM notes")).toEqual([
    { body: "tag.applied" },
    { body: "tag.applied" },
  ]);
  expect(account.all("SELECT title FROM tasks")).toEqual([{ title: "Call Ada" }]);
  expect((await workflows.get(other.id)).condition?.all?.[0]?.value).toBe("VIP");
  const post = new Request(body.url, {
    method: "POST",
    body: JSON.stringify({ tags: "b@x.test" }),
  });
  post.headers.set("content-type", "application/json");
  expect((await on.service.fetch(post)).status).toBe(200);
  const tags =
    "SELECT name FROM tags WHERE name IN ('web', 'VIP', 'Gold', 'Gold, first') ORDER BY name";
  expect(account.all(tags)).toEqual([{ name: "Gold, first" }, { name: "web" }]);
  expect(account.get("SELECT tags FROM lead_forms")).toEqual({ tags: '["Gold, first"]' });

  expect((await call("GET", `/campaigns/${campaign}`)).body).toMatchObject({
    campaign: { audience_filter: { any: [{ op: "has_not", value: "Gold, first" }] } },
  });
  const config = { campaign_id: campaign, campaign_name: "Sale" };
  const enrolling = await workflows.on("contact.created", step("add_to_campaign", config));
  await rename(`/campaigns/${campaign}`, "Spring sale");
  expect((await workflows.get(enrolling.id)).steps[0]?.config.campaign_name).toBe("Spring sale");
});

test("workflows follow a stage, a status and a form to their new names", async () => {
  const { client, workflows, make, rename } = await shop();
  const stage = await make("/deal-stages", { name: "Quoted" });
  const status = await make("/contact-statuses", { name: "Client" });
  const when = (trigger_event: string, field: string, value: string) =>
    workflows.create({
      trigger_event,
      condition: { any: [{ field, op: "equals", value }] },
      steps: [
        step("move_deal_stage", { stage_id: stage, stage_name: "Sales › Quoted" }),
        step("set_status", { status, status_name: "Client" }),
        step("create_task", { title: value }),
      ],
    });
  const { id } = await when("deal.stage_changed", "trigger.payload.to_stage_name", "Quoted");
  await when("contact.status_changed", "entity.status", "Client");
  const sales = client.account.get<{ id: string }>("SELECT id FROM pipelines")?.id;
  await rename(`/pipelines/${sales}`, "Sales");
  await rename(`/deal-stages/${stage}`, "Offer $& sent");
  await rename(`/contact-statuses/${status}`, "Regular");
  await rename(`/pipelines/${sales}`, "Quoted & sold");
  const deal = await make("/deals", { title: "Roof" });
  await client.call("PATCH", `/deals/${deal}`, { stage_id: stage });
  const contact = await make("/contacts", { first_name: "Ada" });
  await client.call("PATCH", `/contacts/${contact}`, { status_id: status });
  await workflows.settle();
  const tasks = client.account.all("SELECT title FROM tasks ORDER BY title");
  expect(tasks).toEqual([{ title: "Client" }, { title: "Quoted" }]);
  expect((await workflows.get(id)).steps.map(({ config }) => config)).toMatchObject([
    { stage_name: "Quoted & sold › Offer $& sent" },
    { status_name: "Regular" },
    { title: "Quoted" },
  ]);

  const form = await make("/forms", { template_id: "contact-me" });
  const { name = "" } = client.account.get<{ name: string }>("SELECT name FROM lead_forms") ?? {};
  const byForm = await when("form.submitted", "trigger.payload.form_name", name);
  await client.call("PATCH", `/forms/${form}`, { name: "Ask us" });
  expect((await workflows.get(byForm.id)).condition?.any?.[0]?.value).toBe("Ask us");
});

test("workflows and views follow a choice of a custom field to its new name", async () => {
  const { client, workflows, make } = await shop();
  const { account, call } = client;
  const field = { name: "Mail", type: "select", options: ["Yes", "No mail", "Later"] };
  const id = await make("/custom-fields", { ...field, entity_type: "contact" });
  await make("/custom-fields", { ...field, entity_type: "deal" });
  const notAsked = { op: "not_equals", value: "no mail" } as const;
  const condition = { all: [{ field: "cf.mail", ...notAsked }] };
  const steps = [step("create_task", { title: "Write to {{first_name}}" })];
  const writing = await workflows.create({ trigger_event: "contact.updated", condition, steps });
  const ofDeals = { all: [{ field: "entity.cf.mail", ...notAsked }] };
  const deals = await workflows.create({
    trigger_event: "deal.created",
    condition: ofDeals,
    steps,
  });
  const config = { field_key: "mail", value: "No mail" };
  const setting = await workflows.on("contact.created", step("set_custom_field", config));
  const conditions = [{ id: "1", fieldKey: "custom__mail", operator: "ne", value: "No mail" }];
  const filter_json = JSON.stringify({ conditions });
  for (const entity_type of ["contact", "deal"]) {
    await make("/saved-views", { entity_type, name: "Mail", filter_json });
  }
  const [ada, bo] = [
    await make("/contacts", { first_name: "Ada" }),
    await make("/contacts", { first_name: "Bo" }),
  ];
  await workflows.settle();
  const rename = (options: string[], ...follows: object[]) =>
    call("PATCH", `/custom-fields/${id}`, { options, follows });

  // The user lets records keep the old choice.
  await rename(["Yes", "Never", "Later"]);
  expect((await workflows.get(writing.id)).condition).toEqual(condition);
  await rename(field.options);
  await rename(["Yes", "Never write", "Later"], { from: "No mail", to: "Never write" });
  await call("PATCH", `/contacts/${ada}`, { custom_fields: { mail: "Yes" } });
  await call("PATCH", `/contacts/${bo}`, { city: "Oslo" });
  await workflows.settle();
  expect(account.all("SELECT title FROM tasks")).toEqual([{ title: "Write to Ada" }]);
  expect((await workflows.get(setting.id)).steps[0]?.config.value).toBe("Never write");
  expect((await workflows.get(deals.id)).condition).toEqual(ofDeals);
  const views = "SELECT filter_json AS f FROM saved_views WHERE name = 'Mail' ORDER BY entity_type";
  const renamed = filter_json.replace("No mail", "Never write");
  expect(account.all(views)).toEqual([{ f: renamed }, { f: filter_json }]);

  // If no record has the old choice, the page doesn't ask, and filters and steps are updated.
  await call("PATCH", `/contacts/${bo}`, { custom_fields: { mail: null } });
  await rename(["Yes", "Not now", "Later"]);
  expect((await workflows.get(writing.id)).condition?.all?.[0]?.value).toBe("Not now");
});

test("a run that waits while its tag is renamed still recognises the tag", async () => {
  const { on, client, workflows, make, rename } = await shop();
  const tag = await make("/tags", { name: "VIP" });
  const isVip = { field: "trigger.payload.tag_name", op: "equals", value: "VIP" } as const;
  await workflows.on(
    "tag.applied",
    step("delay", { delay_seconds: 120 }),
    step("branch", {
      condition: { all: [isVip] },
      else: [step("create_note", { body: "Another tag" })],
    }),
  );
  const id = await make("/contacts", { first_name: "Ada" });
  await client.call("PATCH", `/contacts/${id}/tags`, { add: [tag] });
  await workflows.settle();
  await rename(`/tags/${tag}`, "Gold");
  on.setTime(3 * 60_000);
  await workflows.settle();
  expect(client.account.all("SELECT status FROM workflow_runs")).toEqual([{ status: "completed" }]);
  expect(client.account.all("SELECT body FROM notes")).toEqual([]);
});

test("a filter that excludes two stages of the same name also excludes the one that is renamed", async () => {
  const { client, workflows, make, rename } = await shop();
  const { account } = client;
  const pipeline_id = await make("/pipelines", { name: "Repairs" });
  const [lost] = account.all<{ id: string; name: string }>(
    "SELECT id, name FROM deal_stages WHERE is_lost AND pipeline_id = ?",
    pipeline_id,
  );
  const [field, value] = ["trigger.payload.to_stage_name", lost?.name ?? ""];
  const all = [{ field, op: "not_equals", value } as const];
  const steps = [step("create_task", { title: "Go on with {{entity.title}}" })];
  const { id } = await workflows.create({
    trigger_event: "deal.stage_changed",
    condition: { all },
    steps,
  });
  const conditions = [{ id: "1", fieldKey: "stage_name", operator: "ne", value }];
  const filter_json = JSON.stringify({ conditions });
  await make("/saved-views", { entity_type: "deal", name: "Going on", filter_json });
  await rename(`/deal-stages/${lost?.id}`, "No repair");
  const added = { value: "No repair" };
  expect((await workflows.get(id)).condition).toEqual({ all: [...all, { ...all[0], ...added }] });
  const view = account.get<{ f: string }>(
    "SELECT filter_json AS f FROM saved_views WHERE name = 'Going on'",
  );
  expect(JSON.parse(view?.f ?? "")).toMatchObject({
    conditions: [...conditions, { fieldKey: "stage_name", operator: "ne", ...added }],
  });
});
