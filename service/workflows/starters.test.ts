/** Runs each workflow template, from its event to its effect. */
import { expect, test } from "vitest";
import { mailAccount, mailTest } from "../email/testing.ts";
import { callShop, OWN } from "../phone/testing.ts";
import { testService } from "../testing.ts";
import { receiver, workflowsOf } from "./testing.ts";

const ADA = { first_name: "Ada", last_name: "King", phone: "+14165550111" };

test("a contact with a source is tagged, another one isn't", async () => {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const { id } = await workflows.starter("tag-leads-with-source");
  await client.call("POST", "/contacts", { first_name: "Web", source: "Website" });
  await client.call("POST", "/contacts", { first_name: "None" });
  await workflows.settle();
  const tagged = client.account.all(
    `SELECT c.first_name, t.name FROM contact_tags l JOIN contacts c ON c.id = l.contact_id
     JOIN tags t ON t.id = l.tag_id`,
  );
  expect(tagged).toEqual([{ first_name: "Web", name: "lead" }]);
  expect((await workflows.runs(id)).map(({ status }) => status)).toEqual(["skipped", "completed"]);
});

test("a contact's text is answered, and a contact's call becomes a task", async () => {
  const { client, service: on, twilio, pass } = await callShop({ env: { HALVERY_TEST: "1" } });
  const workflows = workflowsOf(client, on);
  await client.call("POST", "/contacts", ADA);
  await workflows.starter("sms-autoreply");
  await workflows.starter("inbound-call-followup");
  const inbound = (fields: object) => on.call("POST", "/test/inbound", { to: OWN, ...fields });
  await inbound({ kind: "text", from: ADA.phone, body: "Hello" });
  await inbound({ kind: "text", from: "+14165550199", body: "Wrong number?" });
  await inbound({ kind: "call", from: ADA.phone });
  await workflows.settle();
  await pass(1_000);
  const sent = twilio.texts.filter(({ direction }) => direction !== "inbound");
  expect(sent.map(({ to, body }) => [to, body.split("\n")[0]])).toEqual([
    [ADA.phone, expect.stringContaining("Thanks Ada, got your message")],
  ]);
  const tasks = client.account.all("SELECT title, description, due_at FROM tasks");
  expect(tasks).toEqual([
    {
      title: "Call back Ada",
      description: "They called — follow up.",
      due_at: "2027-03-02T00:00:00.000Z",
    },
  ]);
});

mailTest(
  "new contacts are welcomed by email, and the owner gets an email about a won deal",
  async () => {
    const { client, connect, halvery: on, arrived } = await mailAccount({ clock: "moved" });
    await connect();
    const workflows = workflowsOf(client, on);
    await workflows.starter("welcome-email");
    await workflows.starter("deal-won-notify", (text) =>
      text.replace("CHANGE-ME@example.com", "boss@world.test"),
    );
    const name = `Ada${Date.now()}`;
    await client.call("POST", "/contacts", { first_name: name, email: "ada@world.test" });
    const { body } = await client.call<{ deal: { id: string } }>("POST", "/deals", {
      title: `Roof <${name}>`,
      value_cents: 120_050,
    });
    const won = client.account.get<{ id: string }>("SELECT id FROM deal_stages WHERE is_won = 1");
    await client.call("PATCH", `/deals/${body.deal.id}`, { stage_id: won?.id });
    await workflows.settle();
    const [welcome] = await arrived(`Welcome, ${name}`);
    expect(welcome).toContain(`Hi ${name},`);
    const [told] = await arrived(`Deal won: Roof <${name}>`);
    expect(told).toContain("Amount: $1,200.50");
    expect(told).toContain(`&lt;${name}&gt;`);
  },
);

test("a webhook is posted at 9 on weekdays, and its run fails until the address is filled in", async () => {
  const { posts, url } = await receiver();
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const { id } = await workflows.starter("daily-digest-webhook");
  const { id: whole } = await workflows.starter("daily-digest-webhook", (text) =>
    text.replace("https://CHANGE-ME.example.com/webhook", url),
  );
  // One week, beginning on a Monday.
  await on.passDays(7);
  await workflows.settle();
  expect(posts).toHaveLength(5);
  expect(JSON.parse(posts[0]?.body ?? "")).toEqual({
    trigger: { event: null, entity_type: null, entity_id: null, payload: null },
    entity: {},
  });
  const [run] = await workflows.runs(whole);
  expect(run).toMatchObject({ status: "completed", step_results: [{ detail: "HTTP 200" }] });
  expect((await workflows.runs(id))[0]?.error).toContain("CHANGE-ME");
});
