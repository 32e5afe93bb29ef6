/** To whom workflows write, how much and until when. */

import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { StepConfig, WorkflowStep } from "../../../domain/api/workflows.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { act } from "../../actions.ts";
import { identityById } from "../../core/identity/directory.ts";
import type { Actor } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { mailServer, mailTest, rawMail } from "../../email/testing.ts";
import { ADA, callShop, OWN } from "../../phone/testing.ts";
import { step, workflowsOf } from "../testing.ts";

const BOB = "+14165550122";

async function shop() {
  const { client, service: on, twilio } = await callShop({ env: { HALVERY_TEST: "1" } });
  const workflows = workflowsOf(client, on);
  const post = async (path: string, body: object) => {
    const reply = await client.call<Record<string, { id: string }>>("POST", path, body);
    return Object.values(reply.body)[0]?.id ?? "";
  };
  /** Returns the detail of each run's last step. */
  const said = async (id: string) =>
    (await workflows.runs(id)).map(({ step_results }) => step_results.at(-1)?.detail).reverse();
  return {
    on,
    client,
    workflows,
    post,
    said,
    texts: () =>
      twilio.texts
        .filter(({ direction }) => direction !== "inbound")
        .map(({ to, body }) => `${to} ${body.split("\n")[0]}`)
        .reverse(),
    comesBy(by: Actor, fields: object) {
      client.account.write((tx) => act(actingAs(tx, by), "contact.create", fields));
    },
    mails: () => {
      const outbox = join(on.service.dataDir, "outbox");
      return existsSync(outbox) ? readdirSync(outbox).filter((name) => name.endsWith(".eml")) : [];
    },
  };
}

const FORM: Actor = { kind: "guest", id: "f", name: "Contact us" };
const number = (last: number) => `+1416555${String(last).padStart(4, "0")}`;

test("nobody is greeted by the first part of their address, but colleagues read it", async () => {
  const { workflows, post, texts } = await shop();
  const body = "Hi {{first_name}}, welcome";
  await workflows.on(
    "contact.created",
    step("send_sms", { body }),
    step("send_sms", { to: BOB, body: "New: {{first_name}}" }),
  );
  await post("/contacts", { first_name: "grace.cote", email: "grace.cote@far.test", phone: ADA });
  await workflows.settle();
  expect(texts()).toEqual([`${ADA} Hi, welcome`, `${BOB} New: grace.cote`]);
});

test("messages to strangers have their own limit, warn the shop once, and delay no customer's message", async () => {
  const { on, client, workflows, post, said, comesBy, texts, mails } = await shop();
  await client.call("PUT", "/workflows/send-caps", { sms: 2 });
  const { id } = await workflows.on("contact.created", step("send_sms", { body: "Hi" }));
  client.account.write((tx) =>
    tx.run("INSERT INTO sending_counts VALUES ('stranger text', ?, 297)", tx.now.slice(0, 10)),
  );
  for (let last = 200; last < 205; last++) {
    comesBy(FORM, { first_name: "S", phone: number(last) });
    await workflows.settle(2);
  }
  expect(await said(id)).toEqual([
    expect.stringContaining("To"),
    expect.stringContaining("To"),
    expect.stringContaining("at 2027-03-02"),
    expect.stringContaining("Left out"),
    expect.stringContaining("Left out"),
  ]);
  await post("/contacts", { first_name: "Ada", phone: ADA });
  // The shop's own programs sign their webhooks.
  comesBy(
    { kind: "webhook", id: "w", name: "Till", isSigned: true },
    { first_name: "Bob", phone: BOB },
  );
  await workflows.settle();
  expect(texts()).toEqual([number(200), number(201), ADA, BOB].map((to) => `${to} Hi`));
  expect(mails()).toHaveLength(1);
  on.setTime(1.25 * DAY_MS);
  await workflows.settle();
  expect(texts()).toHaveLength(5);
});

test("nobody can flood a customer with texts by filling in a form in their name", async () => {
  const { client, workflows, post, texts } = await shop();
  await workflows.on("note.created", step("send_sms", { body: "Thanks" }));
  const contact_id = await post("/contacts", { first_name: "Ada", phone: ADA });
  for (let n = 0; n < 8; n++) {
    client.account.write((tx) =>
      act(actingAs(tx, FORM), "note.create", { contact_id, body: `${n}` }),
    );
    await workflows.settle(2);
  }
  expect(texts()).toHaveLength(5);
});

