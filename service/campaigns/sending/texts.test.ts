import { expect, test, vi } from "vitest";
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import { createContact } from "../../contacts/contacts.ts";
import { fakeTwilio } from "../../ground/providers/twilio-testing.ts";
import { insert } from "../../ground/store/account.ts";
import { campaignAccount, letter } from "../testing.ts";

test("texts go out by daylight, each to who wants some, and answers are counted", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  let now = () => new Date();
  const twilio = await fakeTwilio(() => now());
  const shop = await campaignAccount({ env: twilio.env, publicUrl: () => "http://localhost" });
  const { call, pass, on, account } = shop;
  now = on.service.now;
  // Five in the morning in Toronto.
  on.setTime("2027-03-01T10:00:00Z");
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  account.write((tx) => {
    for (const [first_name, phone] of [
      ["Ada", "+14165550111"],
      ["Ben", "+14165550112"],
      ["Cleo", "+14165550113"],
    ]) {
      createContact(tx, { first_name, phone });
    }
  });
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

  // Cleo wants no texts, and gets the mails all the same.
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
      step("email", letter("One", "<p>One</p>")),
      step("sms", { body: "Two" }),
      step("email", letter("Three", "<p>Three</p>")),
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

  // With the day's limit of mails reached, texts go on.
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
      step("email", letter("Four", "<p>Four</p>")),
      { ...step("sms", { body: "Five" }), delay_seconds: 60 },
    ],
  });
  expect((await call("POST", `/campaigns/${next}/send-now`)).body).toEqual({ queued: 2 });
  const texts = () => twilio.texts.filter(({ body }) => body === "Five").length;
  await pass(90);
  expect([shop.resend.mails.length, texts()]).toEqual([3, 1]);
  await pass(24, 3_600_000);
  expect([shop.resend.mails.length, texts()]).toEqual([4, 2]);
});
