import { expect, onTestFinished, test, vi } from "vitest";
import type {
  InboundDelivery,
  InboundWebhook,
  InboundWebhookCreated,
  MappingAction,
  NewInboundWebhook,
} from "../../../domain/api/connections.ts";
import type { DashboardFigures } from "../../../domain/api/dashboard.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { cpuTimeOf } from "../../../domain/testing.ts";
import { startHttpServer } from "../../core/http-server.ts";
import { signatureOf } from "../../core/providers/webhooks.ts";
import { backupOf, password, restore } from "../../data/testing.ts";
import { slowRequest, testService } from "../../testing.ts";
import { step, workflowsOf } from "../../workflows/testing.ts";

async function shop({ isListening = false } = {}) {
  let publicUrl = "http://localhost";
  const on = testService({ publicUrl: () => publicUrl });
  if (isListening) {
    const { service } = on;
    const address = { dataDir: service.dataDir, host: "127.0.0.1", port: 0 };
    const { port, close } = await startHttpServer(
      (request, caller) => service.fetch(request, caller),
      address,
    );
    onTestFinished(() => void close());
    publicUrl = `http://127.0.0.1:${port}`;
  }
  const client = await on.signUp();
  const { call, account } = client;
  return {
    on,
    call,
    account,
    client,
    async link(fields: Partial<NewInboundWebhook> = {}) {
      const whole = { name: "Leads", mapping_mode: "native", ...fields };
      return (await call<InboundWebhookCreated>("POST", "/inbound-webhooks", whole)).body;
    },
    mapped: (...actions: Partial<MappingAction>[]) => ({
      mapping_mode: "mapped" as const,
      mapping: { actions: actions as MappingAction[] },
    }),
    async post(url: string, body: object | string, headers: Record<string, string> = {}) {
      const isForm = body instanceof URLSearchParams || body instanceof FormData;
      const sent = isForm || typeof body === "string" ? body : JSON.stringify(body);
      const type = isForm ? undefined : { "content-type": "application/json" };
      const request = new Request(url, {
        method: "POST",
        body: sent,
        headers: { ...type, ...headers },
      });
      const reply = await on.service.fetch(request, "203.0.113.9");
      const result = (await reply.json()) as { status?: string; message?: string };
      return { ...result, code: reply.status };
    },
    async log(id: string) {
      const path = `/inbound-webhooks/${id}/deliveries`;
      return (await call<{ deliveries: InboundDelivery[] }>("GET", path)).body.deliveries;
    },
    people: () =>
      account.all("SELECT first_name, last_name, email, phone, notes FROM contacts ORDER BY rowid"),
  };
}

test("one post creates a contact with tags, and a meeting and a deal that belong to it, and starts a workflow", async () => {
  const { on, client, account, link, mapped, post, log } = await shop();
  const { url, webhook } = await link(
    mapped(
      {
        event: "contact.find_or_create",
        fields: { first_name: "payload.name", email: "answers[type=email].email" },
        static: { tags: ["Booked a call", "lead"] },
      },
      {
        event: "task.create",
        fields: { title: "event.name", due_at: "event.start_time" },
        static: { kind: "meeting" },
      },
      { event: "deal.create", static: { title: "Roof", value: "$1,200" } },
      { event: "note.create", fields: { body: "event.name" } },
    ),
  );
  const workflows = workflowsOf(client, on);
  await workflows.create({
    trigger_type: "inbound_webhook",
    trigger_event: webhook.id,
    steps: [step("create_note", { body: "{{first_name}} chose {{trigger.event.name}}" })],
  });
  const reply = await post(url, {
    name: "Ada King Lovelace",
    answers: [{ type: "text" }, { type: "email", email: "ada@x.test" }],
    event: { name: "First call", start_time: "2027-03-08T14:00" },
  });
  expect(reply).toEqual({ code: 200, status: "processed" });
  await workflows.settle();
  const joined = account.get(
    `SELECT c.first_name, c.last_name, c.email, t.title, t.due_at, t.kind, d.value_cents, n.deal_id = d.id AS noted
     FROM contacts c JOIN tasks t ON t.contact_id = c.id JOIN deals d ON d.contact_id = c.id
     JOIN notes n ON n.body = 'First call'`,
  );
  expect(joined).toEqual({
    first_name: "Ada",
    last_name: "King Lovelace",
    email: "ada@x.test",
    title: "First call",
    due_at: "2027-03-08T14:00:00.000Z",
    kind: "meeting",
    value_cents: 120_000,
    noted: 1,
  });
  const tags = account.all("SELECT name FROM tags JOIN contact_tags t ON t.tag_id = tags.id");
  expect(tags).toHaveLength(2);
  expect(account.all("SELECT body FROM notes")).toContainEqual({ body: "Ada chose First call" });
  const [entry] = await log(webhook.id);
  expect(entry).toMatchObject({ status: "processed", source_ip: "203.0.113.9" });
  expect(entry?.actions?.map(({ status }) => status)).toEqual(Array(4).fill("created"));
});

