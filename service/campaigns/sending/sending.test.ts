import { expect, test } from "vitest";
import { backupOf, copyOf, password, restore } from "../../data/testing.ts";
import { suppress } from "../../email/suppressions.ts";
import { campaignAccount, textingAccount } from "../testing.ts";

type Answer = { campaign: { status: string; totals: object; problem: string | null } };

test("2,000 recipients get a campaign once each despite interruptions, except those who opt out", async () => {
  const shop = await campaignAccount();
  const { call, resend, on, pass } = shop;
  shop.addContacts(2_000);
  const id = await shop.campaign();
  expect((await call("POST", `/campaigns/${id}/send-now`)).body).toEqual({ queued: 2_000 });
  expect((await call("POST", `/campaigns/${id}/send-now`)).body).toEqual({ queued: 2_000 });

  for (let cut = 1; cut <= 5; cut++) {
    await pass(9);
    resend.loseAnswer();
    await pass(1);
    // One recipient opts out whose email may have been sent already, and one who still waits.
    const last = resend.mails.at(-1)?.to[0] ?? "";
    shop.account.write((tx) => {
      suppress(tx, last, "manual");
      suppress(tx, `p${2_000 - cut}@x.example`, "manual");
    });
    on.restart();
  }
  for (let halt = 0; halt < 2; halt++) {
    await call("POST", `/campaigns/${id}/pause`);
    const before = resend.mails.length;
    await pass(5);
    expect(resend.mails.length).toBe(before);
    expect((await call("POST", `/campaigns/${id}/resume`)).status).toBe(200);
    await pass(10);
  }
  await pass(400);

  const reached = resend.mails.map(({ to }) => to[0]);
  expect(new Set(reached).size).toBe(reached.length);
  expect(reached.length).toBe(2_000 - 5);
  const { campaign } = (await call<Answer>("GET", `/campaigns/${id}`)).body;
  expect(campaign.status).toBe("sent");
  expect(campaign.totals).toMatchObject({ recipients: 1_995, sent: 1_995, delivered: 0 });
});

test.each([
  ["is being sent", 0],
  ["was sent", 60],
])(
  "after a restore of a backup that was made while a campaign %s, nobody gets it twice",
  async (_, more) => {
    const shop = await campaignAccount();
    const { call, resend, pass } = shop;
    shop.addContacts(100);
    const id = await shop.campaign();
    await call("POST", `/campaigns/${id}/send-now`);
    await pass(2);
    const data = await backupOf(shop);
    await pass(1 + more);
    const before = resend.mails.length;
    expect(before).toBeGreaterThan(20);
    expect((await restore(shop, { data, mode: "replace", password })).status).toBe(200);
    await pass(60);
    await call("POST", `/campaigns/${id}/resume`);
    await pass(60);
    const reached = resend.mails.map(({ to }) => to[0]);
    expect([new Set(reached).size, reached.length]).toEqual([100, 100]);
    const { campaign } = (await call<Answer>("GET", `/campaigns/${id}`)).body;
    expect(campaign).toMatchObject({ status: "sent", totals: { recipients: 100, sent: 100 } });
  },
);

test.each([
  ["before it started", 0],
  ["while it was sent", 2],
])(
  "if a copy of the account from %s is restored, nobody gets a campaign twice",
  async (_, seconds) => {
    const shop = await campaignAccount();
    const { call, resend, pass } = shop;
    shop.addContacts(100);
    const id = await shop.campaign();
    const send = () => call("POST", `/campaigns/${id}/send-now`);
    if (seconds) await send();
    await pass(seconds);
    const bringBack = await copyOf(shop.on, shop.account);
    if (!seconds) await send();
    await pass(2);
    const before = resend.mails.length;
    expect(before).toBeLessThan(100);
    bringBack();
    await pass(5);
    expect(resend.mails.length).toBe(before);
    await (seconds ? call("POST", `/campaigns/${id}/resume`) : send());
    await pass(20);
    const reached = resend.mails.map(({ to }) => to[0]);
    expect([new Set(reached).size, reached.length]).toEqual([100, 100]);
    const { campaign } = (await call<Answer>("GET", `/campaigns/${id}`)).body;
    expect(campaign).toMatchObject({ status: "sent", totals: { recipients: 100, sent: 100 } });
  },
);

test("if a copy of the account is restored, nobody gets a campaign's text twice", async () => {
  const people = Array.from({ length: 8 }, (_, n) => [`P${n}`, `+1416555010${n}`]);
  const shop = await textingAccount(Object.fromEntries(people));
  const { call, twilio, pass, on } = shop;
  on.setTime("2027-03-01T17:00:00Z");
  const content = { body: "Sale, {{first_name}}" };
  const id = await shop.sending({ channel: "sms", content });
  await pass(3);
  const bringBack = await copyOf(shop.on, shop.account);
  await pass(3);
  const before = twilio.texts.length;
  bringBack();
  await pass(3);
  expect(twilio.texts.length).toBe(before);
  await call("POST", `/campaigns/${id}/resume`);
  await pass(60);
  const reached = twilio.texts.map(({ to }) => to);
  expect([before < 8, new Set(reached).size, reached.length]).toEqual([true, 8, 8]);
});
