import { createHmac } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type {
  NewWebhook,
  WebhookCreated,
  WebhookDelivery,
  WebhookSubscription,
} from "../../../domain/api/connections.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { testService } from "../../testing.ts";
import { receiver } from "../../workflows/testing.ts";

async function shop() {
  const on = testService();
  const client = await on.signUp();
  const { call } = client;
  return {
    on,
    client,
    call,
    async listen(url: string, ...events: string[]) {
      const webhook: NewWebhook = { name: "Mine", url, events };
      return (await call<WebhookCreated>("POST", "/webhooks", webhook)).body;
    },
    async get() {
      const { body } = await call<{ subscriptions: WebhookSubscription[] }>("GET", "/webhooks");
      return body.subscriptions[0] as WebhookSubscription;
    },
    async log(id: string) {
      const path = `/webhooks/${id}/deliveries`;
      return (await call<{ deliveries: WebhookDelivery[] }>("GET", path)).body.deliveries;
    },
    addContact: (first_name: string) => call("POST", "/contacts", { first_name }),
    /** The first second creates the delivery, the second one sends it. */
    async settle(seconds = 2) {
      for (let second = 0; second < seconds; second++) {
        on.setTime(1_000);
        await on.service.tick();
      }
    },
  };
}

test("a post is signed, and keeps its id over all attempts and restarts", async () => {
  const { on, listen, addContact, settle, log, get, client } = await shop();
  let status = 500;
  const server = await receiver(() => status);
  const { subscription, secret } = await listen(server.url, "contact.created");
  await addContact("Ada");
  await settle();
  for (const minutes of [1, 5, 30, 120]) {
    on.setTime(minutes * MINUTE_MS - 3_000);
    await on.service.tick();
    const before = server.posts.length;
    on.restart();
    on.setTime(4_000);
    await on.service.tick();
    expect([minutes, server.posts.length]).toEqual([minutes, before + 1]);
  }
  expect(await get()).toMatchObject({ consecutive_failures: 1, last_status: 500 });
  status = 204;
  on.setTime(720 * MINUTE_MS);
  await on.service.tick();
  const [delivery] = await log(subscription.id);
  expect(delivery).toMatchObject({ status: "delivered", attempts: 6, response_status: 204 });
  expect(server.posts).toHaveLength(6);
  for (const { body, headers } of server.posts) {
    const hash = createHmac("sha256", secret).update(body).digest("hex");
    expect(headers).toMatchObject({
      "x-hv-event": "contact.created",
      "x-hv-delivery": delivery?.id,
      "x-hv-signature": `sha256=${hash}`,
    });
  }
  expect(JSON.parse(server.posts[0]?.body ?? "")).toMatchObject({
    type: "contact.created",
    user_id: client.account.id,
    data: { first_name: "Ada" },
  });
  expect((await get()).consecutive_failures).toBe(0);
});

test("a post that nobody takes is dead after the last delay, and can be started again", async () => {
  const { on, call, listen, addContact, settle, log } = await shop();
  const server = await receiver(() => 500);
  const { subscription } = await listen(server.url, "*");
  await addContact("Ada");
  await settle();
  for (let day = 0; day < 2; day++)
    for (let hour = 0; hour < 24; hour++) {
      on.setTime(60 * MINUTE_MS);
      await on.service.tick();
    }
  const [dead] = await log(subscription.id);
  expect(dead).toMatchObject({ status: "dead", attempts: 6, response_body: "thanks" });
  await call("POST", `/webhooks/${subscription.id}/deliveries/${dead?.id}/retry`);
  await settle();
  expect((await log(subscription.id))[0]).toMatchObject({ status: "failed", attempts: 7 });
  const elsewhere = await on.signUp();
  const path = `/webhooks/${subscription.id}/deliveries/${dead?.id}/retry`;
  expect((await elsewhere.call("POST", path)).status).toBe(404);
});

