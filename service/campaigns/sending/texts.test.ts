import { expect, test, vi } from "vitest";
import { CAMPAIGN_STOOD, type Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { createContact } from "../../contacts/contacts.ts";
import { insert } from "../../core/store/account.ts";
import { saveOutcome } from "../outcomes/outcome.ts";
import { email, fetchTextsOnTime, textingAccount } from "../testing.ts";

/** A shop whose program runs all the time, so that new texts are never overdue, however far the clock jumps. */
async function runningShop(numbers: Record<string, string>) {
  const shop = await textingAccount(numbers);
  const { setTime } = shop.on;
  shop.on.setTime = (to) => {
    setTime(to);
    fetchTextsOnTime(shop.account);
  };
  return shop;
}

test("texts are sent by day to everybody who wants some, and replies are counted", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const shop = await runningShop({
    Ada: "+14165550111",
    Ben: "+14165550112",
    Cleo: "+14165550113",
  });
  const { call, pass, on, account, twilio } = shop;
  // 5 am in Toronto.
  on.setTime("2027-03-01T10:00:00Z");
  const content = { body: "Hi {{contact.first_name}}, {{user.business_name}} here" };
  const id = await shop.campaign({ channel: "sms", content });
  expect((await call("POST", `/campaigns/${id}/send-now`)).body).toEqual({ queued: 3 });
  await pass(5, 60_000);
  expect(twilio.texts).toEqual([]);
  await call("POST", "/sms-optouts", { phones: ["+14165550113"] });
  on.setTime("2027-03-01T17:00:00Z");
  await pass(60);
  const sent = twilio.texts.map(({ to, body }) => `${to} ${body}`).sort();
  expect(sent).toEqual([
    "+14165550111 Hi Ada, Ada's shop here",
    "+14165550112 Hi Ben, Ada's shop here",
  ]);
  twilio.receive("+14165550111", "Sounds good");
  twilio.receive("+14165550112", "Stop");
  await call("POST", "/sms-messages/poll-inbound");
  await pass(2);
  const { campaign } = (await call<{ campaign: Campaign }>("GET", `/campaigns/${id}`)).body;
  expect(campaign).toMatchObject({ status: "sent", totals: { recipients: 2, sent: 2 } });
  expect((await call("GET", `/campaigns/${id}/analytics`)).body).toMatchObject({
    analytics: { replied: 1, unsubscribed: 1 },
  });

  // Cleo wants no texts, but still gets the emails.
  account.write((tx) => {
    tx.run("UPDATE contacts SET email = 'cleo@x.example' WHERE first_name = 'Cleo'");
    insert(tx, "email_accounts", { email_address: "ada@shop.example" });
  });
  const step = (channel: string, content_json: object) => ({
    channel,
    delay_seconds: 0,
    content_json,
  });
  const series = await shop.campaign({
    send_mode: "drip",
    steps: [
      step("email", email("One", "<p>One</p>")),
      step("sms", { body: "Two" }),
      step("email", email("Three", "<p>Three</p>")),
    ],
  });
  expect((await call("POST", `/campaigns/${series}/send-now`)).body).toEqual({ queued: 1 });
  await pass(10);
  expect(shop.resend.mails.map(({ subject }) => subject)).toEqual(["One", "Three"]);
  expect(twilio.texts.some(({ to }) => to === "+14165550113")).toBe(false);
  const told = account.all(
    `SELECT metadata ->> '$.channel' AS channel, metadata ->> '$.preview' AS preview FROM activity
     WHERE action IN ('campaign_replied', 'campaign_sent') ORDER BY rowid`,
  );
  expect(told.slice(-3)).toEqual([
    { channel: "sms", preview: null },
    { channel: "email", preview: "One" },
    { channel: "email", preview: "Three" },
  ]);

  // Texts are still sent after the daily limit for emails is reached.
  account.write((tx) => {
    tx.run("UPDATE contacts SET email = first_name || '@x.example' WHERE first_name <> 'Ben'");
    tx.run(
      "UPDATE contacts SET phone = '+14165550114', phone_digits = '14165550114' WHERE first_name = 'Cleo'",
    );
  });
  await call("PATCH", "/sending-settings", { daily_email_send_cap: 3 });
  const next = await shop.campaign({
    send_mode: "drip",
    steps: [
      step("email", email("Four", "<p>Four</p>")),
      { ...step("sms", { body: "Five" }), delay_seconds: 60 },
    ],
  });
  expect((await call("POST", `/campaigns/${next}/send-now`)).body).toEqual({ queued: 2 });
  const texts = () => twilio.texts.filter(({ body }) => body === "Five").length;
  await pass(90);
  expect([shop.resend.mails.length, texts()]).toEqual([3, 1]);
  await pass(24, HOUR_MS);
  expect([shop.resend.mails.length, texts()]).toEqual([4, 2]);
});

const NOON = "2027-03-01T17:00:00Z";
test("if a campaign's hours are at night for a customer, they get the text on their next morning", async () => {
  const shop = await runningShop({ Ada: "+14165550111", Lou: "+13105550111" });
  // The account's time zone is UTC. From 2 to 4 pm it is morning in Toronto, and night in Los Angeles.
  shop.on.setTime("2027-03-01T13:00:00Z");
  const sending_window = { days: [1, 2, 3, 4, 5], start_hour: 14, end_hour: 16 };
  const id = await shop.sending({ channel: "sms", content: { body: "Hi" }, sending_window });
  await shop.pass(60, 10 * 60_000);
  const sent = shop.twilio.texts.map(({ to, date_sent }) => `${to} ${date_sent.slice(17, 19)}`);
  expect(sent.sort()).toEqual(["+13105550111 22", "+14165550111 14"]);
  expect((await shop.read(id)).status).toBe("sent");
});

