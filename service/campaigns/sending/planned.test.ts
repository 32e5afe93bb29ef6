import { expect, test } from "vitest";
import type { CampaignReply } from "../../../domain/api/campaigns/campaigns.ts";
import { DAY_MS, HOUR_MS } from "../../../domain/durations.ts";
import { insert } from "../../core/store/account.ts";
import { campaignAccount, email } from "../testing.ts";

test("a scheduled campaign is sent at its time, unless it was paused or can't be sent any more", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, on } = shop;
  shop.addContacts(1);
  const plan = async (id: string, hours: number) => {
    const scheduled_at = Math.floor(on.service.now().getTime() / 1_000) + hours * 3_600;
    return (await call("POST", `/campaigns/${id}/schedule`, { scheduled_at })).status;
  };
  const stands = async (id: string) =>
    (await call<CampaignReply>("GET", `/campaigns/${id}`)).body.campaign;
  const [goes, waits, stranded] = [
    await shop.campaign(),
    await shop.campaign(),
    await shop.campaign(),
  ] as const;
  expect(await plan(goes, -1)).toBe(400);
  for (const id of [goes, waits]) expect(await plan(id, 2)).toBe(200);
  await call("POST", `/campaigns/${waits}/pause`);
  await pass(1, HOUR_MS);
  expect(resend.mails).toHaveLength(0);
  await pass(2, HOUR_MS);
  expect(resend.mails).toHaveLength(1);
  expect(await stands(goes)).toMatchObject({ status: "sent" });
  expect(await stands(waits)).toMatchObject({ status: "paused", send_started_at: null });
  expect((await call("POST", `/campaigns/${waits}/resume`)).body).toMatchObject({
    status: "scheduled",
    sends_immediately: true,
  });
  await pass(4);
  expect(resend.mails).toHaveLength(2);

  await plan(stranded, 1);
  Object.assign(resend.domains[0] ?? {}, { status: "failed" });
  await pass(2, HOUR_MS);
  expect(resend.mails).toHaveLength(2);
  const { status, problem } = await stands(stranded);
  expect([status, problem]).toEqual(["paused", expect.stringContaining("isn't verified")]);
});

test("if the program wasn't running at the scheduled time, a series starts later, and a newsletter waits for the user", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, on } = shop;
  shop.addContacts(1);
  const id = await shop.campaign();
  const steps = [{ delay_seconds: 0, content_json: email("Welcome", "<p>Hi</p>") }];
  const series = await shop.campaign({ send_mode: "drip", steps });
  const scheduled_at = Math.floor(on.service.now().getTime() / 1_000) + 3_600;
  for (const one of [id, series])
    await call("POST", `/campaigns/${one}/schedule`, { scheduled_at });
  await pass(1, 48 * HOUR_MS);
  await pass(3);
  expect(resend.mails).toMatchObject([{ subject: "Welcome" }]);
  expect((await call<CampaignReply>("GET", `/campaigns/${id}`)).body.campaign).toMatchObject({
    status: "paused",
    problem: expect.stringContaining("wasn't running"),
  });
  await call("POST", `/campaigns/${id}/resume`);
  await pass(3);
  expect(resend.mails).toHaveLength(2);
});

test("an ongoing campaign adds new contacts until it is stopped or Resend is disconnected", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, account } = shop;
  const id = await shop.campaign({ enrolment_mode: "ongoing" });
  const add = (first_name: string) =>
    account.write((tx) => insert(tx, "contacts", { first_name, email: `${first_name}@x.example` }));
  const reached = () => resend.mails.map(({ to }) => to[0]);
  const stands = async () => (await call<CampaignReply>("GET", `/campaigns/${id}`)).body.campaign;
  expect((await call("POST", `/campaigns/${id}/send-now`)).body).toEqual({ queued: 0 });
  await pass(2);
  add("ada");
  await pass(7, 60_000);
  expect(reached()).toEqual(["ada@x.example"]);

  await call("POST", "/resend/disconnect");
  add("ben");
  await pass(7, 60_000);
  expect(await stands()).toMatchObject({
    status: "paused",
    problem: expect.stringContaining("Connect your Resend account"),
  });
  expect((await call("POST", `/campaigns/${id}/stop`)).body).toEqual({ cancelled: 1 });
  add("cleo");
  await pass(7, 60_000);
  expect(reached()).toEqual(["ada@x.example"]);
  expect(await stands()).toMatchObject({ status: "sent", totals: { recipients: 1 } });
});

