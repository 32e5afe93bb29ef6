import { expect, test } from "vitest";
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import type { RecipientPage } from "../../../domain/api/campaigns/recipients.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { insert } from "../../core/store/account.ts";
import { suppress } from "../../email/suppressions.ts";
import { saveOutcome } from "../outcomes/outcome.ts";
import { campaignAccount, email } from "../testing.ts";

const step = (subject: string, hours: number, exit_on = {}) => ({
  delay_seconds: hours * 3_600,
  content_json: email(subject, `<p>${subject}</p>`),
  exit_on,
});

test("the next step depends on what each recipient got and did, also after steps were reordered", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, account } = shop;
  shop.addContacts(2);
  const id = await shop.campaign({
    send_mode: "drip",
    steps: [step("One", 5), step("Two", 24, { open: true }), step("Three", 24)],
  });
  const got = (address: string) =>
    resend.mails.filter(({ to }) => to[0] === address).map(({ subject }) => subject);
  await call("POST", `/campaigns/${id}/send-now`);
  await pass(3);
  expect(resend.mails.map(({ subject }) => subject)).toEqual(["One", "One"]);
  const opened = resend.mails.find(({ to }) => to[0] === "p1@x.example")?.id ?? "";
  await pass(1, HOUR_MS);
  account.write((tx) => saveOutcome(tx, { mail: opened, what: "opened", at: tx.now }));
  await pass(24, HOUR_MS);
  expect([got("p1@x.example"), got("p2@x.example")]).toEqual([["One"], ["One", "Two"]]);

  await call("POST", `/campaigns/${id}/pause`);
  const { campaign } = (await call<{ campaign: Campaign }>("GET", `/campaigns/${id}`)).body;
  const [one, two, three] = campaign.steps;
  await call("PATCH", `/campaigns/${id}`, { steps: [three, one, two] });
  await call("POST", `/campaigns/${id}/resume`);
  await pass(50, HOUR_MS);
  expect([got("p1@x.example"), got("p2@x.example")]).toEqual([
    ["One", "Three"],
    ["One", "Two", "Three"],
  ]);
  expect((await call<{ campaign: Campaign }>("GET", `/campaigns/${id}`)).body.campaign.status).toBe(
    "sent",
  );
});

test("a condition about opening concerns only the previous email", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, account } = shop;
  shop.addContacts(2);
  const id = await shop.campaign({
    send_mode: "drip",
    steps: [step("One", 0), step("Two", 24), step("Three", 24, { open: true })],
  });
  await call("POST", `/campaigns/${id}/send-now`);
  const open = async (subject: string, address: string) => {
    const mail = resend.mails.find((one) => one.subject === subject && one.to[0] === address);
    account.write((tx) => saveOutcome(tx, { mail: mail?.id ?? "", what: "opened", at: tx.now }));
  };
  await pass(3);
  await open("One", "p1@x.example");
  await open("One", "p2@x.example");
  await pass(25, HOUR_MS);
  await open("Two", "p2@x.example");
  await pass(25, HOUR_MS);
  const last = resend.mails.filter(({ subject }) => subject === "Three").map(({ to }) => to[0]);
  expect(last).toEqual(["p1@x.example"]);
});

test("recipients who get nothing of a series aren't shown as waiting", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, account, on } = shop;
  shop.addContacts(3);
  on.setTime("2027-03-01T07:00:00Z");
  const id = await shop.sending({
    sending_window: { days: [1, 2], start_hour: 9, end_hour: 17 },
    send_mode: "drip",
    steps: [step("One", 0), step("Two", 24)],
  });
  await pass(3);
  account.write((tx) => {
    suppress(tx, "p1@x.example", "unsubscribed");
    tx.run("UPDATE contacts SET email = NULL WHERE first_name = 'P2'");
  });
  await pass(50, HOUR_MS);
  expect(resend.mails.map(({ to }) => to[0])).toEqual(["p3@x.example", "p3@x.example"]);
  const { recipients } = (await call<RecipientPage>("GET", `/campaigns/${id}/recipients`)).body;
  // Recipients who were added at the same moment may come in any order.
  const byName = recipients.toSorted((a, b) =>
    String(a.first_name) < String(b.first_name) ? -1 : 1,
  );
  expect(byName).toMatchObject([
    { first_name: "P2", status: "failed", failure_reason: expect.stringContaining("no email") },
    { first_name: "P3", status: "sent" },
  ]);
});

test("each version goes to the same number of people, within the daily limit and the campaign's hours", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, on } = shop;
  shop.addContacts(10);
  await call("PATCH", "/sending-settings", { daily_email_send_cap: 6 });
  // This is a Monday, and the account's time zone is UTC.
  on.setTime("2027-03-01T07:00:00Z");
  const id = await shop.campaign({
    sending_window: { days: [1, 2], start_hour: 9, end_hour: 17 },
    ab_test_config: {
      enabled: true,
      variants: [
        { id: "a", name: "A" },
        { id: "b", name: "B", subject: "Other words" },
      ],
    },
  });
  await call("POST", `/campaigns/${id}/send-now`);
  await pass(60, 60_000);
  expect(resend.mails).toHaveLength(0);
  await pass(3, HOUR_MS);
  expect(resend.mails).toHaveLength(6);
  expect((await call("GET", "/sending-settings")).body).toMatchObject({
    sent_today: 6,
    remaining_today: 0,
  });
  await pass(24, HOUR_MS);
  expect(resend.mails).toHaveLength(10);
  expect(resend.mails.filter(({ subject }) => subject === "Other words")).toHaveLength(5);
  const { body } = await call("GET", `/campaigns/${id}/analytics`);
  expect(body.variants).toMatchObject([
    { variant_id: "a", sent: 5 },
    { variant_id: "b", sent: 5 },
  ]);
});