test("dates, amounts, phone numbers and email addresses are read as people write them in the account's country", async () => {
  const { call, account, link, mapped, post } = await shop();
  await call("PATCH", "/me", { timezone: "Europe/Berlin" });
  const { url } = await link(
    mapped(
      { event: "contact.create", fields: { first_name: "name", phone: "phone", email: "email" } },
      {
        event: "deal.create",
        fields: { value: "price", close_date: "day" },
        static: { title: "Roof" },
      },
      { event: "task.create", fields: { due_at: "time" }, static: { title: "Visit" } },
    ),
  );
  const lead = {
    name: "Ada",
    phone: "0171 2345678",
    email: "Ada King <ada@x.test>; ada@home.test",
    price: "1.200,50 €",
    day: "05/03/2027",
    time: "8.3.2027 14:00",
  };
  expect(await post(url, lead)).toEqual({ code: 200, status: "processed" });
  expect(account.get("SELECT phone, email, notes FROM contacts")).toEqual({
    phone: "+491712345678",
    email: "ada@x.test",
    notes: "ada@home.test",
  });
  expect(account.get("SELECT value_cents, close_date FROM deals")).toEqual({
    value_cents: 120_050,
    close_date: "2027-03-05",
  });
  expect(account.get("SELECT due_at FROM tasks")).toEqual({ due_at: "2027-03-08T13:00:00.000Z" });
});

test("a contact is recognized by a number with an extension, which is stored in the notes", async () => {
  const { link, mapped, post, people } = await shop();
  const fields = { first_name: "name", phone: "phone" };
  const [phone, extension] = ["+12125550142", "212-555-0142 x12"];
  for (const event of ["contact.find_or_create", "contact.update"] as const) {
    const { url } = await link(mapped({ event, fields }));
    for (const name of ["Ada", "Ada L."]) {
      const reply = await post(url, { name, phone: extension });
      expect(reply).toEqual({ code: 200, status: "processed" });
      expect(people()).toMatchObject([{ phone, notes: extension }]);
    }
  }
});

test.each([
  ["Europe/Berlin", "1.500 €", 150_000, "1500"],
  ["Europe/Berlin", 12.125, 1213, "12.125"],
  ["America/Toronto", "12.125", 1213, "12.125"],
])(
  "in %s, a price of %j is read as %i cents, or as the number %s, also by a workflow",
  async (timezone, price, cents, number) => {
    const { on, call, account, client, link, mapped, post } = await shop();
    await call("PATCH", "/me", { timezone });
    await call("POST", "/custom-fields", { entity_type: "deal", name: "Price", type: "number" });
    const fields = { value: "price", custom_fields: "answers" };
    const { webhook, url } = await link(
      mapped({ event: "deal.create", fields, static: { title: "Roof" } }),
    );
    const workflows = workflowsOf(client, on);
    await workflows.create({
      trigger_type: "inbound_webhook",
      trigger_event: webhook.id,
      steps: [step("create_deal", { title: "Again", value: "{{trigger.price}}" })],
    });
    await post(url, { price, answers: { price } });
    await workflows.settle();
    expect(account.get("SELECT value FROM custom_field_values")).toEqual({ value: number });
    expect(account.all("SELECT value_cents FROM deals")).toEqual(
      Array(2).fill({ value_cents: cents }),
    );
  },
);

test("a workflow whose webhook is deleted is switched off until it gets another one", async () => {
  const { on, call, client, link, mapped } = await shop();
  const workflows = workflowsOf(client, on);
  const action = mapped({ event: "contact.create", fields: { first_name: "name" } });
  const [first, second] = [await link(action), await link(action)];
  const { id } = await workflows.create({
    trigger_type: "inbound_webhook",
    trigger_event: first.webhook.id,
    steps: [step("create_note", { body: "x" })],
  });
  await call("DELETE", `/inbound-webhooks/${first.webhook.id}`);
  expect(await workflows.get(id)).toMatchObject({ is_active: false });
  await call("POST", "/undo", { kind: "inbound_webhooks", ids: [first.webhook.id] });
  expect(await workflows.get(id)).toMatchObject({
    is_active: true,
    trigger_event: first.webhook.id,
  });
  const data = await backupOf(client);
  for (const remove of [
    () => call("DELETE", `/inbound-webhooks/${first.webhook.id}`),
    () => restore(client, { data, mode: "replace", password }),
  ]) {
    await remove();
    expect(await workflows.get(id)).toMatchObject({ is_active: false, trigger_event: null });
  }
  const resume = (fields: object) =>
    call<{ message: string }>("PATCH", `/workflows/${id}`, { is_active: true, ...fields });
  expect((await resume({})).body.message).toBe("Pick the inbound webhook that starts it.");
  expect((await resume({ trigger_event: second.webhook.id })).status).toBe(200);
});