test("after the clock was 40 days ahead for a moment, a series still adds contacts and sends next steps", async () => {
  const shop = await campaignAccount();
  const { on, pass, resend, addContacts } = shop;
  const step = (subject: string) => ({
    delay_seconds: 86_400,
    content_json: email(subject, `<p>${subject}</p>`),
  });
  const steps = [step("One"), step("Two")];
  await shop.sending({ send_mode: "drip", enrolment_mode: "ongoing", steps });
  await pass(2);
  on.setTime(40 * DAY_MS);
  addContacts(1);
  await pass(3);
  on.setTime(-40 * DAY_MS);
  await pass(2);
  shop.account.write((tx) => insert(tx, "contacts", { first_name: "Bea", email: "bea@x.example" }));
  await pass(3, 5 * 60_000);
  on.setTime(DAY_MS);
  await pass(3);
  const got = resend.mails.map(({ to, subject }) => `${to} ${subject}`).sort();
  expect(got).toEqual([
    "bea@x.example One",
    "bea@x.example Two",
    "p1@x.example One",
    "p1@x.example Two",
  ]);
});

test("a message that is being edited waits until nobody has typed for five minutes", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, on } = shop;
  shop.addContacts(1);
  const id = await shop.campaign();
  const scheduled_at = Math.floor(on.service.now().getTime() / 1_000) + 600;
  await call("POST", `/campaigns/${id}/schedule`, { scheduled_at });
  await pass(8, 60_000);
  await call("PATCH", `/campaigns/${id}`, { content: email("Hal", "<p>Half a</p>") });
  await pass(3, 60_000);
  await call("PATCH", `/campaigns/${id}`, { content: email("Whole", "<p>A whole one</p>") });
  await pass(4, 60_000);
  expect(resend.mails).toHaveLength(0);
  expect(await shop.read(id)).toMatchObject({
    status: "scheduled",
    problem: expect.stringContaining("nobody has typed"),
  });
  await pass(4, 60_000);
  expect(resend.mails.map(({ subject }) => subject)).toEqual(["Whole"]);
  expect((await shop.read(id)).problem).toBeNull();
});

test("campaigns that are sent at the same time share the daily limit", async () => {
  const shop = await campaignAccount();
  shop.addContacts(20);
  await shop.call("PATCH", "/sending-settings", { daily_email_send_cap: 15 });
  for (let count = 0; count < 3; count++) await shop.sending();
  await shop.pass(5);
  expect(shop.resend.mails).toHaveLength(15);
  await shop.pass(97, HOUR_MS);
  expect(shop.resend.mails).toHaveLength(60);
});

test.each([
  ["continues on the next day if Resend's daily limit was reached", "daily_quota_exceeded", 2],
  ["is paused if Resend hasn't accepted it for half a day", "internal_server_error", 0],
])("a campaign %s", async (_, name, sent) => {
  const shop = await campaignAccount();
  shop.addContacts(2);
  const statusCode = name.includes("quota") ? 429 : 500;
  shop.resend.refuseMails({ statusCode, name, message: "Not now" });
  const id = await shop.sending();
  await shop.pass(15, HOUR_MS);
  expect((await shop.read(id)).problem).toMatch(/Not now|half a day/);
  shop.resend.refuseMails();
  await shop.pass(10, HOUR_MS);
  expect(shop.resend.mails).toHaveLength(sent);
  expect((await shop.read(id)).status).toBe(sent ? "sent" : "paused");
});

test("a campaign that stood still and was stopped then shows nobody as waiting", async () => {
  const shop = await campaignAccount();
  shop.addContacts(2);
  shop.resend.refuseMails({ statusCode: 500, name: "internal_server_error", message: "Not now" });
  const id = await shop.sending();
  await shop.pass(15, HOUR_MS);
  shop.resend.refuseMails();
  await shop.call("POST", `/campaigns/${id}/stop`);
  await shop.pass(2);
  expect(await shop.read(id)).toMatchObject({ status: "sent", totals: { recipients: 0 } });
});
