/** Workflows that start themselves end, also by way of other workflows, accounts or people. */
import { expect, test } from "vitest";
import { act } from "../actions.ts";
import { causesIn } from "../core/providers/webhooks.ts";
import { actingAs, causedBy } from "../core/store/acting.ts";
import { mailServer, mailTest } from "../email/testing.ts";
import { callShop, OWN } from "../phone/testing.ts";
import { testService } from "../testing.ts";
import { receiver, step, workflowsOf } from "./testing.ts";

test("a workflow that starts itself ends, and so do two that start each other", async () => {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const longer = step("update_field", { field: "source", value: "{{entity.source}}x" });
  const own = await workflows.on("contact.updated", longer);
  await workflows.on("task.created", step("create_note", { body: "n" }));
  await workflows.on(
    "note.created",
    step("delay", { delay_seconds: 120 }),
    step("create_task", { title: "t" }),
  );
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
  });
  const { id: contact_id } = body.contact;
  await client.call("PATCH", `/contacts/${contact_id}`, { source: "y" });
  await client.call("POST", "/tasks", { title: "first", contact_id });
  for (let minute = 0; minute < 10; minute++) {
    on.setTime(60_000);
    await workflows.settle(3);
  }
  expect(client.account.get("SELECT source FROM contacts")).toEqual({ source: "yx" });
  const count = (table: string) => client.account.get(`SELECT count(*) AS n FROM ${table}`);
  expect([count("tasks"), count("notes")]).toEqual([{ n: 2 }, { n: 1 }]);
  const [again, first] = await workflows.runs(own.id);
  expect(first?.status).toBe("completed");
  expect(again).toMatchObject({ status: "skipped", error: expect.stringContaining("itself") });
});

test("a chain of workflows ends after five, and the next one says why it didn't start", async () => {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const chain = [
    await workflows.on("contact.created", step("create_task", { title: "t" })),
    await workflows.on("task.created", step("create_note", { body: "n" })),
    await workflows.on("note.created", step("create_deal", { title: "d" })),
    await workflows.on("deal.created", step("apply_tag", { tag_name: "x" })),
    await workflows.on("tag.applied", step("update_field", { field: "title", value: "e" })),
    await workflows.on("deal.updated", step("create_task", { title: "never" })),
  ];
  await client.call("POST", "/contacts", { first_name: "Ada" });
  await workflows.settle(12);
  const runs = await Promise.all(chain.map(({ id }) => workflows.runs(id)));
  expect(runs.map(([run]) => run?.status)).toEqual([
    ...Array.from({ length: 5 }, () => "completed"),
    "skipped",
  ]);
  expect(runs.at(-1)?.[0]?.error).toContain("chain of workflows");
});

test("two accounts that copy their contacts to each other stop after one copy", async () => {
  const sides = await Promise.all(
    [0, 1].map(async () => {
      const on = testService();
      const client = await on.signUp();
      return { on, client, workflows: workflowsOf(client, on) };
    }),
  );
  for (const [at, side] of sides.entries()) {
    const other = sides[1 - at] as typeof side;
    const { url } = await receiver((_, headers) => {
      const causes = causesIn(new Headers(headers));
      const by = { kind: "webhook", id: "h", name: "Other" } as const;
      other.client.account.write((tx) =>
        act(causedBy(actingAs(tx, by), causes), "contact.create", { first_name: "Copy" }),
      );
      return 200;
    });
    await side.workflows.on("contact.created", step("fire_webhook", { url }));
  }
  await sides[0]?.client.call("POST", "/contacts", { first_name: "Ada" });
  for (let round = 0; round < 10; round++) {
    for (const { workflows } of sides) await workflows.settle(3);
  }
  const names = sides.map(({ client }) =>
    client.account
      .all<{ first_name: string }>("SELECT first_name FROM contacts")
      .map((c) => c.first_name),
  );
  expect(names).toEqual([["Ada", "Copy"], ["Copy"]]);
});

test("two programs that answer each other's texts stop for the day", async () => {
  const { client, service: on, twilio } = await callShop({ env: { HALVERY_TEST: "1" } });
  const workflows = workflowsOf(client, on);
  const from = "+14165550111";
  await client.call("POST", "/contacts", { first_name: "Ada", phone: from });
  const { id } = await workflows.starter("sms-autoreply");
  // This loop goes through the event of a text that was sent.
  await workflows.on("sms.sent", step("create_task", { title: "Look" }));
  await workflows.on("task.created", step("send_sms", { body: "And another thing" }));
  let answered = 0;
  for (let round = 0; round < 9; round++) {
    const sent = twilio.texts.filter(({ direction }) => direction !== "inbound").length;
    if (sent === answered && round > 0) break;
    answered = sent;
    await on.call("POST", "/test/inbound", { kind: "text", from, to: OWN, body: "Got it!" });
    await workflows.settle(4);
  }
  expect(answered).toBe(5);
  expect((await workflows.runs(id))[0]).toMatchObject({
    contact: { name: "Ada" },
    step_results: [
      { status: "skipped", detail: expect.stringContaining("answered them often enough") },
    ],
  });
});

mailTest("an email counts as an answer however its address is written", async () => {
  const { client, service: on } = await callShop({ env: { HALVERY_TEST: "1" } });
  await client.call("POST", "/email-accounts", mailServer?.mailbox("loops@letters.test"));
  const workflows = workflowsOf(client, on);
  const from = "+14165550111";
  await client.call("POST", "/contacts", { first_name: "Ada", phone: from, email: "a@far.test" });
  const send = (to: string) =>
    workflows.on("sms.received", step("send_email", { to, subject: "Thanks", body: "Soon" }));
  const made = [
    await send("{{contact.first_name}} <{{contact.email}}>"),
    await send("{{contact.email}}, bo@far.test"),
    await send("bo@far.test"),
  ];
  for (let n = 1; n <= 6; n++) {
    await on.call("POST", "/test/inbound", { kind: "text", from, to: OWN, body: `Hi ${n}` });
    await workflows.settle(3);
  }
  const last = await Promise.all(made.map(async ({ id }) => (await workflows.runs(id))[0]));
  expect(last.map((run) => run?.step_results[0]?.status)).toEqual(["skipped", "skipped", "ok"]);
});
