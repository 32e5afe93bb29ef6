/** Steps that use other areas or other companies. */

import { expect, test } from "vitest";
import type { SendCaps } from "../../../domain/api/workflows.ts";
import { DAY_MS, HOUR_MS } from "../../../domain/durations.ts";
import { campaignAccount } from "../../campaigns/testing.ts";
import { deskShop } from "../../frontdesk/testing.ts";
import { ADA, callShop } from "../../phone/testing.ts";
import { testService } from "../../testing.ts";
import { receiver, step, workflowsOf } from "../testing.ts";

test("the receptionist calls in the hours of workflows and by day at the contact's place, but at once if the user runs the workflow", async () => {
  const { client, service: on, twilio } = await deskShop();
  const workflows = workflowsOf(client, on);
  // The time is Monday, 9 am, and 4 am in Toronto.
  const window = { days: [1], start_hour: 10, end_hour: 14 };
  await client.call("PUT", "/workflows/send-window", { window });
  const { id } = await workflows.on("contact.created", step("ilvy_call"));
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const called = () => twilio.calls.legs.filter(({ to }) => to === ADA).length;
  await workflows.settle();
  expect([called(), (await workflows.get(id)).paused_runs]).toEqual([0, 1]);
  on.setTime(3 * HOUR_MS);
  await workflows.settle();
  expect(called()).toBe(0);
  on.setTime(HOUR_MS);
  await workflows.settle();
  expect(called()).toBe(1);
  expect((await workflows.runs(id))[0]).toMatchObject({
    status: "completed",
    step_results: [{ status: "ok", detail: "Calling Ada" }],
  });
  on.setTime("2027-03-08T11:00:00Z");
  const contact = client.account.get<{ id: string }>("SELECT id FROM contacts");
  const ada = { entity_type: "contact", entity_id: contact?.id };
  await client.call("POST", `/workflows/${id}/run`, ada);
  expect(called()).toBe(2);
  // The budget for her calls is spent for today.
  await client.call("PUT", "/frontdesk-spending", {
    daily_spend_cap_cents: 0,
    monthly_spend_cap_cents: 100,
  });
  await client.call("POST", `/workflows/${id}/run`, ada);
  const [run] = await workflows.runs(id);
  expect([called(), run?.status]).toEqual([2, "paused"]);
  expect(run?.error).toContain("waits until 2027-03-09 00:00");
});

test("the receptionist doesn't call contacts in the morning who have replied at night", async () => {
  const { client, service: on, twilio } = await deskShop();
  const workflows = workflowsOf(client, on);
  // The time in Toronto is 4 am.
  const wait = step("delay", { delay_seconds: 86_400, stop_if: { reply: true } });
  const { id } = await workflows.on("contact.created", wait, step("ilvy_call"));
  for (const phone of [ADA, "+14165550122"]) {
    await client.call("POST", "/contacts", { first_name: "C", phone });
  }
  await workflows.settle();
  on.setTime("2027-03-02T09:05:00Z");
  await workflows.settle();
  expect((await workflows.get(id)).paused_runs).toBe(2);
  twilio.receive(ADA, "Yes, please");
  on.setTime("2027-03-02T13:00:01Z");
  await workflows.settle();
  const called = twilio.calls.legs.map(({ to }) => to);
  expect([called.includes(ADA), called.includes("+14165550122")]).toEqual([false, true]);
});

test("the receptionist calls the person whom the step names, or nobody", async () => {
  const { client, service: on, twilio } = await deskShop();
  on.setTime("2027-03-01T16:00:00Z");
  const workflows = workflowsOf(client, on);
  const made = [
    await workflows.on("deal.created", step("ilvy_call", { contact_id: "{{contact.cf.partner}}" })),
    await workflows.on("deal.created", step("ilvy_call", { contact_id: "{{entity.id}}" })),
  ];
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    phone: ADA,
  });
  await client.call("POST", "/deals", { title: "Roof", contact_id: body.contact.id });
  await workflows.settle();
  const runs = await Promise.all(made.map(({ id }) => workflows.runs(id)));
  expect(runs.map(([run]) => run?.step_results[0]?.status)).toEqual(["skipped", "ok"]);
  expect(twilio.calls.legs.filter(({ to }) => to === ADA)).toHaveLength(1);
});

test("a contact is added to an ongoing campaign once, and not to one that isn't sending", async () => {
  const { call, account, token, on, campaign } = await campaignAccount();
  const workflows = workflowsOf({ call, account, token }, on);
  const audience_filter = { all: [{ type: "tag", value: "Nobody yet" }] };
  const campaign_id = await campaign({ enrolment_mode: "ongoing", audience_filter });
  const { id } = await workflows.on("contact.updated", step("add_to_campaign", { campaign_id }));
  const made = await call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    email: "ada@x.example",
  });
  for (const city of ["Ghent", "Bruges", "Ypres"]) {
    await call("PATCH", `/contacts/${made.body.contact.id}`, { city });
    await workflows.settle(3);
    if (city === "Ghent") await call("POST", `/campaigns/${campaign_id}/send-now`);
  }
  const results = (await workflows.runs(id)).map(({ step_results: [one] }) => one?.status);
  expect(results).toEqual(["skipped", "ok", "failed"]);
  expect(account.get("SELECT count(*) AS count FROM campaign_recipients")).toEqual({ count: 1 });
});

test("later steps can use the reply of a webhook, also if it failed", async () => {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const { posts, url } = await receiver(() => 500);
  const body = '{"name": "{{first_name}}"}';
  await workflows.on(
    "contact.created",
    { ...step("fire_webhook", { url: `${url}?q={{first_name}}`, body }), on_error: "continue" },
    step("create_note", {
      body: "{{steps.s1.output.status_code}} {{steps.s1.output.response_body}}",
    }),
  );
  await client.call("POST", "/contacts", { first_name: 'A "B"' });
  await workflows.settle();
  expect(posts.map((post) => JSON.parse(post.body))).toEqual([{ name: 'A "B"' }]);
  expect(client.account.get("SELECT body FROM notes")).toEqual({ body: "500 thanks" });
});

test("texts that wait for open hours or free limits are sent as soon as these allow it", async () => {
  const { client, service: on, twilio, pass } = await callShop();
  const workflows = workflowsOf(client, on);
  await workflows.on("contact.created", step("send_sms", { body: "Hi {{first_name}}" }));
  const sent = () => twilio.texts.map(({ body }) => body.split("\n")[0]);
  await client.call("PUT", "/workflows/send-caps", { sms: 0 });
  for (const first_name of ["Ada", "Bo"]) {
    await client.call("POST", "/contacts", { first_name, phone: ADA });
  }
  await workflows.settle();
  await pass(3 * DAY_MS);
  expect(sent()).toEqual([]);
  // The day is Thursday. One text may be sent on Friday, and the other on the next Friday.
  const window = { days: [5], start_hour: 9, end_hour: 10 };
  await client.call("PUT", "/workflows/send-window", { window });
  const caps = await client.call<SendCaps>("PUT", "/workflows/send-caps", { sms: 1 });
  expect(caps.body.today.sms).toBe(0);
  // These hours are at night in Toronto, so the clock there counts.
  await pass(29.5 * HOUR_MS);
  expect(sent()).toEqual(["Hi Ada"]);
  await client.call("PUT", "/workflows/send-caps", { sms: null });
  await client.call("PUT", "/workflows/send-window", { window: null });
  await pass(1_000);
  expect(sent()).toEqual(["Hi Bo", "Hi Ada"]);
});
