/**
 * A simulation of a shop whose computer is off each night and over two weekends, while customers and other programs go
 * on.
 */

import { expect, test, vi } from "vitest";
import { DAY_MS, MINUTE_MS } from "../../domain/durations.ts";
import { insert } from "../core/store/account.ts";
import { receiver, step, workflowsOf } from "../workflows/testing.ts";
import { email, fetchTextsOnTime, textingAccount } from "./testing.ts";

const PEOPLE = 24;
/** From nine to five in Toronto, in UTC. */
const OPENS = 14;
const CLOSES = 22;

test("nobody is asked again after a reply, and no incoming text is lost", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const numberOf = (n: number) => `+1416555${1_000 + n}`;
  const shop = await textingAccount(
    Object.fromEntries(Array.from({ length: PEOPLE }, (_, n) => [`P${n}`, numberOf(n)])),
  );
  const { twilio, on, call } = shop;
  // This is a Monday.
  const start = Date.parse("2027-03-01T14:00:00Z");
  on.setTime("2027-03-01T14:00:00Z");
  shop.account.write((tx) => {
    insert(tx, "email_accounts", { email_address: "ada@shop.example" });
    tx.run("UPDATE contacts SET email = lower(first_name) || '@x.example'");
  });

  // Messages that ask for a reply end with a question mark.
  const text = (body: string, days = 0, exit_on = {}) => ({
    channel: "sms",
    delay_seconds: days * 86_400,
    content_json: { body },
    exit_on,
  });
  const mail = (subject: string, days = 0, exit_on = {}) => ({
    channel: "email",
    delay_seconds: days * 86_400,
    content_json: email(subject, `<p>${subject}</p>`),
    exit_on,
  });
  const unanswered = { reply: true };
  const series = [
    [text("One"), text("One again?", 1, unanswered), mail("One last?", 3, unanswered)],
    [mail("Two"), text("Two again?", 2, unanswered), text("Two last?", 4, unanswered)],
    [mail("Three"), mail("Three again?", 5, unanswered)],
  ];
  for (const [at, steps] of series.entries()) {
    const enrolment_mode = at === 2 ? "ongoing" : "once";
    await shop.sending({ name: `Series ${at}`, send_mode: "drip", enrolment_mode, steps });
  }

  const workflows = workflowsOf(shop, on);
  const wait = (days: number, stop_if: object = {}) => ({
    id: "w",
    ...step("delay", { delay_seconds: days * 86_400, stop_if }),
  });
  const say = (body: string) => step("send_sms", { body });
  await workflows.on("contact.created", wait(1, unanswered), say("Four again?"));
  await workflows.on("contact.created", wait(2, unanswered), say("Five again?"));
  await workflows.on("contact.created", step("create_task", { title: "Call {{first_name}}" }));
  await workflows.on("sms.received", step("create_task", { title: "Answer {{trigger.body}}" }));
  await workflows.on("sms.received", wait(1), step("create_note", { body: "A day later" }));
  await workflows.on("sms.received", step("apply_tag", { tag_name: "Answered" }));
  await workflows.on("task.completed", step("create_note", { body: "Done" }));
  await workflows.on("deal.created", step("create_task", { title: "Offer" }));
  await workflows.on("tag.applied", wait(1), step("create_task", { title: "Thank them" }));
  await workflows.on("deal.won", say("Thank you"));

  // Two other programs: one gets a webhook for each text, the other one creates contacts.
  const told = await receiver();
  await call("POST", "/webhooks", { name: "Told", url: told.url, events: ["sms.received"] });
  const link = await call<{ url: string }>("POST", "/inbound-webhooks", {
    name: "Leads",
    mapping_mode: "native",
  });
  const leads: number[] = [];
  async function bring(lead: number) {
    const phone = numberOf(100 + lead);
    const data = { first_name: `Lead${lead}`, phone };
    const body = JSON.stringify({ event: "contact.find_or_create", data });
    const headers = { "content-type": "application/json" };
    const request = new Request(link.body.url, { method: "POST", headers, body });
    expect((await on.service.fetch(request, "203.0.113.9")).status).toBe(200);
  }

  const answers = new Map<string, number>();
  let written = 0;
  let chance = 7;
  const random = (below: number) => {
    chance = (chance * 48_271) % 2_147_483_647;
    return chance % below;
  };
  for (let at = start; at < start + 17 * DAY_MS; at += 30 * MINUTE_MS) {
    const now = new Date(at);
    on.setTime(now.toISOString());
    const isOver = at > start + 15 * DAY_MS;
    if (random(20) === 0 && !isOver) {
      const known = twilio.texts.filter(({ direction }) => direction !== "inbound");
      const from = known[random(known.length || 1)]?.to;
      if (from && !answers.has(from)) {
        answers.set(from, at);
        twilio.receive(from, `Yes ${++written}`);
      }
    }
    if (random(60) === 0) leads.push(leads.length);
    const isOpen =
      now.getUTCDay() % 6 !== 0 && now.getUTCHours() >= OPENS && now.getUTCHours() < CLOSES;
    if (!isOpen) continue;
    if (now.getUTCHours() > OPENS) {
      // The program has been running, so it has fetched the texts of the last half hour.
      fetchTextsOnTime(shop.account);
      await call("POST", "/sms-messages/poll-inbound");
    }
    // The other program repeats its requests until the shop's computer is on.
    for (; leads.length > 0 && leads[0] !== undefined; leads.shift()) await bring(leads[0]);
    for (let second = 0; second < 4; second++) {
      on.setTime(1_000);
      await on.service.tick();
    }
  }

  const asked = [
    ...twilio.texts.map((one) => ({
      to: one.to,
      said: one.body,
      at: Date.parse(one.date_created),
    })),
    ...shop.resend.mails.map(({ to, subject, created_at }) => ({
      to: numberOf(Number(/\d+/.exec(to[0] ?? "")?.[0])),
      said: subject,
      at: Date.parse(created_at),
    })),
  ].filter(({ said }) => said.endsWith("?"));
  expect(asked.length).toBeGreaterThan(PEOPLE);
  expect(answers.size).toBeGreaterThan(10);
  const again = asked.filter(({ to, at }) => (answers.get(to) ?? Number.POSITIVE_INFINITY) < at);
  expect(again).toEqual([]);
  const silent = Array.from({ length: PEOPLE }, (_, n) => numberOf(n)).filter(
    (number) => !answers.has(number),
  );
  const reached = new Set(asked.map(({ to, said }) => `${to} ${said}`));
  const missed = silent.flatMap((number) =>
    ["One last?", "Two last?", "Three again?"].filter((said) => !reached.has(`${number} ${said}`)),
  );
  expect(missed).toEqual([]);
  const twice = Map.groupBy(asked, ({ to, said }) => `${to} ${said}`);
  expect([...twice.values()].filter((same) => same.length > 1)).toEqual([]);

  const came = shop.account.all<{ body: string }>(
    "SELECT body FROM sms_messages WHERE direction = 'inbound'",
  );
  const all = Array.from({ length: written }, (_, n) => `Yes ${n + 1}`).sort();
  expect(came.map(({ body }) => body).sort()).toEqual(all);
  const heard = told.posts.map(({ body }) => /Yes \d+/.exec(body)?.[0]);
  expect(heard.sort()).toEqual(all);
});
