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

test("workflows go on by a tag that has a new name, and so do links, forms and campaigns", async () => {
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
  // What is no name stays as it is.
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

test("workflows go on by a stage, a status and a form with new names", async () => {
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
