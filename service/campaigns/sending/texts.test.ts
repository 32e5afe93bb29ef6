import { expect, test, vi } from "vitest";
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import { createContact } from "../../contacts/contacts.ts";
import { fakeTwilio } from "../../providers/twilio-testing.ts";
import { campaignAccount } from "../testing.ts";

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
  await call("POST", "/sms-messages/poll-inbound");
  await pass(2);
  const { campaign } = (await call<{ campaign: Campaign }>("GET", `/campaigns/${id}`)).body;
  expect(campaign).toMatchObject({ status: "sent", totals: { recipients: 3, sent: 2 } });
  expect((await call("GET", `/campaigns/${id}/analytics`)).body).toMatchObject({
    analytics: { replied: 1, unsubscribed: 1 },
  });
});