test("forms are read like JSON, with names in brackets, JSON within a field, and files by their names", async () => {
  const { link, mapped, post, people } = await shop();
  const { url } = await link(
    mapped({
      event: "contact.create",
      fields: { first_name: "q3_name.first", last_name: "q3_name.last", email: "q4", notes: "cv" },
    }),
  );
  await post(
    url,
    new URLSearchParams({ "q3_name[first]": "Ada", "q3_name[last]": "King", q4: "a@x.test" }),
  );
  const form = new FormData();
  form.set("rawRequest", JSON.stringify({ q3_name: { first: "Bo", last: "Li" }, q4: "b@x.test" }));
  form.set("cv", new File(["%PDF"], "cv.pdf"));
  await post(url, form);
  expect(await people()).toEqual([
    { first_name: "Ada", last_name: "King", email: "a@x.test", phone: null, notes: null },
    { first_name: "Bo", last_name: "Li", email: "b@x.test", phone: null, notes: "cv.pdf" },
  ]);
});

test("a repeated post creates one record, and a known contact keeps its fields", async () => {
  const { on, link, post, people, log } = await shop();
  const { url, webhook } = await link();
  const ada = { event: "contact.create", data: { first_name: "Ada", phone: "(416) 555-0111" } };
  expect(await post(url, ada)).toMatchObject({ code: 200, status: "processed" });
  expect(await post(url, ada)).toMatchObject({ code: 200, status: "duplicate" });
  await post(url, {
    ...ada,
    event: "contact.find_or_create",
    data: { name: "Eve", phone: "4165550111" },
  });
  expect(await people()).toMatchObject([{ first_name: "Ada" }]);
  expect((await log(webhook.id)).map(({ status }) => status)).toEqual([
    "processed",
    "duplicate",
    "processed",
  ]);
  on.setTime(25 * HOUR_MS);
  expect(await post(url, ada)).toMatchObject({ status: "processed" });
});

test("several people can sign up with the same event id, but each only once", async () => {
  const { link, mapped, post, account } = await shop();
  const fields = { first_name: "who.name", email: "who.mail" };
  const { url } = await link(mapped({ event: "contact.create", fields }));
  const signUp = (name: string, mail: string, sent_at: number) =>
    post(url, { event_id: "workshop-7", sent_at, who: { name, mail } });
  const replies = [
    await signUp("Ada", "ada@b.test", 1),
    await signUp("Ben", "ben@b.test", 2),
    await signUp("Ada", "ADA@b.test", 3),
    await signUp("Ada", "other@b.test", 4),
  ];
  const [created, repeated] = ["processed", "duplicate"];
  expect(replies.map(({ status }) => status)).toEqual([created, created, repeated, created]);
  expect(account.all("SELECT id FROM contacts")).toHaveLength(3);
});

test("a company is found by its name, whatever the case of its letters", async () => {
  const { account, link, post } = await shop();
  const { url } = await link();
  for (const name of ["Müller Öl", "MÜLLER ÖL"]) {
    await post(url, { event: "company.find_or_create", data: { name } });
  }
  expect(account.all("SELECT name FROM companies")).toEqual([{ name: "Müller Öl" }]);
});

test("if one action fails, nothing of the post is stored, and it can be sent again", async () => {
  const { account, link, mapped, post, people, log } = await shop();
  const { url, webhook } = await link(
    mapped(
      { event: "contact.create", fields: { name: "name" } },
      { event: "task.create", fields: { title: "task" } },
    ),
  );
  const reply = await post(url, { name: "Ada" });
  expect(reply).toMatchObject({ code: 422, status: "rejected" });
  expect(reply.message).toContain("Action 2, task.create: Title");
  expect(people()).toEqual([]);
  vi.spyOn(console, "error").mockImplementation(() => {});
  account.write((tx) => tx.run("ALTER TABLE tasks RENAME TO gone"));
  expect(await post(url, { name: "Ada", task: "Call" })).toMatchObject({ code: 500 });
  account.write((tx) => tx.run("ALTER TABLE gone RENAME TO tasks"));
  expect(await post(url, { name: "Ada", task: "Call" })).toMatchObject({ status: "processed" });
  expect(await log(webhook.id)).toHaveLength(3);
});