test("a receiver that is away for too long is paused, and gets everything that it missed once it is resumed", async () => {
  const { on, call, listen, addContact, settle, get, log } = await shop();
  let status = 500;
  const server = await receiver(() => status);
  const { subscription } = await listen(server.url, "contact.created");
  for (let at = 0; at < 21; at++) await addContact(`C${at}`);
  await settle(3);
  expect(await get()).toMatchObject({ is_active: true, consecutive_failures: 21 });
  for (const minutes of [1, 5, 30, 120, 720]) {
    on.setTime(minutes * MINUTE_MS);
    await settle();
  }
  expect(await get()).toMatchObject({ is_active: false, consecutive_failures: 21 });
  const tried = server.posts.length;
  await addContact("Meanwhile");
  on.setTime(60 * MINUTE_MS);
  await settle();
  expect(server.posts).toHaveLength(tried);
  const outbox = join(on.service.dataDir, "outbox");
  const mails = readdirSync(outbox).map((file) => readFileSync(join(outbox, file), "utf8"));
  expect(mails.filter((mail) => mail.includes("taken anything"))).toHaveLength(1);
  status = 200;
  await call("PATCH", `/webhooks/${subscription.id}`, { is_active: true });
  await settle();
  expect(await get()).toMatchObject({ is_active: true, consecutive_failures: 0 });
  expect((await log(subscription.id)).map(({ status }) => status)).toEqual(
    Array(22).fill("delivered"),
  );
  // Events during a pause by the user aren't sent.
  await call("PATCH", `/webhooks/${subscription.id}`, { is_active: false });
  await addContact("Unheard");
  await settle();
  await call("PATCH", `/webhooks/${subscription.id}`, { is_active: true });
  await settle();
  expect(await log(subscription.id)).toHaveLength(22);
});

test("a test sends an example record that isn't stored, and a webhook only gets the events that it chose", async () => {
  const { client, call, listen, addContact, settle } = await shop();
  const server = await receiver();
  const { subscription } = await listen(server.url, "invoice.paid", "deal.won");
  await addContact("Ada");
  const { body } = await call("POST", `/webhooks/${subscription.id}/test`);
  expect(body).toEqual({ ok: true, event_type: "deal.won" });
  await settle();
  expect(server.posts.map((post) => JSON.parse(post.body))).toMatchObject([
    { type: "deal.won", data: { title: "Test deal", amount: "1000.00" } },
  ]);
  expect(client.account.all("SELECT id FROM deals")).toEqual([]);
});

test("a restored record is sent as updated, and starts no workflow", async () => {
  const { client, call, listen, addContact, settle, log } = await shop();
  const { subscription } = await listen((await receiver()).url, "*");
  const steps = [{ type: "create_task", config: { title: "Call" } }];
  const trigger = { trigger_type: "entity_event", trigger_event: "contact.updated" };
  await call("POST", "/workflows", { name: "Call", is_active: true, ...trigger, steps });
  const { body } = await addContact("Ada");
  const { id } = body.contact as { id: string };
  await call("DELETE", `/contacts/${id}`);
  await call("POST", "/contacts/restore", { ids: [id] });
  await settle();
  const events = (await log(subscription.id)).map(({ event_type }) => event_type).sort();
  expect(events).toEqual(["contact.created", "contact.deleted", "contact.updated"]);
  expect(client.account.all("SELECT id FROM tasks")).toEqual([]);
});

test("the owner gets an email about each new address", async () => {
  const { on, call, listen, settle } = await shop();
  const { subscription } = await listen("https://one.test/hook", "*");
  await call("PATCH", `/webhooks/${subscription.id}`, { url: "https://two.test/hook" });
  await call("PATCH", `/webhooks/${subscription.id}`, { name: "Other" });
  await settle();
  const outbox = join(on.service.dataDir, "outbox");
  const mails = readdirSync(outbox).map((file) => readFileSync(join(outbox, file), "utf8"));
  const addresses = mails.map((mail) => /https:\/\/\w+\.test\/hook/.exec(mail)?.[0]).sort();
  expect(addresses).toEqual(["https://one.test/hook", "https://two.test/hook"]);
});

test.each([
  [{ url: "nowhere" }, "whole address"],
  [{ url: "http://169.254.169.254/latest" }, "own network"],
  [{ events: [] }, "pick at least one"],
  [{ events: ["contact.sold"] }, "no event"],
  [{ name: " " }, "is missing"],
])("refuses %j", async (fields, why) => {
  const { call } = await shop();
  const whole = { name: "Mine", url: "https://x.test", events: ["*"], ...fields };
  const { status, body } = await call("POST", "/webhooks", whole);
  expect(status).toBeGreaterThanOrEqual(400);
  expect(body.message).toContain(why);
});

test("an account can have 20 webhooks", async () => {
  const { call, listen } = await shop();
  for (let at = 0; at < 20; at++) await listen(`https://x.test/${at}`, "*");
  const more = { name: "More", url: "https://x.test", events: ["*"] };
  expect((await call("POST", "/webhooks", more)).status).toBe(409);
});
