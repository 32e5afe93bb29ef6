/** Tools that send something, used by the official client, with stand-ins for the providers. */

import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { expect, test, vi } from "vitest";
import type { McpKeyCreated } from "../../../domain/api/connections.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { line } from "../../billing/testing.ts";
import { HOURS, visit } from "../../calendar/testing.ts";
import { email } from "../../campaigns/testing.ts";
import { mailSink } from "../../core/mail/testing.ts";
import { resendStandIn } from "../../core/providers/resend-testing.ts";
import { silence } from "../../core/providers/twilio-calls-testing.ts";
import { fakeTwilio } from "../../core/providers/twilio-testing.ts";
import { field, client as signer, somePdf } from "../../documents/testing.ts";
import { testService } from "../../testing.ts";

const ADA = "+14165550111";
const PUBLIC = "https://shop.halvery.example";

async function shop() {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const mail = await mailSink();
  const now = () => on.service.now();
  const twilio = await fakeTwilio(now);
  const resend = await resendStandIn(() => now().getTime());
  const env = { ...twilio.env, ...resend.env, HALVERY_SMTP_URL: mail.url };
  const on = testService({ env, publicUrl: () => PUBLIC });
  const user = await on.signUp("maya@shop.test");
  const post = async <T extends object>(path: string, body: object): Promise<T> => {
    const reply = await user.call<T>("POST", path, body);
    expect([path, reply.status < 300, reply.body]).toEqual([path, true, reply.body]);
    return reply.body;
  };
  await user.call("PATCH", "/me", { company_name: "Maya's", timezone: HOURS.timezone });
  await user.call("PATCH", "/invoice-settings", {
    business_name: "Maya's",
    business_address: "1 Main St",
  });
  const { contact } = await post<{ contact: { id: string } }>("/contacts", {
    first_name: "Ada",
    email: "ada@tessier.test",
    phone: ADA,
  });
  const { token } = await post<McpKeyCreated>("/mcp-keys", { name: "Helper" });

  const client = new Client({ name: "helper", version: "1.0.0" });
  await client.connect(
    new StreamableHTTPClientTransport(new URL(`${PUBLIC}/mcp`), {
      requestInit: { headers: { authorization: `Bearer ${token}` } },
      fetch: (url, init) => on.service.fetch(new Request(url, init), "127.0.0.1"),
    }),
  );
  /** Returns the result, or the error message. */
  async function use(name: string, args: object) {
    const { content, isError } = await client.callTool({ name, arguments: { ...args } });
    const { text } = content[0] as { text: string };
    return isError ? text : JSON.parse(text);
  }
  return {
    on,
    ...user,
    post,
    twilio,
    resend,
    contact: contact.id,
    use,
    subjects: async () => (await mail.mails()).map(({ subject }) => subject),
    async connectPhone() {
      const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
      await post("/twilio-numbers/connect", { ...twilio.login, selected_sids });
    },
  };
}

const paper = (contact_id: string) => ({
  contact_id,
  currency: "CAD",
  issue_date: "2027-03-01",
  taxes: [],
  lines: [line()],
  charges: [],
});

test("an invoice is drafted, issued, sent and paid step by step, and each step happens once", async () => {
  const { use, contact, subjects, account } = await shop();
  const draft = { ...paper(contact), due_date: "2027-03-15" };
  const { id, number } = await use("create_invoice", draft);
  expect(number).toBeNull();
  const mail = { id, request_id: "1" };
  expect(await use("send_invoice", mail)).toBe("Issue this invoice before you send it.");
  await use("update_invoice", { ...draft, id, lines: [line({ unit_price: "250" })] });
  expect(await use("issue_invoice", { id })).toMatchObject({ total: { minor: 25_000 } });
  expect(await subjects()).toEqual([]);

  // The second call also waits if the first one is still running.
  const sent = await Promise.all([use("send_invoice", mail), use("send_invoice", mail)]);
  expect([...sent, await use("send_invoice", mail)]).toEqual(
    Array(3).fill({ sent: true, pdf_problem: null }),
  );
  expect(await use("send_invoice", { ...mail, to: "ben@okafor.test" })).toContain("new one");
  expect(await use("send_invoice", { id })).toContain("request_id is missing");
  // The service ended before it could reply.
  account.write((tx) => tx.run("DELETE FROM done_requests WHERE id LIKE '% done'"));
  expect(await use("send_invoice", mail)).toContain("nobody knows whether it was done");
  expect(await subjects()).toHaveLength(1);

  const credit = { id, amount: "50", reason: "Late", request_id: "1" };
  const note = await use("create_credit_note", credit);
  expect(await use("create_credit_note", credit)).toEqual(note);
  await use("send_credit_note", { id: note.id, request_id: "1" });
  const money = { id, amount: "200", method: "cash", received_at: "2027-03-01" };
  const paid = { ...money, send_receipt: true, request_id: "1" };
  const { payment } = await use("record_payment", paid);
  expect(payment).toMatchObject({ receipt_error: null });
  expect(await use("record_payment", paid)).toEqual({ payment });
  const { invoice, payments } = await use("get_invoice", { id });
  expect(invoice.status).toBe("paid");
  expect(payments).toHaveLength(2);
  expect(await subjects()).toHaveLength(3);
  const log = account.all<{ by: string }>(
    "SELECT DISTINCT metadata ->> '$.by.name' AS by FROM activity WHERE entity_type = 'invoice'",
  );
  expect(log).toEqual([{ by: "Helper" }]);

  const quote = await use("create_quote", { ...paper(contact), valid_until: "2027-03-15" });
  await use("issue_quote", { id: quote.id });
  await use("send_quote", { id: quote.id, request_id: "1" });
  expect(await subjects()).toHaveLength(4);
});