test("a lead comes in even if the stage, pipeline or company of its mapping was deleted", async () => {
  const { call, account, link, mapped, post } = await shop();
  const make = async (path: string, body: object) =>
    Object.values((await call<Record<string, { id: string }>>("POST", path, body)).body)[0]?.id ??
    "";
  const stage_id = await make("/deal-stages", { name: "Asked" });
  const pipeline_id = await make("/pipelines", { name: "Web" });
  const company_id = await make("/companies", { name: "Oak" });
  const { url } = await link(
    mapped(
      { event: "contact.create", fields: { first_name: "name" }, static: { company_id } },
      { event: "deal.create", fields: { title: "name" }, static: { stage_id, company_id } },
      { event: "deal.create", fields: { title: "name" }, static: { pipeline_id } },
    ),
  );
  await call("DELETE", `/deal-stages/${stage_id}`);
  await call("DELETE", `/pipelines/${pipeline_id}`);
  await call("DELETE", `/companies/${company_id}`);
  expect(await post(url, { name: "Ada" })).toMatchObject({ code: 200 });
  const first = account.get<{ id: string }>(
    "SELECT id FROM deal_stages WHERE deleted_at IS NULL ORDER BY position",
  );
  expect(account.all("SELECT stage_id, company_id FROM deals")).toEqual([
    { stage_id: first?.id, company_id: null },
    { stage_id: first?.id, company_id: null },
  ]);
});

test("50 failures in a row pause a webhook until it is resumed", async () => {
  const { account, call, link, post } = await shop();
  const { url, webhook } = await link();
  vi.spyOn(console, "error").mockImplementation(() => {});
  account.write((tx) => tx.run("ALTER TABLE contacts RENAME TO gone"));
  const body = { event: "contact.create", data: { name: "Ada" } };
  for (let at = 0; at < 50; at++) expect((await post(url, body)).code).toBe(500);
  account.write((tx) => tx.run("ALTER TABLE gone RENAME TO contacts"));
  expect((await post(url, body)).code).toBe(503);
  const { body: list } = await call<{ webhooks: InboundWebhook[] }>("GET", "/inbound-webhooks");
  expect(list.webhooks[0]).toMatchObject({ is_active: false, consecutive_failures: 50 });
  for (let at = 1; at < 120; at++) await post(url, body);
  expect((await post(url, body)).code).toBe(429);
  await call("PATCH", `/inbound-webhooks/${webhook.id}`, { is_active: true });
  expect((await post(url, body)).code).toBe(200);
});

