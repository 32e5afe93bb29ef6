import { expect, test } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import type { DealReply } from "../../domain/api/deals.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { insert } from "../core/store/account.ts";
import { pipelines, stagesOf } from "../deals/stages.ts";
import { testService } from "../testing.ts";
import { addText } from "../texts/texts.ts";

test("deals are summed by stage, won ones apart, and open deals without a change for 30 days count as quiet", async () => {
  const service = testService();
  const client = await service.signUp();
  const { account, call } = client;
  const stages = stagesOf(account, pipelines(account)[0]?.id ?? "");
  const add = async (stage: string, value_cents: number) => {
    const stage_id = stages.find(({ name }) => name === stage)?.id;
    const made = await call<DealReply>("POST", "/deals", { title: "a", stage_id, value_cents });
    return made.body.deal.id;
  };
  await add("In Progress", 500);
  await add("Won", 9000);
  await add("Lost", 100);
  service.setTime(31 * DAY_MS);
  await add("In Progress", 700);
  await call("DELETE", `/deals/${await add("New", 40)}`);

  const { body } = await call<DashboardFigures>("GET", "/dashboard-figures?zone=Asia/Tokyo");
  expect(body).toMatchObject({
    contact_count: 0,
    open_stages: [
      { name: "New", count: 0, value_cents: 0 },
      { name: "In Progress", count: 2, value_cents: 1200 },
    ],
    open_count: 2,
    quiet_count: 1,
    won_count: 1,
    won_cents: 9000,
  });
  expect(body.open_stages).toHaveLength(2);
  // The stages of another pipeline follow, whatever their positions.
  account.write((tx) => {
    const pipeline_id = insert(tx, "pipelines", { name: "Service" });
    insert(tx, "deal_stages", { name: "Booked in", position: -1, pipeline_id });
  });
  const { open_stages } = (await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body;
  const [first = ""] = pipelines(account).map(({ name }) => name);
  expect(open_stages.map(({ pipeline }) => pipeline)).toEqual([first, first, "Service"]);
  expect((await call("GET", "/dashboard-figures?zone=Mars")).status).toBe(400);
});

const EMAIL = {
  direction: "inbound",
  account_id: "mailbox",
  thread_id: "a",
  header_id: "<a@far.test>",
  from_address: "ada@far.test",
  received_at: "2027-01-01T09:00",
  arrived_at: "2027-01-01T09:01",
};

test.each<[string, object, object, number]>([
  ["that was answered in Halvery, where nobody has seen it", {}, {}, 1],
  ["that was answered in another program", {}, { arrived_at: "2027-01-01T10:01" }, 0],
  ["from before the mailbox was connected, and answered", { arrived_at: null }, {}, 0],
  ["that was read in a colleague's mailbox", {}, { ...EMAIL, account_id: "b", is_read: 1 }, 0],
  [
    "that is unread in a colleague's mailbox, too",
    {},
    { ...EMAIL, account_id: "b", is_read: 0 },
    1,
  ],
  ["that a program has written", { is_automatic: 1 }, {}, 0],
])(
  "Home shows an unread email only if nobody has seen it: one %s",
  async (_, fields, other, count) => {
    const { account, call } = await testService().signUp();
    account.write((tx) => {
      insert(tx, "email_accounts", { email_address: "shop@shop.test" });
      insert(tx, "email_messages", { ...EMAIL, ...fields });
      const answer = { direction: "outbound", folder: "sent", is_read: 1, thread_id: "a" };
      insert(tx, "email_messages", { ...answer, received_at: "2027-01-01T10:00", ...other });
    });
    const { body } = await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC");
    expect(body.replies).toHaveLength(count);
  },
);

test("unread texts and emails wait for a reply, also when something was sent automatically since", async () => {
  const service = testService({ env: { HALVERY_TEST: "1" } });
  const { account, call } = await service.signUp("shop@shop.test");
  await call("POST", "/email-accounts", {
    email_address: "shop@shop.test",
    username: "shop",
    password: "secret",
    imap_host: "mail.test",
    imap_port: 993,
    imap_secure: true,
    smtp_host: "mail.test",
    smtp_port: 465,
    smtp_secure: true,
  });
  await call("POST", "/contacts", { first_name: "Ada", phone: "+14165550111" });
  const receive = async (message: object) => {
    service.setTime(60_000);
    await service.call("POST", "/test/inbound", { account: "shop@shop.test", ...message });
  };
  const text = { kind: "text", to: "+14165550100" };
  await receive({ ...text, from: "+14165550111", body: "Are you open?" });
  await receive({ ...text, from: "+14165550111", body: "Hello?" });
  await receive({
    kind: "email",
    to: "shop@shop.test",
    from: "Ben <ben@far.test>",
    subject: "Oak",
  });
  await receive({ ...text, from: "+14165550122", body: "Read already" });
  await call("GET", `/sms-threads/${encodeURIComponent("p:+14165550122")}/messages`);
  await receive({ ...text, from: "+14165550133", body: "x".repeat(200) });
  await receive({ ...text, from: "+14165550144", body: "Can I come later?" });
  await receive({ ...text, from: "+14165550155", body: "STOP" });
  await receive({ ...text, from: "+14165550177", body: "I can't come tomorrow" });
  await receive({ ...text, from: "+14165550177", body: "STOP" });
  await receive({ ...text, from: "+14165550166", body: "Cancel" });
  await receive({ ...text, from: "+14165550188", body: "Wrong number, stop texting me" });
  const reminder = {
    contact_id: null,
    direction: "outbound",
    from_number: "+14165550100",
  } as const;
  const sent_at = service.service.now().toISOString().replace("000Z", "500Z");
  account.write((tx) => {
    addText(tx, {
      ...reminder,
      sent_at,
      to_number: "+14165550144",
      body: "See you at 9",
      twilio_sid: "SM1",
    });
    addText(tx, { ...reminder, sent_at, to_number: "+14165550133", body: "Still to be sent" });
    // Confirmations and bulk emails don't take the place of people who wait.
    for (let n = 0; n < 50; n++) {
      const sent = { direction: "outbound", folder: "sent", is_read: 1, received_at: sent_at };
      insert(tx, "email_messages", { ...sent, account_id: "", thread_id: `sent ${n}` });
    }
  });

  const { body } = await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC");
  expect(body.replies).toMatchObject([
    { kind: "sms", who: "(416) 555-0188", what: "Wrong number, stop texting me" },
    { kind: "sms", who: "(416) 555-0166", what: "Cancel" },
    { kind: "sms", who: "(416) 555-0177", what: "I can't come tomorrow" },
    { kind: "sms", who: "(416) 555-0144", what: "Can I come later?" },
    { kind: "sms", who: "(416) 555-0133", what: "x".repeat(111), thread: "p:+14165550133" },
    { kind: "email", who: "Ben", what: "Oak" },
    { kind: "sms", who: "Ada", what: "Hello?" },
  ]);
  expect(body.replies).toHaveLength(7);
  expect(body.unread_texts).toBe(9);
  expect(body.summary.messages.delta_7d).toBe(1);
});
