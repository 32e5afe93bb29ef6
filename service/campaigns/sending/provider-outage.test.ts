import { expect, test, vi } from "vitest";
import { CAMPAIGN_STOOD } from "../../../domain/api/campaigns/campaigns.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { schedule } from "../../core/jobs/jobs.ts";
import { insert } from "../../core/store/account.ts";
import { noteFetch } from "../../sending/replies-fetched.ts";
import { campaignAccount, email, textingAccount } from "../testing.ts";

const HOURS = { days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 };
const SERIES = {
  send_mode: "drip",
  steps: [{ channel: "email", delay_seconds: 0, content_json: email("Welcome", "<p>Hi</p>") }],
};

async function shopWithMailbox() {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const shop = await campaignAccount({ publicUrl: () => "http://localhost" });
  const mailbox = { kind: "email.sync", key: "m" };
  shop.account.write((tx) => {
    insert(tx, "email_accounts", { email_address: "ada@shop.example" });
    schedule(tx, { ...mailbox, dueAt: "2027-05-01" });
  });
  return { ...shop, asked: (isReached: boolean) => noteFetch(shop.account, mailbox, isReached) };
}

test.each([
  ["a newsletter waits for the user", {}, "paused"],
  ["a newsletter with hours continues in them", { sending_window: HOURS }, "sent"],
  ["a series continues", SERIES, "sent"],
])("after a night in which a mailbox could not be read, %s", async (_, fields, status) => {
  const shop = await shopWithMailbox();
  const { on, pass, resend, asked } = shop;
  shop.addContacts(1);
  on.setTime("2027-03-01T16:30:00Z");
  asked(false);
  const id = await shop.sending(fields);
  await pass(3);
  expect(await shop.read(id)).toMatchObject({
    status: "sending",
    problem: expect.stringContaining("until new messages could be fetched"),
  });
  on.setTime("2027-03-02T09:30:00Z");
  asked(false);
  await pass(2);
  expect(resend.mails).toEqual([]);
  asked(true);
  await pass(3, 60_000);
  expect((await shop.read(id)).status).toBe(status);
  expect(resend.mails).toHaveLength(status === "sent" ? 1 : 0);
});

test("a newsletter that the user has resumed doesn't wait for another day", async () => {
  const shop = await shopWithMailbox();
  const { on, pass, asked } = shop;
  shop.addContacts(1);
  asked(false);
  const id = await shop.sending();
  await pass(1);
  await pass(1, 13 * HOUR_MS);
  expect(await shop.read(id)).toMatchObject({ status: "paused", problem: CAMPAIGN_STOOD });
  await shop.call("POST", `/campaigns/${id}/resume`);
  for (const minutes of [0, 20, 20]) {
    on.setTime(minutes * 60_000);
    asked(false);
    await pass(1);
  }
  expect((await shop.read(id)).totals).toMatchObject({ sent: 1 });
});

test("a mailbox that can't be read doesn't delay a newsletter while nobody is due", async () => {
  const shop = await shopWithMailbox();
  const { pass, asked } = shop;
  const limit = () => shop.call("PATCH", "/sending-settings", { daily_email_send_cap: 1 });
  shop.addContacts(2);
  await limit();
  const id = await shop.sending();
  await pass(3);
  expect(shop.resend.mails).toHaveLength(1);
  asked(false);
  // Changing the limit makes the campaign look for the next recipient.
  await limit();
  await pass(3);
  expect(await shop.read(id)).toMatchObject({ status: "sending", problem: null });
});

const letter = (subject: string, fields: object = {}) => ({
  channel: "email",
  delay_seconds: 0,
  content_json: email(subject, "<p>Hi</p>"),
  ...fields,
});

test("newcomers are welcomed while a mailbox can't be read, and follow-ups wait for it", async () => {
  const shop = await shopWithMailbox();
  const { on, pass, asked, addContacts, resend } = shop;
  addContacts(25);
  const tip = letter("Tip", { delay_seconds: 86_400, exit_on: { reply: true } });
  const steps = [letter("Welcome"), tip];
  await shop.sending({ send_mode: "drip", enrolment_mode: "ongoing", steps });
  await pass(5);
  asked(false);
  on.setTime(25 * HOUR_MS);
  shop.account.write((tx) => insert(tx, "contacts", { first_name: "New", email: "new@x.example" }));
  await pass(10, 60_000);
  const sent = (subject: string) => resend.mails.filter((mail) => mail.subject === subject);
  expect(sent("Welcome").map(({ to }) => to[0])).toContain("new@x.example");
  expect([sent("Welcome").length, sent("Tip").length]).toEqual([26, 0]);
  asked(true);
  await pass(5, 60_000);
  expect(sent("Tip")).toHaveLength(25);
});