test("leads that are turned away are kept with the error, and Home names the webhook after three", async () => {
  const { call, link, mapped, post, log } = await shop();
  const lead = mapped({
    event: "contact.create",
    fields: { first_name: "name", email: "mail" },
  });
  const { url, webhook, signing_secret } = await link({ ...lead, enable_signing: true });
  const send = (body: string) =>
    post(url, body, { "x-halvery-signature": signatureOf(body, signing_secret ?? "") });
  const stopped = async () =>
    (await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  const renamed = { full_name: "Ada", contact: { mail: "ada@x.test" } };
  await send(JSON.stringify({ name: "Bo" }));
  await send(JSON.stringify(renamed));
  await send("{ 'name': 'Cy' }");
  for (let times = 0; times < 3; times++) await post(url, JSON.stringify(renamed));
  const path = `/inbound-webhooks/${webhook.id}/deliveries`;
  const entries = await Promise.all(
    (await log(webhook.id)).map(async ({ id, status, has_body }) => {
      const { body } = await call<{ body?: string }>("GET", `${path}/${id}`);
      expect(body.body !== undefined).toBe(has_body);
      return [status, body.body];
    }),
  );
  expect(entries).toEqual([
    // Strangers can send any number of posts with a wrong signature.
    ["rejected", undefined],
    ["rejected", "{ 'name': 'Cy' }"],
    ["rejected", JSON.stringify(renamed)],
    ["processed", undefined],
  ]);
  expect(await stopped()).toEqual([]);
  await send(JSON.stringify(renamed));
  expect(await stopped()).toMatchObject([
    {
      what: "The inbound webhook “Leads” turns posts away",
      why: expect.stringContaining("needs a name"),
      section: "webhooks?tab=inbound",
    },
  ]);
  const { mapping } = mapped({ event: "contact.create", fields: { first_name: "full_name" } });
  await call("PATCH", `/inbound-webhooks/${webhook.id}`, { mapping });
  expect(await stopped()).toEqual([]);
});

test("a new contact's note contains the address and number that the sender has renamed", async () => {
  const { account, link, mapped, post, people } = await shop();
  const fields = { first_name: "lead.name", email: "lead.email", phone: "lead.phone" };
  const { url } = await link(mapped({ event: "contact.find_or_create", fields }));
  const notes = () => account.all<{ body: string }>("SELECT body FROM notes ORDER BY rowid");
  // Blank and omitted answers aren't renamed ones.
  await post(url, { id: "4165550199", lead: { name: "Bo", email: "bo@x.test", phone: "" } });
  await post(url, { lead: { name: "Cy", email: "cy@x.test" }, agent: "maya@shop.test" });
  expect(notes()).toEqual([]);
  const lead = { name: "Ada", email_address: "ada@x.test", mobile: "(416) 555-0101", rooms: "3" };
  expect((await post(url, { lead })).code).toBe(200);
  expect(people()).toHaveLength(3);
  expect(notes()[0]?.body.split("\n").slice(1)).toEqual([
    "Lead.email address: ada@x.test",
    "Lead.mobile: (416) 555-0101",
  ]);
});

test("what is kept of posts that are turned away has a limit", async () => {
  const { on, account, link, post } = await shop();
  const { url } = await link();
  for (let times = 0; times < 60; times++) {
    on.setTime(1_000);
    await post(url, { lead: `${times}`.padStart(60_000, "x") });
  }
  const kept = account.all<{ size: number; newest: string }>(
    "SELECT sum(octet_length(body)) AS size, max(body) AS newest FROM inbound_deliveries",
  );
  expect(kept[0]?.size).toBeLessThan(2_000_000);
  expect(kept[0]?.newest).toContain("x59");
});

test("a link with a secret only takes posts that are signed with it", async () => {
  const { link, post, people } = await shop();
  const { url, signing_secret } = await link({ enable_signing: true });
  const body = JSON.stringify({ event: "contact.create", data: { first_name: "Ada" } });
  const signed = (text: string) => ({
    "x-halvery-signature": signatureOf(text, signing_secret ?? ""),
  });
  expect((await post(url, body)).code).toBe(401);
  expect((await post(url, body, signed("else"))).code).toBe(401);
  expect(people()).toEqual([]);
  for (let times = 0; times < 120; times++) await post(url, body);
  expect((await post(url, body)).code).toBe(429);
  expect((await post(url, body, signed(body))).code).toBe(200);
});

test("a new address ends the old one, and neither can be read from the database", async () => {
  const { on, account, call, link, post } = await shop();
  const { url, webhook } = await link();
  const token = url.split("/").at(-1) as string;
  expect(JSON.stringify(account.all("SELECT * FROM inbound_webhooks"))).not.toContain(token);
  const slow = slowRequest(url, "application/json", "{}");
  const posting = on.service.fetch(slow.request);
  const renewed = await call<{ url: string }>(
    "POST",
    `/inbound-webhooks/${webhook.id}/rotate-token`,
  );
  const body = { event: "contact.create", data: { first_name: "Ada" } };
  slow.end();
  expect((await posting).status).toBe(404);
  expect((await post(url, body)).code).toBe(404);
  expect((await post(renewed.body.url, body)).code).toBe(200);
  const stranger = await on.signUp();
  for (const path of ["", "/rotate-token", "/deliveries"]) {
    const method = path === "/rotate-token" ? "POST" : path ? "GET" : "PATCH";
    const request = `/inbound-webhooks/${webhook.id}${path}`;
    const given = method === "PATCH" ? { is_active: false } : undefined;
    expect([path, (await stranger.call(method, request, given)).status]).toEqual([path, 404]);
  }
  await call("DELETE", `/inbound-webhooks/${webhook.id}`);
  expect((await post(renewed.body.url, body)).code).toBe(404);
});

test("only allowed addresses may post, and not too often", async () => {
  const { call, link, post } = await shop();
  const { url, webhook } = await link();
  const allow = (...allowed_ips: string[]) =>
    call("PATCH", `/inbound-webhooks/${webhook.id}`, { allowed_ips });
  expect((await allow("somewhere")).status).toBe(400);
  await allow("198.51.100.7", "2001:db8::/32");
  expect((await post(url, {})).code).toBe(403);
  await allow("203.0.113.0/24");
  const codes = [];
  for (let at = 0; at <= 120; at++) codes.push((await post(url, {})).code);
  expect([codes[0], codes[119], codes[120]]).toEqual([422, 422, 429]);
});

const deep = `${'{"a":'.repeat(1_000)}1${"}".repeat(1_000)}`;

test.each<[name: string, body: string | object, code: number, why: string]>([
  ["65 KB", JSON.stringify({ text: "x".repeat(65 * 1_024) }), 413, "64 KB"],
  ["nested a thousand deep", deep, 422, "deep"],
  [
    "a form nested a thousand deep",
    new URLSearchParams({ [`a${"[b]".repeat(1_000)}`]: "1" }),
    422,
    "deep",
  ],
  ["a form of ten thousand fields", new URLSearchParams("a&".repeat(10_000)), 422, "many fields"],
  ["no JSON", "{", 422, "JSON"],
  ["no such action", { event: "contact.sell", data: {} }, 422, "contact.find_or_create"],
  ["nobody", { event: "contact.create", data: { notes: "x" } }, 422, "needs a name"],
  [
    "a contact of another account",
    {
      event: "note.create",
      data: { body: "x", contact_id: "01900000-0000-7000-8000-000000000000" },
    },
    422,
    "no longer there",
  ],
  [
    "a tag on another account's deal",
    { event: "tag.apply", data: { tag_name: "x", entity_type: "deal", entity_id: "else" } },
    422,
    "this account",
  ],
])("refuses %s", async (_, body, code, why) => {
  const { link, post } = await shop();
  const { url } = await link();
  const reply = await post(url, body);
  expect(reply.code).toBe(code);
  expect(reply.message).toContain(why);
});

const BAD = { toString: 1 };
test.each<[name: string, body: object]>([
  ["a list", { event: "contact.create", data: { first_name: [BAD] } }],
  ["a tag", { event: "contact.create", data: { first_name: "Ada", tags: [BAD] } }],
  ["an id", { event: "tag.apply", data: { entity_type: "deal", entity_id: BAD, tag_name: "x" } }],
  ["what a path looks for", { answers: [{ type: BAD }] }],
  ["a form", new URLSearchParams({ "name[a]": "1", name: "2" })],
])(
  "%s that isn't text counts as the sender's mistake, which doesn't pause the link",
  async (_, body) => {
    const { link, mapped, post } = await shop();
    const fields = { first_name: "answers[type=email].text", last_name: "name" };
    const isNative = "event" in body;
    const { url } = await link(isNative ? {} : mapped({ event: "contact.create", fields }));
    expect((await post(url, body)).code).toBeLessThan(500);
  },
);

test("a mapping with hundreds of fields doesn't block other requests", async () => {
  const { call, link, mapped, post } = await shop();
  const fields = (count: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, at) => [`f${at}`, `a[x=${at}].b`]));
  const action = (count: number) => ({ event: "contact.create" as const, fields: fields(count) });
  const tooMany = { name: "Leads", ...mapped(action(101)) };
  expect((await call("POST", "/inbound-webhooks", tooMany)).status).toBe(400);
  const { url } = await link(mapped(...Array(20).fill(action(100))));
  expect(await cpuTimeOf(() => post(url, { a: Array(32_000).fill(0) }))).toBeLessThan(400);
});

