/**
 * Six weeks of a shop whose computer sleeps at night and loses its network, and whose second mailbox can't be read for
 * a week. None of the waiting messages may be lost, sent twice or stay paused.
 */
import { expect, vi } from "vitest";
import type { CampaignReply } from "../domain/api/campaigns/campaigns.ts";
import type { DashboardFigures } from "../domain/api/dashboard.ts";
import type { WorkflowSummary } from "../domain/api/workflows.ts";
import { line } from "./billing/testing.ts";
import { email } from "./campaigns/testing.ts";
import { cable } from "./core/providers/cable-testing.ts";
import { resendStandIn } from "./core/providers/resend-testing.ts";
import { fakeTwilio } from "./core/providers/twilio-testing.ts";
import { inMailbox, mailServer, mailTest, rawMail } from "./email/testing.ts";
import { testService } from "./testing.ts";
import { step, workflowsOf } from "./workflows/testing.ts";

/** The dates are in the past, because the mail server accepts no emails from the future. */
const MONDAY = Temporal.PlainDate.from("2026-03-02");
const DAYS = 42;
const ZONE = "America/Toronto";
const timeOf = (day: number, time: string) =>
  MONDAY.add({ days: day }).toZonedDateTime({ timeZone: ZONE, plainTime: time }).toInstant();
/** From the third Monday on, for a week. */
const CUT_OFF_DAY = 14;
const REGULARS = 4;

interface Person {
  id: string;
  email: string;
  phone: string;
}