/** Everything else that reaches people, ready to be used. */
async function everyWay() {
  const on = await shop();
  const { post, contact, use } = on;
  await on.connectPhone();
  const file = { name: "Lease.pdf", b64: Buffer.from(await somePdf()).toString("base64") };
  await post("/documents/templates", { name: "Lease", file, roles: [signer], fields: [field()] });
  await post("/meeting-types", { ...visit, reminder_sms_hours: [] });
  const { numbers } = (await on.call<{ numbers: { id: string }[] }>("GET", "/twilio-numbers")).body;
  await post(`/voice/numbers/${numbers[0]?.id}`, { enabled: true });
  const drop = await post<{ voicemail_drop: { id: string } }>("/voicemail-drops", { name: "Hi" });
  const audio_b64 = silence(2).toString("base64");
  await post(`/voicemail-drops/${drop.voicemail_drop.id}/upload`, { audio_b64 });
  await on.on.service.tick();
  await post("/resend/connect", {
    api_key: `re_${"x".repeat(20)}`,
    from_email: "hi@shop.example",
    from_name: "Maya",
  });
  const { campaign } = await post<{ campaign: { id: string } }>("/campaigns", {
    name: "News",
    content: email("News", "<p>Hi</p>"),
    audience_filter: { all: [{ type: "all_contacts" }] },
  });

  const { templates } = await use("list_signing_templates", {});
  const { meeting_types } = await use("list_meeting_types", {});
  const { voicemail_drops } = await use("list_voicemail_drops", {});
  const meeting_type_id = meeting_types[0].id;
  const days = { from: "2027-03-02", to: "2027-03-02" };
  const { open_times } = await use("get_open_times", { meeting_type_id, ...days });
  const signers = [{ role: "client", contact_id: contact }];
  return {
    ...on,
    document: { template_id: templates[0].id, ordered: false, signers, request_id: "1" },
    meeting: { meeting_type_id, contact_id: contact, start_at: open_times[0], request_id: "1" },
    voicemail: { drop_id: voicemail_drops[0].id, to: ADA, request_id: "1" },
    copy: { id: campaign.id, to: "maya@shop.test", request_id: "1" },
  };
}

test("repeated calls send, book and call only once", async () => {
  const { use, document, meeting, voicemail, copy, ...on } = await everyWay();
  const twice = async (name: string, fields: object) => {
    const first = await use(name, fields);
    expect(first).toBeTypeOf("object");
    expect(await use(name, fields)).toEqual(first);
    return first;
  };
  const { request, signers } = await twice("send_for_signing", document);
  expect(request.sent_at).not.toBeNull();
  // With the link, the assistant could sign as the contact.
  expect(JSON.stringify(signers)).not.toContain("http");
  const link = { id: request.id, signer_id: signers[0].id, request_id: "1" };
  await twice("remind_signer", link);
  expect(await on.subjects()).toEqual(["Please sign Lease", "Reminder: please sign Lease"]);
  await twice("text_signing_link", link);
  expect(on.twilio.texts).toHaveLength(1);

  const { confirmation_message } = await twice("book_meeting", meeting);
  expect(confirmation_message).toContain("ada@tessier.test");
  expect(on.account.all("SELECT id FROM bookings")).toHaveLength(1);
  const before = on.twilio.calls.legs.length;
  await twice("leave_voicemail", voicemail);
  expect(on.twilio.calls.legs).toHaveLength(before + 1);
  await twice("send_campaign_test", copy);
  expect(on.resend.mails.map(({ subject }) => subject)).toEqual(["[Test] News"]);
});

test("each of these tools counts towards the hundred messages an hour", async () => {
  const { use, document, meeting, voicemail, copy, ...on } = await everyWay();
  const count = () =>
    on.account.get<{ count: number }>(
      "SELECT count FROM sending_counts WHERE what = 'assistant message'",
    )?.count ?? 0;
  const { request, signers } = await use("send_for_signing", document);
  expect(count()).toBe(1);
  on.account.write((tx) => tx.run("UPDATE sending_counts SET count = 100"));
  const full = "Assistants may do 100 of these an hour.";
  expect(await use("book_meeting", meeting)).toContain(full);
  expect(await use("leave_voicemail", voicemail)).toContain(full);
  expect(await use("send_campaign_test", copy)).toContain(full);
  const link = { id: request.id, signer_id: signers[0].id, request_id: "1" };
  expect(await use("text_signing_link", link)).toContain(full);
  expect(await use("remind_signer", link)).toBe("The email was not sent.");
  const { events } = await use("send_for_signing", { ...document, request_id: "2" });
  expect(JSON.stringify(events)).toContain(full);
  expect(await on.subjects()).toHaveLength(1);
  expect(on.account.all("SELECT id FROM bookings")).toEqual([]);

  // The user has no such limit, and the assistant can go on after an hour.
  await on.post(`/campaigns/${copy.id}/test-send`, { to: copy.to });
  on.on.setTime(HOUR_MS);
  expect(await use("book_meeting", meeting)).toBeTypeOf("object");
});