test("a form with thousands of fields of one name doesn't block other requests", async () => {
  const { link, post } = await shop();
  const { url } = await link();
  const body = new URLSearchParams("a=1&".repeat(16_000));
  expect(await cpuTimeOf(() => post(url, body))).toBeLessThan(500);
});

test.each(["__proto__.x", "a[0].__proto__", "a[__proto__=x].b"])(
  "a mapping can't read %s, and a post can't change inherited properties",
  async (path) => {
    const { call, mapped, link, post, people } = await shop();
    const fields = {
      name: "Leads",
      ...mapped({ event: "contact.create", fields: { name: path } }),
    };
    const { status, body } = await call("POST", "/inbound-webhooks", fields);
    expect(status).toBe(400);
    expect(body.message).toContain(path);
    const { url } = await link();
    const data = '{"__proto__":{"first_name":"Eve"},"email":"e@x.test"}';
    await post(url, `{"event":"contact.create","data":${data}}`);
    expect(people()).toMatchObject([{ first_name: "", email: "e@x.test" }]);
    expect(({} as Record<string, unknown>).first_name).toBeUndefined();
  },
);

test("two accounts that copy new contacts to each other have each contact once", async () => {
  const shops = await Promise.all([shop({ isListening: true }), shop({ isListening: true })]);
  const links = await Promise.all(shops.map(({ link }) => link()));
  for (const [at, { call }] of shops.entries()) {
    const events = ["contact.created", "contact.updated"];
    await call("POST", "/webhooks", { name: "Copy", url: links[1 - at]?.url, events });
  }
  await shops[0]?.call("POST", "/contacts", { first_name: "Ada", email: "ada@x.test" });
  for (let second = 0; second < 10; second++) {
    for (const { on } of shops) {
      on.setTime(1_000);
      await on.service.tick();
    }
  }
  for (const { people } of shops) {
    expect(people()).toMatchObject([{ first_name: "Ada", email: "ada@x.test" }]);
  }
  const logs = await Promise.all(shops.map(({ log }, at) => log(links[at]?.webhook.id ?? "")));
  expect(logs.map((entries) => entries.map(({ actions }) => actions?.[0]?.status))).toEqual([
    ["matched"],
    ["created"],
  ]);
});