test("a series goes on with its emails while only Twilio refuses the password", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const people = Array.from({ length: 25 }, (_, n) => [`P${n}`, `+1416555${1020 + n}`]);
  const shop = await textingAccount(Object.fromEntries(people));
  const { on, pass, twilio, resend, account } = shop;
  on.setTime("2027-03-01T17:00:00Z");
  account.write((tx) => {
    insert(tx, "email_accounts", { email_address: "ada@shop.example" });
    tx.run("UPDATE contacts SET email = first_name || '@x.example'");
    // Has no phone number, so the text is left out.
    insert(tx, "contacts", { first_name: "Zoe", email: "zoe@x.example" });
  });
  const text = { channel: "sms", delay_seconds: 3_600, content_json: { body: "Two" } };
  const steps = [letter("One"), text, letter("Three", { delay_seconds: 3_600 })];
  const id = await shop.sending({ send_mode: "drip", enrolment_mode: "ongoing", steps });
  await pass(5);
  expect(resend.mails).toHaveLength(26);
  twilio.state = "refused";
  on.setTime(HOUR_MS);
  await pass(70, 60_000);
  account.write((tx) => insert(tx, "contacts", { first_name: "New", email: "new@x.example" }));
  await pass(10, 60_000);
  const later = resend.mails.slice(26).map(({ to, subject }) => `${subject} ${to[0]}`);
  expect(later.sort()).toEqual(["One new@x.example", "Three zoe@x.example"]);
  expect((await shop.read(id)).problem).toContain("Auth Token");
  twilio.state = "there";
  await pass(60, 60_000);
  expect(twilio.texts).toHaveLength(25);
});

test("a text that Twilio refused for a minute isn't sent to somebody who has answered meanwhile", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const shop = await textingAccount({ Ada: "+14165550111" });
  const { on, pass, twilio, account } = shop;
  on.setTime("2027-03-01T17:00:00Z");
  const text = (body: string, exit_on = {}) => ({
    channel: "sms",
    delay_seconds: 60,
    content_json: { body },
    exit_on,
  });
  const steps = [text("Hello"), text("Still there?", { reply: true })];
  await shop.sending({ send_mode: "drip", steps });
  await pass(10);
  // Twilio's code for "too many requests".
  twilio.next = { refuse: 20429 };
  while (twilio.next) await pass(1);
  account.write((tx) => {
    tx.run("UPDATE contacts SET email = 'ada@x.example'");
    const reply = { direction: "inbound", from_address: "ada@x.example", received_at: tx.now };
    insert(tx, "email_messages", reply);
  });
  await pass(10, 60_000);
  expect(twilio.texts.map(({ body }) => body)).toEqual(["Hello"]);
});

test("a series goes on with its texts on days on which Resend's limit is reached", async () => {
  const shop = await textingAccount({ Ada: "+14165550111", Bo: "+14165550112" });
  const { on, pass, twilio, resend, account, addContacts, read } = shop;
  on.setTime("2027-03-01T17:00:00Z");
  account.write((tx) => {
    insert(tx, "email_accounts", { email_address: "ada@shop.example" });
    tx.run("UPDATE contacts SET email = first_name || '@x.example'");
  });
  const text = { channel: "sms", delay_seconds: 3_600, content_json: { body: "Two" } };
  const steps = [letter("One"), text];
  const id = await shop.sending({ send_mode: "drip", enrolment_mode: "ongoing", steps });
  await pass(5);
  resend.refuseMails({ statusCode: 429, name: "daily_quota_exceeded", message: "Limit reached" });
  addContacts(25);
  await pass(20, HOUR_MS / 10);
  expect([resend.mails.length, twilio.texts.length]).toEqual([2, 2]);
  expect((await read(id)).problem).toContain("Limit reached");
  resend.refuseMails();
  await pass(20, HOUR_MS / 10);
  expect(resend.mails).toHaveLength(27);
});