test("a contact from a form stops being a stranger when the user edits them", async () => {
  const { on, client, workflows, said, comesBy } = await shop();
  const { id } = await workflows.on("contact.updated", step("send_sms", { body: "Hi" }));
  comesBy(FORM, { first_name: "S", phone: ADA });
  // The contact stays a stranger, however long ago the form was sent.
  on.setTime(10 * DAY_MS);
  client.account.write((tx) =>
    tx.run("INSERT INTO sending_counts VALUES ('stranger text', ?, 300)", tx.now.slice(0, 10)),
  );
  const contact = client.account.get<{ id: string }>("SELECT id FROM contacts");
  const update = (by?: Actor) =>
    client.account.write((tx) =>
      act(actingAs(tx, by), "contact.update", { city: by ? "Ghent" : "Ypres" }, contact?.id),
    );
  update(FORM);
  await workflows.settle();
  update();
  await workflows.settle();
  expect(await said(id)).toEqual([
    expect.stringContaining("Left out"),
    expect.stringContaining("To"),
  ]);
});

const TO: [what: string, type: WorkflowStep["type"], config: StepConfig, said: string][] = [
  ["nobody in particular", "send_sms", {}, "To (416) 555-0111"],
  ["their own number, on a deal", "send_sms", { to: "{{entity.phone}}" }, "To (416) 555-0111"],
  [
    "a colleague's number",
    "send_sms",
    { to: "{{contact.cf.agent}}" },
    "nothing in {{contact.cf.agent}}",
  ],
  [
    "a text that isn't a number",
    "send_sms",
    { to: "{{entity.title}}" },
    "“Roof” is no phone number",
  ],
  [
    "a colleague's address",
    "send_email",
    { to: "{{contact.cf.agent}}", subject: "s" },
    "nothing in",
  ],
  ["a contact without an address", "send_email", { subject: "s" }, "no email address"],
  ["a fixed number", "send_sms", { to: BOB }, "To (416) 555-0122"],
];

test.each(TO)(
  "a message to %s reaches the right person or nobody",
  async (...[, type, config, why]) => {
    const { workflows, post, said, texts } = await shop();
    const { id } = await workflows.on(
      "deal.created",
      step(type, { ...config, body: "Quote high" }),
    );
    const contact_id = await post("/contacts", { first_name: "Ada", phone: ADA });
    await post("/deals", { title: "Roof", contact_id });
    await workflows.settle();
    expect(await said(id)).toEqual([expect.stringContaining(why)]);
    expect((await workflows.runs(id))[0]?.status).toBe("completed");
    expect(texts()).toHaveLength(why.startsWith("To") ? 1 : 0);
  },
);

test("the user gets a notice of each incoming text, however many there are", async () => {
  const { on, workflows, texts } = await shop();
  await workflows.on(
    "sms.received",
    step("send_sms", { to: BOB, body: "{{trigger.payload.body}}" }),
  );
  for (let n = 0; n < 7; n++) {
    await on.call("POST", "/test/inbound", { kind: "text", from: ADA, to: OWN, body: `n${n}` });
    await workflows.settle(2);
  }
  expect(texts()).toHaveLength(7);
});

test("a message about a day is sent on that day only, and others within a week", async () => {
  const { on, client, workflows, post, said, texts } = await shop();
  const today = await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { recurrence: "one_time", run_at: "2027-03-02T09:00", timezone: "UTC" },
    steps: [
      step("send_sms", { to: BOB, body: "Open until noon today" }),
      step("delay", { delay_seconds: 0 }),
    ],
  });
  const visit = await workflows.on(
    "task.created",
    step("delay", { until_date: "{{entity.due_at}}", until_offset_days: -1 }),
    step("send_sms", { body: "See you tomorrow" }),
  );
  const welcome = await workflows.on("contact.created", step("send_sms", { body: "Welcome" }));
  await client.call("PUT", "/workflows/send-caps", { sms: 0 });
  const contact_id = await post("/contacts", { first_name: "Ada", phone: ADA });
  await post("/tasks", { title: "Visit", due_at: "2027-03-04T15:00:00Z", contact_id });
  await workflows.settle();
  expect(await said(welcome.id)).toEqual([expect.stringContaining("before 2027-03-08 09:00")]);
  // The computer was off.
  on.setTime(8 * DAY_MS);
  await client.call("PUT", "/workflows/send-caps", { sms: null });
  await workflows.settle();
  expect(texts()).toEqual([]);
  for (const { id } of [visit, welcome]) {
    // The task that names those who were left out has started a run, too.
    expect(await said(id)).toContainEqual(expect.stringContaining("too late"));
  }
  const [run] = await workflows.runs(today.id);
  expect(run?.step_results.map(({ status }) => status)).toEqual(["skipped", "ok"]);
});

