/**
 * Two months of a shop whose computer sleeps over holidays and loses its network. It moves once, and restores a copy
 * once.
 */

import { rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, vi } from "vitest";
import type { InvoiceReply, InvoicesReply } from "../domain/api/billing/invoices.ts";
import { DAY_MS } from "../domain/durations.ts";
import { line } from "./billing/testing.ts";
import { HOURS, visit } from "./calendar/testing.ts";
import { copyData } from "./copy-data.ts";
import { cable } from "./core/providers/cable-testing.ts";
import { fakeTwilio } from "./core/providers/twilio-testing.ts";
import { inMailbox, mailServer, mailTest } from "./email/testing.ts";
import { testService } from "./testing.ts";
import { step, workflowsOf } from "./workflows/testing.ts";

const FIRST = Date.parse("2027-03-01T00:00:00Z");
const HOLIDAYS = [21, 29] as const;

mailTest("after two months, everybody has got each message once", async () => {
  for (const kind of ["error", "warn", "debug"] as const) {
    vi.spyOn(console, kind).mockImplementation(() => {});
  }
  let now = () => new Date();
  const twilio = await fakeTwilio(() => now());
  const mailbox = mailServer?.mailbox("maya@shop.test");
  const { port: imap_port } = await cable(mailbox?.imap_port ?? 0);
  const cables = [
    await cable(Number(new URL(twilio.env.TWILIO_URL).port)),
    await cable(mailbox?.smtp_port ?? 0),
  ] as const;
  const [toTwilio, toSmtp] = cables;
  const env = { TWILIO_URL: `http://127.0.0.1:${toTwilio.port}` };
  let on = testService({ env });
  now = () => on.service.now();
  on.setTime("2027-03-01T13:00:00Z");
  const maya = await on.signUp("maya@shop.test");
  const call: typeof maya.call = (...request) => on.as(maya.token)(...request);
  const id = async (method: string, path: string, body: object): Promise<string> => {
    const reply = await call<Record<string, { id: string }>>(method, path, body);
    expect(reply.status, `${path} ${JSON.stringify(reply.body)}`).toBeLessThan(300);
    return Object.values(reply.body)[0]?.id ?? "";
  };

  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await id("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  await id("POST", "/email-accounts", { ...mailbox, imap_port, smtp_port: toSmtp.port });
  await id("PATCH", "/me", { slug: "maya", company_name: "Maya's", timezone: HOURS.timezone });
  await id("PATCH", "/invoice-settings", { business_name: "Maya", business_address: "1 Quay" });
  await id("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
  await id("POST", "/meeting-types", visit);
  const tag = await id("POST", "/tags", { name: "Regular" });
  const workflows = workflowsOf(maya, on);
  const welcome = { subject: "Welcome {{first_name}}", body_html: "<p>Hello</p>" };
  await workflows.on("contact.created", step("send_email", welcome));
  const answer = { body: "Thanks for “{{trigger.payload.body}}”" };
  await workflows.on("sms.received", step("send_sms", answer));
  const mondays = { recurrence: "weekly" as const, days_of_week: [1], time_of_day: "10:00" };
  await workflows.create({
    trigger_type: "scheduled",
    trigger_config: { ...mondays, timezone: HOURS.timezone, audience: { tags: ["Regular"] } },
    steps: [step("send_sms", { body: "Open late today" })],
  });
  const people = await Promise.all(
    [1, 2, 3].map(async (n) => {
      const fields = {
        first_name: `P${n}`,
        last_name: "Moss",
        email: `p${n}@home.test`,
        phone: `+1416555010${n}`,
      };
      return { ...fields, id: await id("POST", "/contacts", fields) };
    }),
  );
  for (const person of people) await call("PATCH", `/contacts/${person.id}/tags`, { add: [tag] });
  const [ada, ben] = people as [(typeof people)[0], (typeof people)[0]];

  const draft = {
    ...{
      contact_id: ada.id,
      company_id: null,
      currency: "USD",
      lines: [line()],
      sync_time: true,
    },
    ...{ issue_date: "2027-03-01", due_date: "2027-03-05" },
    ...{ notes: null, terms: null, taxes: [], charges: [] },
  };
  const { invoice } = (await call<InvoiceReply>("POST", "/invoices", draft)).body;
  await id("POST", `/invoices/${invoice.id}/issue`, {});
  const weekly = { frequency: "weekly", next_run_date: "2027-03-08", end_date: null };
  await id("PUT", `/invoices/${invoice.id}/recurring`, { ...weekly, auto_send: true });

  const copies = join(tmpdir(), `halvery-two-months-${process.pid}`);
  onTestFinished(() => rmSync(copies, { recursive: true, force: true }));
  const copyTo = (name: string) => copyData(on.service.dataDir, join(copies, name));
  /** The user enters the next invoice number, and deletes drafts of invoices that were sent already. */
  async function startFrom(name: string, next_number: number) {
    const time = now().toISOString();
    on.service.close();
    on = testService({ env, dataDir: join(copies, name) });
    on.setTime(time);
    await on.service.tick();
    await id("PATCH", "/invoice-settings", { next_number });
    const { invoices } = (await call<InvoicesReply>("GET", "/invoices?status=draft")).body;
    for (const invoice of invoices) await call("DELETE", `/invoices/${invoice.id}`);
  }

  /** How many messages should have these words. */
  const due = {
    "Welcome P": people.length,
    "Open late today": 0,
    "is booked.": 0,
    "Confirmed: Site visit": 0,
    "is coming up.": 0,
    "Reminder: Site visit": 0,
    "Thanks for “Question": 0,
    Planned: 0,
    // One for each of the eight Mondays.
    "Invoice INV-": 8,
    // The last invoice isn't overdue yet, and the copy lacks one.
    "Reminder: invoice": 6,
  };
  const dayAfter = (day: number, days = 0) => new Date(FIRST + (day + days) * DAY_MS).toISOString();
  for (let day = 0; day < 60; day++) {
    const weekday = (day + 1) % 7;
    const isAway = day >= HOLIDAYS[0] && day <= HOLIDAYS[1];
    if (weekday === 0 || weekday > 4 || isAway) continue;
    const isOffline = day === 14 || day === 15;
    if (day === 14) for (const cable of cables) cable.pull();
    if (day === 15) await id("PATCH", `/contacts/${ada.id}`, { email: "ada@right.test" });
    if (day === 16) for (const cable of cables) await cable.plug();
    // Guests come on Thursdays. They are reminded an hour before.
    for (const time of weekday === 4 ? ["13:30", "14:30", "16:30"] : ["13:30", "16:30"]) {
      on.setTime(dayAfter(day).replace("00:00", time));
      await on.service.tick();
    }
    if (weekday === 1 && !isOffline) due["Open late today"] += people.length;
    if (weekday === 2 && !isOffline) {
      const start_at = dayAfter(day, 2).replace("00:00", "15:00");
      const guest = { name: ben.first_name, email: ben.email, phone: ben.phone };
      const request = {
        start_at,
        timezone: HOURS.timezone,
        request_id: `a request of day ${day}`,
      };
      const booked = await on.call("POST", "/book/maya/site-visit", { ...request, ...guest });
      expect(booked.status).toBe(201);
      due["is booked."]++;
      due["Confirmed: Site visit"]++;
      due["is coming up."] += 2;
      due["Reminder: Site visit"] += 2;
    }
    if (weekday === 3) {
      twilio.receive(ben.phone, `Question ${day}`);
      due["Thanks for “Question"]++;
      const scheduled_send_at = dayAfter(day, 1).replace("00:00", "16:00");
      const text = { to: ada.phone, body: `Planned ${day}`, scheduled_send_at };
      await id("POST", "/sms-messages", text);
      due.Planned++;
    }
    on.setTime(5 * 60_000);
    await on.service.tick();
    if (day === 36) {
      await copyTo("moved");
      await startFrom("moved", 7);
    }
    // The copy lacks the invoice of the following Monday.
    if (day === 38) await copyTo("thursday");
    if (day === 42) await startFrom("thursday", 8);
  }

  const mails = await inMailbox("world", async (imap) => {
    await imap.mailboxOpen("INBOX");
    const all = await imap.fetchAll("1:*", { envelope: true });
    return all.map(({ envelope }) => envelope?.subject ?? "");
  });
  const texts = twilio.texts.filter(({ direction }) => direction !== "inbound");
  const heard = [...mails, ...texts.map(({ body }) => body)];
  const got = Object.keys(due).map((words) => [
    words,
    heard.filter((message) => message.includes(words)).length,
  ]);
  expect(Object.fromEntries(got)).toEqual(due);
  expect(heard.length).toBe(Object.values(due).reduce((sum, count) => sum + count));
  const numbers = mails.flatMap((subject) => /^Invoice (INV-\d+)/.exec(subject)?.[1] ?? []);
  expect(new Set(numbers).size).toBe(numbers.length);
});