test("values that no field can take are stored in a note, so that no lead is lost", async () => {
  const { account, link, mapped, post } = await shop();
  const { url } = await link(
    mapped(
      { event: "contact.create", fields: { first_name: "name", tags: "tags" } },
      { event: "deal.create", fields: { title: "job", close_date: "day", value: "price" } },
      { event: "task.create", fields: { title: "job", due_at: "day" } },
    ),
  );
  const lead = { name: "Ada", job: "Roof", day: "after Easter", price: "cheap", tags: "a" };
  expect(await post(url, lead)).toEqual({ code: 200, status: "processed" });
  expect(account.all("SELECT first_name FROM contacts")).toHaveLength(1);
  expect(account.all("SELECT close_date, due_at FROM deals, tasks")).toEqual([
    { close_date: null, due_at: null },
  ]);
  const [note] = account.all<{ body: string; deal_id: string }>("SELECT body, deal_id FROM notes");
  expect(note?.deal_id).toBeTruthy();
  expect(note?.body.split("\n").slice(1)).toEqual([
    "Value: cheap",
    "Close date: after Easter",
    "Due at: after Easter",
  ]);
  const task = await link(
    mapped({ event: "task.create", fields: { title: "job", due_at: "day" } }),
  );
  await post(task.url, { job: "Call", day: "soon" });
  expect(account.get("SELECT description FROM tasks WHERE title = 'Call'")).toEqual({
    description: "Due at: soon",
  });
  expect((await post(url, { name: "Bob" })).code).toBe(422);
  expect(account.all("SELECT first_name FROM contacts")).toHaveLength(1);
});

const SMITH = { first_name: "Mary", last_name: "Smith" };
test.each<[said: object, stored: object]>([
  [{ first_name: "Mary Ann" }, { first_name: "Mary Ann", last_name: "Smith" }],
  [{ first_name: "Mary Ann Smith" }, { first_name: "Mary Ann", last_name: "Smith" }],
  [{ name: "Mary Ann Smith" }, { first_name: "Mary Ann", last_name: "Smith" }],
  [{ name: "Mary Jones" }, { first_name: "Mary", last_name: "Jones" }],
  [
    { first_name: "Mary Ann", name: "Mary Ann Jones" },
    { first_name: "Mary Ann", last_name: "Jones" },
  ],
  [{ last_name: "Jones" }, { first_name: "Mary", last_name: "Jones" }],
  [
    { first_name: "Mary", phone: null },
    { ...SMITH, phone: null },
  ],
  [
    { first_name: "Mary", phone: "" },
    { ...SMITH, phone: "+14165550111" },
  ],
])("an update with %j leaves the other fields as they are", async (said, stored) => {
  const { account, call, link, post } = await shop();
  await call("POST", "/contacts", { ...SMITH, email: "m@x.test", phone: "(416) 555-0111" });
  const { url } = await link();
  const reply = await post(url, { event: "contact.update", data: { email: "m@x.test", ...said } });
  expect(reply.code).toBe(200);
  expect(account.get("SELECT first_name, last_name, phone FROM contacts")).toMatchObject(stored);
});

test("if a family shares an email address, an update changes the person whom it names", async () => {
  const { call, people, link, post } = await shop();
  const email = "keddy@x.test";
  for (const first_name of ["Karen", "Jenna"])
    await call("POST", "/contacts", { first_name, email });
  const { url } = await link();
  await post(url, { event: "contact.update", data: { name: "Jenna Keddy", email } });
  expect(people()).toMatchObject([
    { first_name: "Karen", last_name: null },
    { first_name: "Jenna", last_name: "Keddy" },
  ]);
  await call("POST", "/contacts", { last_name: "Keddy", email });
  await post(url, { event: "contact.update", data: { phone: "+14165550111", email } });
  expect(people().map(({ phone }) => phone)).toEqual(["+14165550111", null, null]);
});

test("an unanswered question of a form clears no field", async () => {
  const { call, people, link, mapped, post } = await shop();
  await call("POST", "/contacts", { first_name: "Ada", email: "a@x.test", phone: "+14165550111" });
  const { url } = await link(
    mapped({ event: "contact.update", fields: { email: "mail", phone: "phone" } }),
  );
  expect((await post(url, { mail: "a@x.test", phone: null })).code).toBe(200);
  expect(people()).toMatchObject([{ phone: "+14165550111" }]);
});

test("an unanswered question clears no custom field either", async () => {
  const { account, call, link, mapped, post } = await shop();
  for (const name of ["Size", "Color"]) {
    await call("POST", "/custom-fields", { entity_type: "contact", name, type: "text" });
  }
  const custom_fields = { size: "L", color: "Red" };
  await call("POST", "/contacts", { first_name: "Ada", email: "a@x.test", custom_fields });
  const fields = { email: "email", custom_fields: "answers" };
  const form = await link(mapped({ event: "contact.update", fields }));
  const values = () =>
    account
      .all<{ value: string }>(
        "SELECT value FROM custom_field_values WHERE value <> '' ORDER BY value",
      )
      .map(({ value }) => value);
  await post(form.url, { email: "a@x.test", answers: { size: null, color: "" } });
  expect(values()).toEqual(["L", "Red"]);
  const native = await link();
  const data = { email: "a@x.test", custom_fields: { size: null, color: "" } };
  await post(native.url, { event: "contact.update", data });
  expect(values()).toEqual(["Red"]);
});