mailTest("an email is answered once, while it is new, and never if it is automatic", async () => {
  const { on, client, workflows } = await shop();
  const boxes = ["shop", "sales"].map((name) => mailServer?.mailbox(`${name}@letters.test`));
  for (const box of boxes) {
    expect((await client.call("POST", "/email-accounts", box)).status).toBe(201);
  }
  const { id } = await workflows.on(
    "email.received",
    step("send_email", { subject: "Thanks", body: "Our answer takes <2 hours.\nThanks" }),
    step("send_sms", { to: BOB, body: "A letter" }),
    step("apply_tag", { tag_name: "wrote" }),
  );
  client.account.write((tx) =>
    act(tx, "contact.create", { first_name: "Ada", email: "ada@far.test" }),
  );
  const { email } = identityById(on.service.directory, client.account.id);
  const arrives = (received_at?: string, headers = {}) => {
    const raw = rawMail({ "Message-ID": `<${received_at}@far.test>`, ...headers });
    return boxes.map((box) => {
      const letter = { kind: "email", account: email, to: box?.username, raw, received_at };
      return on.call("POST", "/test/inbound", letter);
    });
  };
  await Promise.all(arrives("2027-01-03T09:00:00.000Z"));
  await workflows.settle();
  await Promise.all(arrives());
  await workflows.settle();
  await Promise.all(
    arrives(undefined, { "Message-ID": "<away@far.test>", "Auto-Submitted": "auto-replied" }),
  );
  await workflows.settle();
  const runs = (await workflows.runs(id)).map(({ step_results }) =>
    step_results.map(({ status }) => status),
  );
  expect(runs).toEqual([
    ["skipped", "ok", "ok"],
    ["ok", "ok", "ok"],
    ["skipped", "ok", "ok"],
  ]);
  expect(client.account.all("SELECT body_text FROM email_messages WHERE folder = 'sent'")).toEqual([
    { body_text: "Our answer takes <2 hours.\nThanks" },
  ]);
});

test("a guest gets the time of a meeting in their own time zone, a colleague in the shop's", async () => {
  const { client, workflows, post, texts } = await shop();
  const body = "See you on {{entity.due_at}}";
  await workflows.on(
    "task.updated",
    step("send_sms", { body }),
    step("send_sms", { body, to: BOB }),
  );
  const contact_id = await post("/contacts", { first_name: "Ada", phone: ADA });
  const meeting = { title: "Talk", kind: "meeting", contact_id, reminder_sms_hours: [24] };
  const id = await post("/tasks", { ...meeting, due_at: "2027-03-10T03:30:00.000Z" });
  await workflows.settle(2);
  client.account.write((tx) => tx.run("UPDATE bookings SET timezone = 'Europe/Berlin'"));
  await client.call("PATCH", `/tasks/${id}`, { notes: "Bring samples" });
  await workflows.settle();
  expect(texts().filter((text) => text.includes("See you"))).toEqual([
    `${ADA} See you on Wednesday, March 10, 2027 at 4:30 AM, Berlin time`,
    `${BOB} See you on Wednesday, March 10, 2027 at 3:30 AM`,
  ]);
});

mailTest(
  "an email that waits for open hours isn't sent to contacts who were deleted or opted out meanwhile",
  async () => {
    const { on, client, workflows, post, said } = await shop();
    await client.call("POST", "/email-accounts", mailServer?.mailbox("hours@letters.test"));
    const window = { days: [1], start_hour: 14, end_hour: 15 };
    await client.call("PUT", "/workflows/send-window", { window });
    const { id } = await workflows.on(
      "contact.created",
      step("send_email", { subject: "s", body: "b" }),
    );
    const people = ["gone", "moved", "emptied", "leaves"].map((name) =>
      post("/contacts", { first_name: name, email: `${name}@far.test` }),
    );
    const [gone, moved, emptied] = await Promise.all(people);
    await workflows.settle();
    await client.call("DELETE", `/contacts/${gone}`);
    await client.call("PATCH", `/contacts/${moved}`, { email: "new@far.test" });
    await client.call("PATCH", `/contacts/${emptied}`, { email: null });
    await client.call("POST", "/email-suppressions", { emails: ["leaves@far.test"] });
    on.setTime("2027-03-01T14:00:01Z");
    await workflows.settle();
    expect((await said(id)).sort()).toEqual([
      expect.stringContaining("no email address any more"),
      expect.stringMatching(/^Left out: .* deleted/),
      expect.stringContaining("do-not-email list"),
      expect.stringContaining("To moved@far.test"),
    ]);
    const sent = client.account.all("SELECT to_json FROM email_messages WHERE folder = 'sent'");
    expect(sent).toEqual([{ to_json: '[{"email":"new@far.test"}]' }]);
  },
);

