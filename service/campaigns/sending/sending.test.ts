import { expect, test } from "vitest";
import { backupOf, password, restore } from "../../data/testing.ts";
import { suppress } from "../../email/suppressions.ts";
import { campaignAccount } from "../testing.ts";

type Answer = { campaign: { status: string; totals: object; problem: string | null } };

test("2,000 people get a campaign once each, whatever cuts it off, and nobody who has left", async () => {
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
    // Of those whose mail may have gone out, one leaves, and so does one who still waits.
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
  ["runs", 0],
  ["has run", 60],
])("a backup that is put back while a campaign %s sends nobody the same again", async (_, more) => {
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
});