test("a person with a known number, but another name and address, is a new contact", async () => {
  const { account, call, people, link, mapped, post } = await shop();
  const phone = "+14165550111";
  await call("POST", "/contacts", {
    first_name: "Ada",
    last_name: "King",
    phone,
    email: "a@x.test",
  });
  const native = await link();
  const bo = { name: "Bo Li", email: "b@x.test", phone };
  expect((await post(native.url, { event: "contact.update", data: bo })).code).toBe(422);
  const fields = { name: "name", email: "email", phone: "phone" };
  const { url } = await link(
    mapped(
      { event: "contact.find_or_create", fields },
      { event: "deal.create", static: { title: "Roof" } },
    ),
  );
  await post(url, bo);
  await post(url, { name: "A. King", email: "ada@home.test", phone });
  expect(people()).toMatchObject([{ first_name: "Ada", email: "a@x.test" }, { first_name: "Bo" }]);
  expect(
    account.all(
      "SELECT c.first_name FROM deals d JOIN contacts c ON c.id = d.contact_id ORDER BY d.rowid",
    ),
  ).toEqual([{ first_name: "Bo" }, { first_name: "Ada" }]);
  // Both contacts have the number now. Without a name, nobody knows to whom the new address belongs.
  const nameless = { event: "contact.update", data: { email: "new@x.test", phone } };
  expect((await post(native.url, nameless)).code).toBe(422);
  expect(people()).toMatchObject([{ email: "a@x.test" }, { email: "b@x.test" }]);
});

test("what a known contact writes becomes a note, and only once", async () => {
  const { account, call, link, mapped, post } = await shop();
  await call("POST", "/contacts", { first_name: "Ada", email: "a@x.test", notes: "Has a dog" });
  const fields = { email: "mail", notes: "message" };
  const { url } = await link(mapped({ event: "contact.find_or_create", fields }));
  for (const [n, text] of ["My roof leaks", "My roof leaks", "Has a dog"].entries()) {
    await post(url, { mail: "a@x.test", message: text, n });
  }
  expect(account.all("SELECT body FROM notes")).toEqual([{ body: "My roof leaks" }]);
});

test("a long text becomes a note, so that the list of contacts opens fast", async () => {
  const { account, link, post } = await shop();
  const { url } = await link();
  const notes = "word ".repeat(5_000).trim();
  const data = { first_name: "Ada", notes };
  expect((await post(url, { event: "contact.find_or_create", data })).code).toBe(200);
  expect(account.all("SELECT notes FROM contacts")).toEqual([{ notes: null }]);
  expect(account.all("SELECT body FROM notes")).toEqual([{ body: notes }]);
});

test("several email addresses in one field belong to one person, and the first one is used", async () => {
  const { people, link, post } = await shop();
  const { url } = await link();
  const email = "a@x.test, b@x.test, c@x.test";
  await post(url, { event: "contact.create", data: { name: "Ada", email } });
  await post(url, { event: "contact.update", data: { email, position: "Boss" } });
  expect(people()).toMatchObject([{ email: "a@x.test" }]);
});

const latin = (text: string) => Buffer.from(text, "latin1");
test.each<[name: string, type: string, body: Buffer]>([
  ["JSON in Latin-1", "application/json; charset=iso-8859-1", latin('{"n":"Müller"}')],
  ["JSON that doesn't say so", "application/json", latin('{"n":"Müller"}')],
  ["JSON after a byte order mark", "application/json", Buffer.from('\ufeff{"n":"Müller"}')],
  ["a form", "application/x-www-form-urlencoded; charset=ISO-8859-1", latin("n=M%FCller")],
  ["a form in UTF-8", "application/x-www-form-urlencoded", latin("n=M%C3%BCller")],
  [
    "a form in parts",
    "multipart/form-data; boundary=x; charset=iso-8859-1",
    latin('--x\r\ncontent-disposition: form-data; name="n"\r\n\r\nMüller\r\n--x--\r\n'),
  ],
])("reads %s", async (_, type, body) => {
  const { on, people, link, mapped } = await shop();
  const { url } = await link(mapped({ event: "contact.create", fields: { first_name: "n" } }));
  const sent = new Request(url, {
    method: "POST",
    headers: { "content-type": type },
    body: new Uint8Array(body),
  });
  expect((await on.service.fetch(sent)).status).toBe(200);
  expect(people()).toMatchObject([{ first_name: "Müller" }]);
  expect(await (await on.service.fetch(new Request(url))).text()).toContain("is for programs");
});

test("a name can't put a link into the shop's emails", async () => {
  const { people, link, post } = await shop();
  const { url } = await link();
  const name = "You won! https://evil.test/prize";
  await post(url, { event: "contact.create", data: { name, email: "a@x.test" } });
  await post(url, { event: "contact.create", data: { name: "Dr. J.R. Long", email: "b@x.test" } });
  expect(people()).toMatchObject([
    { first_name: "You", last_name: "won! evil. test/prize" },
    { first_name: "Dr.", last_name: "J.R. Long" },
  ]);
});