async function shop() {
  let now = () => new Date();
  const twilio = await fakeTwilio(() => now());
  const resend = await resendStandIn(() => now().getTime());
  const wayTo = async (url: string) => {
    const way = await cable(Number(new URL(url).port));
    return { ...way, url: `http://127.0.0.1:${way.port}` };
  };
  const toTwilio = await wayTo(twilio.env.TWILIO_URL);
  const toResend = await wayTo(resend.env.RESEND_API_URL);
  const on = testService({ env: { TWILIO_URL: toTwilio.url, RESEND_API_URL: toResend.url } });
  now = () => on.service.now();
  on.setTime(`${timeOf(0, "08:00")}`);
  const client = await on.signUp("maya@shop.test");
  const put = async (method: string, path: string, body: object): Promise<string> => {
    const reply = await client.call<Record<string, { id: string }>>(method, path, body);
    expect(reply.status, `${path} ${JSON.stringify(reply.body)}`).toBeLessThan(300);
    return Object.values(reply.body)[0]?.id ?? "";
  };
  await put("PATCH", "/me", { slug: "maya", company_name: "Maya's", timezone: ZONE });
  await put("PATCH", "/invoice-settings", { business_name: "Maya", business_address: "1 Quay" });
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await put("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  const sender = { from_email: "hi@shop.example", from_name: "Maya" };
  await put("POST", "/resend/connect", { api_key: `re_${"x".repeat(20)}`, ...sender });
  const mailboxes = ["maya@shop.test", "office@shop.test"].map((address) =>
    mailServer?.mailbox(address),
  );
  const toSmtp = await cable(mailboxes[0]?.smtp_port ?? 0);
  const cables = [toTwilio, toResend, toSmtp];
  for (const mailbox of mailboxes) {
    const toImap = await cable(mailbox?.imap_port ?? 0);
    const ports = { imap_port: toImap.port, smtp_port: toSmtp.port };
    await put("POST", "/email-accounts", { ...mailbox, ...ports });
    cables.push(toImap);
  }
  let reached = cables.length;
  /** Connects only the first cables. The last one leads to the second mailbox. */
  async function reach(wanted: number) {
    for (const cable of cables.slice(reached, wanted)) await cable.plug();
    for (const cable of cables.slice(wanted, reached)) cable.pull();
    reached = wanted;
  }
  const all = cables.length;
  return { ...client, on, put, twilio, resend, reach, all, workflows: workflowsOf(client, on) };
}

mailTest(
  "after six weeks with failing connections, everybody has got each message once",
  async () => {
    for (const kind of ["error", "warn", "debug"] as const) {
      vi.spyOn(console, kind).mockImplementation(() => {});
    }
    const { call, on, put, twilio, resend, reach, all, workflows } = await shop();

    /** Creates a campaign whose later steps are only for people who haven't replied. */
    async function series(channel: "sms" | "email", tag: string, steps: [string, number][]) {
      await put("POST", "/tags", { name: tag });
      const id = await put("POST", "/campaigns", {
        ...{ name: channel, channel, send_mode: "drip", enrolment_mode: "ongoing" },
        audience_filter: { any: [{ type: "tag", op: "has", value: tag }] },
        steps: steps.map(([words, days]) => ({
          delay_seconds: days * 86_400,
          content_json: channel === "sms" ? { body: words } : email(words, `<p>${words}</p>`),
          exit_on: { reply: true },
        })),
      });
      await put("POST", `/campaigns/${id}/send-now`, {});
      return id;
    }
    const mails = await series("email", "New", [
      ["Welcome", 0],
      ["Any questions?", 2],
      ["Last call", 5],
    ]);
    const texts = await series("sms", "VIP", [
      ["Hello by text", 0],
      ["Still there?", 3],
    ]);
    const regular = await put("POST", "/tags", { name: "Regular" });
    const say = (body: string) => step("send_sms", { body });
    await workflows.on(
      "contact.created",
      step("apply_tag", { tag_name: "New" }),
      step("add_to_campaign", { campaign_id: texts }),
    );
    const dayBefore = { until_date: "{{entity.due_at}}", until_offset_days: -1 };
    await workflows.on(
      "task.created",
      step("delay", { ...dayBefore, until_time: "10:00", stop_if: { optout: true } }),
      say("See you tomorrow"),
    );
    const mondays = { recurrence: "weekly" as const, days_of_week: [1], time_of_day: "10:00" };
    await workflows.create({
      trigger_type: "scheduled",
      trigger_config: { ...mondays, timezone: ZONE, audience: { tags: ["Regular"] } },
      steps: [say("News of the week")],
    });
    // Two of the regulars get the news a day later, and reminders for Monday are sent on Sunday.
    await put("PUT", "/workflows/send-caps", { sms: REGULARS - 2 });
    const window = { days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 };
    await put("PUT", "/workflows/send-window", { window });

    /** The expected messages, with the day where it matters. */
    const due: string[] = [];
    let people = 0;
    async function join(): Promise<Person> {
      const n = ++people;
      const person = { email: `c${n}@home.test`, phone: `+1416555${1_000 + n}` };
      due.push(`${person.email} Welcome`, `${person.phone} Hello by text`);
      return { ...person, id: await put("POST", "/contacts", { first_name: `C${n}`, ...person }) };
    }
    const staysSilent = ({ email, phone }: Person) =>
      due.push(`${email} Any questions?`, `${email} Last call`, `${phone} Still there?`);
    const regulars: Person[] = [];
    for (let n = 0; n < REGULARS; n++) {
      const person = await join();
      await put("PATCH", `/contacts/${person.id}/tags`, { add: [regular] });
      staysSilent(person);
      regulars.push(person);
    }

    await put("PUT", "/invoice-settings/reminders", { enabled: true, days: [3], before: [] });
    const invoice = await put("POST", "/invoices", {
      ...{ contact_id: regulars[0]?.id, company_id: null, currency: "USD", lines: [line()] },
      ...{ issue_date: `${MONDAY}`, due_date: `${MONDAY.add({ days: 4 })}`, sync_time: true },
      ...{ notes: null, terms: null, taxes: [], charges: [] },
    });
    await put("POST", `/invoices/${invoice}/issue`, {});
    const weekly = { frequency: "weekly", next_run_date: `${MONDAY.add({ days: 7 })}` };
    await put("PUT", `/invoices/${invoice}/recurring`, {
      ...weekly,
      end_date: null,
      auto_send: true,
    });
    for (const n of [2, 3, 4, 5, 6]) due.push(`Invoice INV-000${n}`);
    // The last invoice isn't overdue yet.
    for (const n of [2, 3, 4, 5]) due.push(`Reminder: invoice INV-000${n}`);

    /** Sends a reply while the computer sleeps: a text, a STOP, or an email about something else. */
    async function answer({ email, phone }: Person, day: number, how: number) {
      const at = new Date(timeOf(day, "23:00").epochMilliseconds);
      on.setTime(at.toISOString());
      if (how < 2) return twilio.receive(phone, how ? "STOP" : "Thanks");
      const to = isCutOff(day) ? "maya@shop.test" : "office@shop.test";
      const raw = rawMail({ From: email, Subject: "My dog", "Message-ID": `<${day}@home.test>` });
      return inMailbox(to, (imap) => imap.append("INBOX", raw, [], at));
    }
    const isCutOff = (day: number) => day >= CUT_OFF_DAY && day < CUT_OFF_DAY + 7;
    const stopped = async () =>
      (await call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
    async function liveThrough(day: number, ...times: string[]) {
      for (const time of times) {
        on.setTime(`${timeOf(day, time)}`);
        await on.service.tick();
      }
    }

    for (let day = 0; day < DAYS; day++) {
      const weekday = (day + 1) % 7;
      // The computer is off on Saturdays.
      if (weekday === 6) continue;
      if (day % 3 === 0) await liveThrough(day, "08:55");
      await reach(isCutOff(day) ? all - 1 : all);
      // After slow fetching, waiting messages are tried again after three minutes.
      await liveThrough(day, "10:01", "10:04");
      // Only the time in which a mailbox couldn't be read counts.
      if (isCutOff(day)) await liveThrough(day, "11:30", "13:00", "14:30", "16:00");
      if (weekday === 1) due.push(...regulars.map(({ phone }) => `${phone} News of the week`));
      if ([1, 4].includes(weekday) && day < DAYS - 7) {
        const guest = regulars[day % REGULARS];
        const due_at = `${timeOf(day + 7, "15:00")}`;
        await put("POST", "/tasks", { title: "Visit", due_at, contact_id: guest?.id });
        due.push(`${guest?.phone} See you tomorrow ${MONDAY.add({ days: day + 6 })}`);
      }
      const newcomer = day % 2 === 1 && day < 28 ? await join() : undefined;
      await liveThrough(day, "17:00", "17:03", "17:06");
      if (day === CUT_OFF_DAY + 3) {
        expect(await stopped()).toMatchObject([{ what: expect.stringContaining("office@") }]);
      }
      // The network is off until some minutes after the computer wakes up.
      if (day % 3 === 2) {
        await reach(0);
        await liveThrough(day, "18:30");
      }
      if (newcomer && people % 2) staysSilent(newcomer);
      else if (newcomer) await answer(newcomer, day, (people / 2) % 4);
    }

    const written = twilio.texts.flatMap(({ direction, to, body, date_created }) => {
      const [words] = body.split("\n");
      const sent = Temporal.Instant.fromEpochMilliseconds(Date.parse(date_created));
      const day = sent.toZonedDateTimeISO(ZONE).toPlainDate();
      if (direction === "inbound") return [];
      return `${to} ${words}${words === "See you tomorrow" ? ` ${day}` : ""}`;
    });
    const letters = await inMailbox("world", async (imap) => {
      await imap.mailboxOpen("INBOX");
      const found = await imap.fetchAll("1:*", { envelope: true });
      return found.map(({ envelope }) => /^.*?INV-\d+/.exec(envelope?.subject ?? "")?.[0]);
    });
    const campaigns = resend.mails.map(({ to, subject }) => `${to} ${subject}`);
    expect([...written, ...letters, ...campaigns].sort()).toEqual(due.sort());

    for (const id of [mails, texts]) {
      const { campaign } = (await call<CampaignReply>("GET", `/campaigns/${id}`)).body;
      expect(campaign).toMatchObject({ status: "sending", problem: null });
    }
    const { body } = await call<{ workflows: WorkflowSummary[] }>("GET", "/workflows");
    expect(body.workflows.map(({ is_active }) => is_active)).toEqual([true, true, true]);
  },
);