test("while Twilio accepts no texts a campaign waits, and after half a day it is paused", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const people = Array.from({ length: 20 }, (_, n) => [`P${n}`, `+141655501${n + 20}`]);
  const shop = await runningShop(Object.fromEntries(people));
  const { twilio, pass, on, call } = shop;
  on.setTime(NOON);
  const id = await shop.sending({ channel: "sms", content: { body: "Hi" } });
  await pass(4);
  const before = twilio.texts.length;
  expect(before).toBeGreaterThan(0);
  twilio.state = "refused";
  await pass(30, 60_000);
  expect(await shop.read(id)).toMatchObject({
    status: "sending",
    problem: expect.stringContaining("Auth Token"),
  });
  twilio.state = "there";
  await pass(5, 60_000);
  const after = twilio.texts.length;
  expect(after).toBeGreaterThan(before);
  expect(after).toBeLessThan(20);
  twilio.state = "refused";
  await pass(5, 60_000);
  await pass(1, 13 * HOUR_MS);
  twilio.state = "there";
  await pass(5, 60_000);
  expect(twilio.texts).toHaveLength(after);
  expect(await shop.read(id)).toMatchObject({ status: "paused", problem: CAMPAIGN_STOOD });
  on.setTime("2027-03-02T17:00:00Z");
  await pass(1);
  await call("POST", `/campaigns/${id}/resume`);
  await pass(60);
  expect(new Set(twilio.texts.map(({ to }) => to)).size).toBe(20);
  expect(twilio.texts).toHaveLength(20);
  expect(await shop.read(id)).toMatchObject({ status: "sent", totals: { sent: 20 } });
});

test("an undelivered text or a bounced email doesn't end a series, and two contacts with one number get a text once", async () => {
  const shop = await runningShop({ Ada: "+14165550111", Ben: "+14165550112" });
  const { twilio, pass, on, account } = shop;
  on.setTime(NOON);
  account.write((tx) => {
    insert(tx, "email_accounts", { email_address: "ada@shop.example" });
    tx.run("UPDATE contacts SET email = first_name || '@x.example'");
    createContact(tx, { first_name: "Bea", email: "bea@x.example", phone: "+14165550112" });
  });
  const step = (channel: string, content_json: object, delay_seconds = 3_600) => ({
    channel,
    delay_seconds,
    content_json,
  });
  const id = await shop.sending({
    send_mode: "drip",
    steps: [
      step("email", email("One", "<p>One</p>")),
      step("sms", { body: "Two" }),
      step("email", email("Three", "<p>Three</p>")),
    ],
  });
  await pass(5);
  const bens = shop.resend.mails.find(({ to }) => to[0] === "Ben@x.example")?.id ?? "";
  account.write((tx) =>
    saveOutcome(tx, { mail: bens, what: "bounced", bounce: "Permanent", at: tx.now }),
  );
  on.setTime(HOUR_MS);
  twilio.next = { refuse: 21614 };
  await pass(10);
  await pass(10, 600_000);
  // Only one of the two numbers accepted the text.
  expect(twilio.texts).toHaveLength(1);
  const last = shop.resend.mails.filter(({ subject }) => subject === "Three");
  expect(last.flatMap(({ to }) => to).sort()).toEqual(["Ada@x.example", "bea@x.example"]);
  expect((await shop.read(id)).status).toBe("sent");
});

test("a stopped campaign shows nobody as waiting for a text", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const shop = await runningShop({ Ada: "+14165550111", Ben: "+14165550112" });
  const { twilio, pass, on, call } = shop;
  on.setTime(NOON);
  const id = await shop.sending({ channel: "sms", content: { body: "Hi" } });
  await pass(1);
  twilio.state = "refused";
  await pass(3);
  await call("POST", `/campaigns/${id}/stop`);
  twilio.state = "there";
  await pass(10, 60_000);
  expect(twilio.texts).toHaveLength(1);
  expect(await shop.read(id)).toMatchObject({ status: "sent", totals: { recipients: 1 } });
});

test("a text that couldn't be sent before the night is sent in the morning", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const shop = await runningShop({ Ada: "+14165550111", Ben: "+14165550112" });
  const { twilio, pass, on } = shop;
  on.setTime("2027-03-02T01:58:00Z");
  const id = await shop.sending({ channel: "sms", content: { body: "Hi" } });
  await pass(1);
  twilio.state = "refused";
  await pass(5, 60_000);
  twilio.state = "there";
  await pass(24, 30 * 60_000);
  const hours = twilio.texts.map(({ date_sent }) => date_sent.slice(17, 19));
  expect(hours.sort()).toEqual(["01", "13"]);
  expect(new Set(twilio.texts.map(({ to }) => to)).size).toBe(2);
  expect(await shop.read(id)).toMatchObject({ status: "sent", totals: { sent: 2 } });
});

test.each([
  { isThere: true, status: "sent", problem_code: null },
  { isThere: false, status: "failed", problem_code: "MAYBE_SENT" },
])("a text whose answer was lost is $status if Twilio has it: $isThere", async (expected) => {
  const { isThere, ...outcome } = expected;
  vi.spyOn(console, "error").mockImplementation(() => {});
  const shop = await runningShop({ Ada: "+14165550111" });
  shop.on.setTime(NOON);
  shop.twilio.next = "break";
  const id = await shop.sending({ channel: "sms", content: { body: "Hi" } });
  await shop.pass(20);
  if (!isThere) shop.twilio.texts.length = 0;
  await shop.pass(10, 60_000);
  const { body } = await shop.call("GET", `/campaigns/${id}/recipients`);
  expect(body).toMatchObject({ recipients: [outcome] });
});
