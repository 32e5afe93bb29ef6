import { expect, test, vi } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import { HOUR_MS, MINUTE_MS } from "../../domain/durations.ts";
import { campaignAccount, email } from "../campaigns/testing.ts";
import { insert } from "../core/store/account.ts";
import { writeEmail } from "../email/write.ts";
import { testService } from "../testing.ts";
import { step, workflowsOf } from "../workflows/testing.ts";

const REFUSED = { statusCode: 403, name: "invalid_api_key", message: "API key is invalid" };

const series = (name: string) => ({
  name,
  send_mode: "drip",
  enrolment_mode: "ongoing",
  audience_filter: { all: [{ type: "tag", value: "Newcomer" }] },
  steps: [{ delay_seconds: 0, content_json: email(name, "<p>Hello</p>") }],
});

test("Home names a series that paused itself, and a workflow that keeps failing, until both work again", async () => {
  const shop = await campaignAccount();
  const workflows = workflowsOf(shop, shop.on);
  const stopped = async () => {
    const { body } = await shop.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC");
    return body.stopped.map(({ what, why, page }) => ({ what, why, path: page?.path }));
  };
  const welcome = await shop.sending(series("Welcome"));
  const draft = await shop.campaign(series("Tips"));
  const { id } = await workflows.on(
    "contact.created",
    step("add_to_campaign", { campaign_id: welcome }),
    step("add_to_campaign", { campaign_id: draft }),
  );
  const addLeads = async (count: number) => {
    for (let i = 0; i < count; i++) {
      const lead = { first_name: "Lead", email: `${crypto.randomUUID()}@x.example` };
      await shop.call("POST", "/contacts", lead);
      await shop.pass(3, HOUR_MS / 60);
    }
  };
  shop.resend.refuseMails(REFUSED);
  await addLeads(2);
  const paused = {
    what: "The campaign “Welcome” is paused",
    why: expect.stringContaining("Settings → Email"),
    path: `/campaigns/${welcome}`,
  };
  expect(await stopped()).toEqual([paused]);
  await addLeads(1);
  const path = `/workflows?history=${id}`;
  const why = expect.stringContaining("Tips");
  expect(await stopped()).toEqual([paused, { what: "The workflow “W” keeps failing", why, path }]);
  await addLeads(17);
  expect(await stopped()).toEqual([paused, { what: "The workflow “W” is paused", why, path }]);

  shop.resend.refuseMails();
  const connection = { api_key: `re_${"y".repeat(20)}`, from_email: "hi@shop.example" };
  await shop.call("POST", "/resend/connect", connection);
  const isConnected = { ...paused, why: expect.stringContaining("Resend is connected again.") };
  expect(await stopped()).toContainEqual(isConnected);
  await shop.call("POST", `/campaigns/${welcome}/resume`);
  await shop.call("POST", `/campaigns/${draft}/send-now`);
  await shop.call("PATCH", `/workflows/${id}`, { is_active: true });
  await addLeads(1);
  expect(await stopped()).toEqual([]);
  shop.resend.refuseMails({ statusCode: 500, name: "application_error", message: "Down" });
  await addLeads(1);
  expect(await stopped()).toEqual([]);
  await shop.pass(6, HOUR_MS / 4);
  expect(await stopped()).toMatchObject([
    { what: "The campaign “Tips” can't send" },
    { what: "The campaign “Welcome” can't send" },
  ]);
  // What the user pauses is no problem.
  await shop.call("POST", `/campaigns/${welcome}/pause`);
  await shop.call("POST", `/campaigns/${draft}/pause`);
  await shop.call("PATCH", `/workflows/${id}`, { is_active: false });
  expect(await stopped()).toEqual([]);
});

test("leads who come while a series is paused wait for it, and Home says so after a day", async () => {
  const shop = await campaignAccount();
  const workflows = workflowsOf(shop, shop.on);
  const id = await shop.sending(series("Welcome"));
  await workflows.on("contact.created", step("add_to_campaign", { campaign_id: id }));
  await shop.pass(3);
  await shop.call("POST", `/campaigns/${id}/pause`);
  const { audience_filter } = await shop.read(id);
  await shop.call("POST", "/contacts", { first_name: "Ada", email: "ada@x.example" });
  await shop.pass(3);
  // The owner chooses other rules, and hasn't seen the new lead.
  const rules = { any: [{ type: "tag", value: "Fair" }] };
  const change = { audience_filter: rules, before: { audience_filter } };
  expect((await shop.call("PATCH", `/campaigns/${id}`, change)).status).toBe(200);
  const stopped = async () =>
    (await shop.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  await shop.pass(23, HOUR_MS);
  expect(await stopped()).toEqual([]);
  await shop.pass(2, HOUR_MS);
  expect(await stopped()).toMatchObject([
    { what: "The campaign “Welcome” is paused", why: expect.stringContaining("New people") },
  ]);
  expect(shop.resend.mails).toEqual([]);
  await shop.call("POST", `/campaigns/${id}/resume`);
  await shop.pass(3);
  expect(shop.resend.mails).toMatchObject([{ to: ["ada@x.example"], subject: "Welcome" }]);
  expect(await stopped()).toEqual([]);
});

test("Home names a mailbox that can't send, and a webhook that was switched off because nobody took its posts", async () => {
  const { account, call } = await testService().signUp();
  account.write((tx) => {
    const mailbox = { email_address: "a@shop.example" };
    const id = insert(tx, "email_accounts", { ...mailbox, send_error: "The password is wrong." });
    tx.run("INSERT INTO email_secrets (account_id, sealed) VALUES (?, x'00')", id);
    const webhook = { name: "Books", url: "http://x.example", events: "[]", secret: "" };
    insert(tx, "webhooks", { ...webhook, is_active: 0, is_held: 1 });
    insert(tx, "webhooks", { ...webhook, name: "Paused by hand", is_active: 0 });
  });
  const { body } = await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC");
  expect(body.stopped).toMatchObject([
    { what: "a@shop.example can't send emails", why: "The password is wrong." },
    { what: "The webhook “Books” is paused", section: "webhooks?tab=outbound" },
  ]);
});

test("Home names a mailbox whose outgoing server can't be reached for an hour", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { service, setTime, signUp } = testService({ env: { HALVERY_TEST: "1" } });
  const { account, call } = await signUp();
  const outgoing = { smtp_host: "127.0.0.1", smtp_port: 1, smtp_secure: false };
  const incoming = { imap_host: "127.0.0.1", imap_port: 1, imap_secure: false };
  const login = { email_address: "a@shop.example", username: "a", password: "secret" };
  await call("POST", "/email-accounts", { ...outgoing, ...incoming, ...login });
  account.write((tx) => {
    // Incoming mail works.
    tx.run("DELETE FROM jobs WHERE kind = 'email.sync'");
    writeEmail(tx, { to: [{ email: "ada@x.example" }], subject: "Hi", body_text: "Hi" });
  });
  const stoppedAfter = async (minutes: number) => {
    for (; minutes > 0; minutes -= 5) {
      setTime(5 * MINUTE_MS);
      await service.tick();
    }
    return (await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  };
  expect(await stoppedAfter(60)).toEqual([]);
  expect(await stoppedAfter(10)).toMatchObject([
    {
      what: "a@shop.example can't send emails",
      why: "127.0.0.1 hasn't answered for an hour. Emails go out once it does.",
    },
  ]);
});