mailTest("messages wait for the next open hours if the program was closed", async () => {
  const { on, client, workflows, post, texts } = await shop();
  await client.call("POST", "/email-accounts", mailServer?.mailbox("closed@letters.test"));
  const window = { days: [1, 2], start_hour: 14, end_hour: 15 };
  await client.call("PUT", "/workflows/send-window", { window });
  const words = { subject: "s", body: "Hi" };
  await workflows.on("contact.created", step("send_email", words), step("send_sms", words));
  await post("/contacts", { first_name: "Ada", email: "ada@far.test", phone: ADA });
  await workflows.settle();
  const sent = () => [
    ...client.account.all("SELECT to_json FROM email_messages WHERE folder = 'sent'"),
    ...texts(),
  ];
  on.setTime("2027-03-01T15:00:01Z");
  await workflows.settle();
  expect(sent()).toEqual([]);
  on.setTime("2027-03-02T14:00:01Z");
  await workflows.settle();
  expect(sent()).toEqual([{ to_json: '[{"email":"ada@far.test"}]' }, `${ADA} Hi`]);
});

mailTest(
  "a message that waits for open hours doesn't go to the new contact of the deal",
  async () => {
    const { on, client, workflows, post, said, texts } = await shop();
    await client.call("POST", "/email-accounts", mailServer?.mailbox("deals@letters.test"));
    const window = { days: [1], start_hour: 14, end_hour: 15 };
    await client.call("PUT", "/workflows/send-window", { window });
    const words = { subject: "Hi {{contact.first_name}}", body: "Hi {{contact.first_name}}" };
    const made = [
      await workflows.on("deal.created", step("send_email", words)),
      await workflows.on("deal.created", step("send_sms", words)),
    ];
    const ada = await post("/contacts", { first_name: "Ada", email: "ada@far.test", phone: ADA });
    const bo = await post("/contacts", { first_name: "Bo", email: "bo@far.test", phone: BOB });
    const deal = await post("/deals", { title: "Roof", contact_id: ada });
    await workflows.settle();
    await client.call("PATCH", `/deals/${deal}`, { contact_id: bo });
    on.setTime("2027-03-01T14:00:01Z");
    await workflows.settle();
    const sent = client.account.all("SELECT id FROM email_messages WHERE folder = 'sent'");
    expect([...sent, ...texts()]).toEqual([]);
    for (const { id } of made)
      expect(await said(id)).toEqual([expect.stringContaining("another contact")]);
  },
);

test("nobody can send texts to any number by giving it to a customer", async () => {
  const { client, workflows, post, said } = await shop();
  client.account.write((tx) =>
    tx.run("INSERT INTO sending_counts VALUES ('stranger text', ?, 299)", tx.now.slice(0, 10)),
  );
  const { id } = await workflows.on("contact.updated", step("send_sms", { body: "Hi" }));
  await post("/contacts", { first_name: "Ada", email: "ada@x.test", phone: ADA });
  const link = await client.call<{ url: string }>("POST", "/inbound-webhooks", {
    name: "L",
    mapping_mode: "native",
  });
  for (const last of [200, 201]) {
    const data = { email: "ada@x.test", phone: number(last) };
    await client.call("POST", new URL(link.body.url, "http://service").pathname, {
      event: "contact.update",
      data,
    });
    await workflows.settle();
  }
  expect(await said(id)).toEqual([
    expect.stringContaining("To"),
    expect.stringContaining("Left out"),
  ]);
});

test("a contact who is merged while a message waits gets the message once", async () => {
  const { on, client, workflows, post, said, texts } = await shop();
  await client.call("PUT", "/workflows/send-caps", { sms: 0 });
  const { id } = await workflows.on("contact.created", step("send_sms", { body: "Welcome" }));
  const keep_id = await post("/contacts", { first_name: "Ada", phone: ADA });
  const other = await post("/contacts", { first_name: "A.", phone: BOB });
  await workflows.settle();
  await client.call("POST", "/contacts/merge", { keep_id, merge_ids: [other] });
  await workflows.settle();
  await client.call("PUT", "/workflows/send-caps", { sms: 10 });
  on.setTime("2027-03-01T17:00:00Z");
  await workflows.settle();
  expect(texts()).toEqual([`${ADA} Welcome`]);
  expect((await said(id)).at(-1)).toContain("was merged with one");
});