test("one bad address doesn't stop the other emails, and can be tried again", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, account } = shop;
  shop.addContacts(5);
  account.write((tx) =>
    tx.run("UPDATE contacts SET email = 'bad@x.example' WHERE first_name = 'P3'"),
  );
  const id = await shop.campaign();
  await call("POST", `/campaigns/${id}/send-now`);
  await pass(5);
  expect(resend.mails).toHaveLength(4);
  const path = `/campaigns/${id}/recipients`;
  const failed = (await call<RecipientPage>("GET", `${path}?status=failed`)).body.recipients;
  expect(failed).toMatchObject([
    { first_name: "P3", failure_reason: "Resend refused: Invalid `to`." },
  ]);
  account.write((tx) =>
    tx.run("UPDATE contacts SET email = 'good@x.example' WHERE first_name = 'P3'"),
  );
  await call("POST", `${path}/${failed[0]?.id}/retry`);
  await pass(3);
  expect(resend.mails.at(-1)?.to).toEqual(["good@x.example"]);
  expect((await call("GET", `/campaigns/${id}/analytics`)).body).toMatchObject({
    analytics: { recipients: 5, sent: 5, failed: 0 },
  });
});

test("a failed message that isn't sent again stays failed", async () => {
  const shop = await campaignAccount();
  const { call, pass, account } = shop;
  shop.addContacts(1);
  const write = (email: string) =>
    account.write((tx) => tx.run("UPDATE contacts SET email = ?", email));
  write("bad@x.example");
  const id = await shop.sending();
  await pass(5);
  const path = `/campaigns/${id}/recipients`;
  const failed = async () =>
    (await call<RecipientPage>("GET", `${path}?status=failed`)).body.recipients;
  const [person] = await failed();
  write("good@x.example");
  await call("POST", `${path}/${person?.id}/retry`);
  await call("POST", `/campaigns/${id}/stop`);
  await pass(2);
  expect(await failed()).toMatchObject([{ failure_reason: expect.stringContaining("stopped") }]);
  account.write((tx) => suppress(tx, "good@x.example", "unsubscribed"));
  await call("POST", `${path}/${person?.id}/retry`);
  await pass(2);
  expect(await failed()).toMatchObject([{ failure_reason: expect.stringContaining("asked") }]);
});

test("trying a failed email of a series again sends that email, not the one before it", async () => {
  const shop = await campaignAccount();
  const { call, resend, pass, account } = shop;
  shop.addContacts(1);
  const id = await shop.campaign({ send_mode: "drip", steps: [step("One", 0), step("Two", 24)] });
  const write = (email: string) =>
    account.write((tx) => tx.run("UPDATE contacts SET email = ?", email));
  async function retry() {
    const path = `/campaigns/${id}/recipients`;
    const [failed] = (await call<RecipientPage>("GET", `${path}?status=failed`)).body.recipients;
    await call("POST", `${path}/${failed?.id}/retry`);
    await pass(3);
  }
  await call("POST", `/campaigns/${id}/send-now`);
  await pass(3);
  write("bad@x.example");
  await pass(25, HOUR_MS);
  write("good@x.example");
  await retry();
  expect(resend.mails.map(({ subject }) => subject)).toEqual(["One", "Two"]);
  // Resend accepted the email first, and failed later.
  account.write((tx) => saveOutcome(tx, { mail: "m2", what: "failed", at: tx.now }));
  await retry();
  expect(resend.mails.map(({ subject }) => subject)).toEqual(["One", "Two", "Two"]);
});

test("a recipient who replies while Resend can't be reached doesn't get the next email", async () => {
  const shop = await campaignAccount();
  const { resend, pass, account } = shop;
  shop.addContacts(2);
  const steps = [step("Welcome", 0), step("Still there?", 1, { reply: true })];
  const id = await shop.sending({ send_mode: "drip", steps });
  await pass(3);
  resend.refuseMails({ statusCode: 500, name: "internal_server_error", message: "Not now" });
  await pass(3, HOUR_MS);
  const { contact_id } = account.get<{ contact_id: string }>(
    "SELECT contact_id FROM campaign_recipients",
  ) as { contact_id: string };
  account.write((tx) =>
    insert(tx, "email_messages", { contact_id, direction: "inbound", received_at: tx.now }),
  );
  resend.refuseMails();
  await pass(5, 60_000);
  expect(resend.mails.map(({ subject }) => subject)).toEqual([
    "Welcome",
    "Welcome",
    "Still there?",
  ]);
  expect((await shop.read(id)).status).toBe("sent");
});
