/*
 * These tests drive the email feature through its HTTP API, through writeEmail inside a store
 * transaction, and through service ticks that run the queued work. An email goes from a request or
 * a transaction into the store, and a later tick or a press on "Send now" takes it to a mail
 * server. Tests then compare three views: the API's reply, the folder of each thread, and what
 * arrived. Tests that need a certain refusal use a small scripted SMTP server instead of the
 * mailbox's usual one. Order matters: a mailbox must be connected before a send can succeed, and
 * where the clock is moved, a due email leaves only when a tick follows.
 */
import { type AddressInfo, createServer } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, vi } from "vitest";
import type { BulkEmailResult, EmailThread } from "../../domain/api/email.ts";
import type { ActivityEntry } from "../../domain/api/tags.ts";
import { changeSettings } from "../billing/settings.ts";
import { actingAs } from "../core/store/acting.ts";
import type { Client } from "../testing.ts";
import { mailAccount, mailTest } from "./testing.ts";
import { writeEmail } from "./write.ts";

/**
 * Returns just the id, because the tests later patch or delete the contact by it or put it in a
 * recipient list.
 */
const contact = async (client: Client, fields: object) =>
  (await client.call<{ contact: { id: string } }>("POST", "/contacts", fields)).body.contact.id;

/**
 * The given fields are spread last, so they replace the defaults: write({ to: "Ada" }) keeps the
 * subject and text but has an invalid recipient.
 */
const write = (fields: object) => ({
  to: "ada@far.test",
  subject: "Hi",
  body_text: "Hi",
  ...fields,
});

mailTest(
  "a bulk send reaches everybody once, even if the service is killed in the middle",
  async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    // The test moves the clock, because the emails are sent at the pace that providers allow.
    const mail = await mailAccount({ clock: "moved" });
    const { client, halvery } = mail;
    await mail.connect();
    client.account.write((tx) => changeSettings(tx, { business_name: "Kowalski Joinery" }));
    // Each name carries a placeholder and angle brackets, so a second round of substitution or a
    // missing escape would show in the text. The number tells the 30 names apart.
    const names = Array.from({ length: 30 }, (_, n) => `Ada{{email}}<${n}>`);
    const ids: string[] = [];
    for (const [n, first_name] of names.entries()) {
      ids.push(await contact(client, { first_name, email: `bulk${n}@far.test` }));
    }
    const twin = await contact(client, { first_name: "Twin", email: "BULK1@far.test" });
    const silent = await contact(client, { first_name: "Silent", email: "silent@far.test" });
    // The capital S differs from the contact's own address, so the suppression has to match
    // without regard to case too. The entry that is no address must not keep the valid one from
    // being stored.
    await client.call("POST", "/email-suppressions", { emails: ["Silent@far.test", "no address"] });

    const { body } = await client.call<BulkEmailResult>("POST", "/email-messages/bulk", {
      contact_ids: [...ids, twin, silent],
      subject: "News 30 for {{first_name}}",
      body_text: "Hi {{first_name}}",
      body_html: "<p>Hi {{first_name}}</p>",
    });
    // 32 contacts were given: the twin repeats an address and the silent one is suppressed, which
    // leaves 30.
    expect(body.queued).toBe(30);
    expect(body.skipped.map(({ contact_id }) => contact_id)).toEqual([twin, silent]);

    // Both job kinds count, so the loop below ends only when neither has a job left. An email
    // whose fate is unknown must therefore not keep a job open, or the loop would never end.
    const left = () =>
      client.account.all("SELECT id FROM jobs WHERE kind IN ('email.bulk', 'email.spread')").length;
    for (let second = 0; left() > 0; second++) {
      // A number moves the clock on by that many milliseconds, whereas a string, as in a later
      // test, sets it to that moment.
      halvery.setTime(1_000);
      // Rounds 5, 15, 25 and so on are interrupted, and the nine between them run undisturbed, so
      // the send makes progress between two restarts.
      if (second % 10 !== 5) {
        await halvery.service.tick();
        continue;
      }
      // The tick is deliberately not awaited, so that the restart hits it while it works. The
      // catch is attached at once, because a rejection during the pause would otherwise count as
      // unhandled.
      const dying = halvery.service.tick().catch(() => {});
      // The pause grows with the round, 25 ms in round 5 and 35 ms in round 15, so the restarts
      // fall on different points of the work.
      await pause(20 + second);
      halvery.restart();
      // The interrupted tick has to end before the next round starts, or two ticks would overlap
      // in ways this test doesn't mean to check.
      await dying;
    }
    const arrived = await mail.arrived("News 30");
    const recipients = arrived.map((raw) => /X-RcptTo: (\S+)/.exec(raw)?.[1]);
    // A set drops repeated addresses, so equal sizes prove that nobody got the email twice.
    expect(new Set(recipients).size).toBe(arrived.length);
    // Rows are grouped by reason as well as folder, and find below takes only the first group of a
    // folder. If failed emails had two different reasons, the sum would fall short of 30 and the
    // test would fail.
    const states = client.account.all<{ folder: string; send_error: string | null; n: number }>(
      "SELECT folder, send_error, count(*) AS n FROM email_messages GROUP BY folder, send_error",
    );
    const sent = states.find(({ folder }) => folder === "sent")?.n ?? 0;
    const open = states.find(({ folder }) => folder === "outbox-failed");
    expect(sent + (open?.n ?? 0)).toBe(30);
    // Whether a restart leaves an uncertain email depends on timing. Without one, the fallback
    // text makes this check pass; with one, its reason must say that the outcome is unknown.
    expect(open?.send_error ?? "may not have been sent").toContain("may not have been sent");
    // An interrupted email may have reached the server before the service could note it, so more
    // can arrive than are marked as sent. With 28 sent and 2 uncertain, 28 to 30 arrivals are
    // fine.
    expect(arrived.length).toBeGreaterThanOrEqual(sent);
    // The mailbox has no name of its own.
    expect(arrived[0]).toMatch(/^From: Kowalski Joinery <user\d+@shop\.test>/m);
    // Placeholders and HTML in somebody's name stay plain text.
    expect(arrived.join()).toContain("Hi Ada{{email}}<7>");
    // Quoted-printable encoding breaks long lines with "=" at the end. These breaks are taken out
    // first, because one could fall in the middle of the expected HTML.
    expect(arrived.join().replace(/=\r\n/g, "")).toContain("<p>Hi Ada{{email}}&lt;7&gt;</p>");
  },
);

mailTest("a refused email isn't sent or stored, and the user gets the reason", async () => {
  const { client, connect, threads } = await mailAccount();
  const send = async (fields: object = {}) =>
    (await client.call("POST", "/email-messages", write(fields))).body;
  expect(await send()).toMatchObject({ error: "EMAIL_NOT_CONFIGURED" });
  await connect();
  // If the line break reached the email's head, the rest of the subject would become a Bcc header
  // with a further recipient.
  expect(await send({ subject: "Hi\r\nBcc: x@y.test" })).toMatchObject({ error: "INVALID_BODY" });
  expect(await send({ to: "Ada" })).toMatchObject({ message: "To holds no valid address: Ada." });
  // The sender must be a connected mailbox, and this address isn't one.
  expect(await send({ from_email: "boss@far.test" })).toMatchObject({ error: "INVALID_BODY" });
  // If the server is changed, for example by a restored backup, it doesn't get the former server's password.
  client.account.write((tx) => tx.run("UPDATE email_accounts SET smtp_host = 'evil.test'"));
  expect(await send()).toMatchObject({
    message: expect.stringContaining("no SMTP password stored"),
  });
  // This covers all the refusals above, also the last one, which failed at the mailbox and not at
  // the request's fields.
  expect(await threads()).toEqual([]);
});

mailTest(
  "a request that is repeated after a lost reply gets the same reply, and sends nothing twice",
  async () => {
    const { client, connect, threads } = await mailAccount();
    await connect();
    const send = async (request_id: string) =>
      (await client.call<{ id?: string }>("POST", "/email-messages", write({ request_id }))).body;
    const { id } = await send("one");
    // The second call carries the same request_id, so it must return the id of the email that the
    // first one stored.
    expect(await send("one")).toMatchObject({ id });
    // With another host the stored password no longer applies, so the next request fails. This
    // shows that a failure is answered alike on repetition, and the thread count below shows that
    // it leaves no email behind.
    client.account.write((tx) => tx.run("UPDATE email_accounts SET smtp_host = 'evil.test'"));
    for (let n = 0; n < 2; n++) expect(await send("two")).toMatchObject({ error: "MAIL_NOT_SENT" });
    expect(await threads()).toHaveLength(1);
    // After a lost reply, a new window only asks whether the email was accepted.
    const taken = async (id: string) =>
      (await client.call("GET", `/email-messages/taken/${id}`)).body;
    // "two" was tried but failed, and "three" was never used. Both give false, so the caller may
    // send them without causing a duplicate.
    expect([await taken("one"), await taken("two"), await taken("three")]).toEqual([
      { taken: true },
      { taken: false },
      { taken: false },
    ]);
  },
);

/** Starts a mail server that gives these replies. If a reply is empty, it closes the connection. */
async function smtpServer(replies: [RegExp, string | (() => string)][]): Promise<number> {
  // These replies carry a plain session from greeting to accepted email. The EHLO reply has two
  // lines, where the hyphen announces that another follows, and it offers AUTH PLAIN so that the
  // client logs in. A command without an entry, such as QUIT, gets no reply.
  const usual: [RegExp, string][] = [
    [/\r\n\.\r\n$/, "250 ok"],
    [/^EHLO/, "250-hi\r\n250 AUTH PLAIN"],
    [/^AUTH/, "235 ok"],
    [/^DATA/, "354 go on"],
    [/^(MAIL|RCPT)/, "250 ok"],
  ];
  const server = createServer((socket) => {
    // In SMTP the server speaks first; the client waits for this greeting before it sends EHLO.
    socket.write("220 hi\r\n");
    // Without a listener, a socket error such as a reset by the client would be thrown and end the
    // test run.
    socket.on("error", () => {});
    socket.on("data", (data) => {
      // The first match wins, so a test's own replies override the usual ones. The list is put
      // together anew for each chunk, so a test can change its array while the server runs.
      const said = [...replies, ...usual].find(([sign]) => sign.test(String(data)))?.[1];
      // A function is called once per matching chunk, which lets a test count the tries or change
      // its answer between them.
      const reply = typeof said === "function" ? said() : said;
      // An undefined reply and an empty one differ: undefined leaves the connection open and
      // silent, while an empty string closes it.
      if (reply) socket.write(`${reply}\r\n`);
      else if (reply === "") socket.destroy();
    });
  });
  // Port 0 lets the system choose a free port, so tests that run side by side don't collide. The
  // port is known only once the server listens, hence the wait.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

mailTest(
  "emails wait while their mailbox can't send, and one of them tries now and then",
  async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const mail = await mailAccount({ clock: "moved" });
    const { client, halvery, mailbox, threads } = mail;
    let tries = 0;
    let answer = "535 5.7.8 Wrong password";
    // The answer is read at the time of the login, so a later assignment to it changes what the
    // server says without a new server.
    const answered = () => {
      tries++;
      return answer;
    };
    const smtp_port = await smtpServer([[/^AUTH/, () => answered()]]);
    // The test calls this again later, which stands for a user who enters the mailbox's password
    // once more.
    const connect = () => client.call("POST", "/email-accounts", { ...mailbox, smtp_port });
    await connect();
    const to = [{ email: "ada@far.test" }];
    // This writes to the store as the service's own automatic emails do, so nothing is sent until
    // a tick runs.
    const letter = (subject: string) =>
      client.account.write((tx) => writeEmail(tx, { to, subject, body_text: "Hi" }));
    // Time passes in steps of ten minutes with one tick each: six hours are 36 ticks, and 40
    // minutes are 4.
    const wait = async (minutes: number) => {
      for (; minutes > 0; minutes -= 10) {
        halvery.setTime(10 * 60_000);
        await halvery.service.tick();
      }
    };
    const sent = async () => (await threads()).filter(({ folder }) => folder === "sent").length;
    for (let n = 0; n < 9; n++) letter(`Reminder ${n}`);
    await halvery.service.tick();
    // Nine emails are due, but fewer than nine logins may happen: a refused login holds up the
    // rest of the mailbox's emails too.
    expect(tries).toBeLessThan(9);
    tries = 0;
    await wait(6 * 60);
    // In 36 ticks there may be only 7 to 12 logins. More would hammer a server that refuses the
    // password, and fewer would leave the emails waiting long after it works again.
    expect(tries).toBeLessThan(13);
    expect(tries).toBeGreaterThan(6);
    const waiting = await threads();
    expect(waiting.every(({ folder }) => folder === "scheduled")).toBe(true);
    // The reason is put into the shown text of the waiting email, so the user finds it without
    // opening the settings.
    expect((await mail.messages(waiting[0]?.thread_id))[0]?.body_text).toContain("Wrong password");
    const { body } = await client.call("POST", "/email-messages", write({}));
    expect(body.message).toContain("Wrong password");
    // "Send now" shows the reason, and the email waits on.
    const press = `/email-messages/${waiting[0]?.latest_message_id}/send`;
    expect((await client.call("POST", press)).body.message).toContain("Wrong password");

    answer = "235 ok";
    // Nobody connects the mailbox again here, so the next occasional try has to find out that it
    // works and then release all nine emails.
    await wait(40);
    expect(await sent()).toBe(9);

    // After a new password was entered, the emails are sent at once.
    answer = "454 4.7.0 Daily sending limit exceeded";
    letter("Reminder 10");
    await halvery.service.tick();
    answer = "235 ok";
    // The server would accept by now, but no tick has run since the refusal, so the count stays at
    // 9.
    expect(await sent()).toBe(9);
    await connect();
    // The clock hasn't moved since the refusal, so only the new connection can have ended the
    // waiting time.
    await halvery.service.tick();
    expect(await sent()).toBe(10);
  },
);

mailTest("if a draft is open on two computers, no text is lost, and it is sent once", async () => {
  const { client, connect, threads } = await mailAccount();
  await connect();
  // The trailing comma is what a half-typed recipient list looks like. It must neither hinder
  // saving nor, further down, sending.
  const texts = { to: "ada@far.test, ", cc: "", bcc: "", subject: "Offer", body_text: "One" };
  const post = (fields: object) =>
    client.call<{ id: string; error?: string }>("POST", "/email-messages", {
      ...texts,
      ...fields,
    });
  const { id } = (await post({ as_draft: true })).body;
  // "before" holds the texts this window last knew. The change is accepted only if the stored
  // draft still equals them, so an older window can't overwrite newer text.
  const save = async (body_text: string, before: object) => {
    const fields = { ...texts, body_text, before };
    return (await client.call("PATCH", `/email-messages/${id}`, fields)).body;
  };
  const two = { ...texts, body_text: "Two" };
  expect(await save("Two", texts)).toEqual({ id });
  // This window still believes in "One" although "Two" is stored. The reply includes the present
  // texts, so that neither version is lost.
  expect(await save("Three", texts)).toMatchObject({
    error: "CHANGED",
    present: { body_text: "Two" },
  });
  const send = async (before: object) => (await post({ draft: { id, before } })).body.error;
  expect(await send(texts)).toBe("CHANGED");
  // The wrong port makes the sending itself fail. The draft must survive that, since it holds the
  // only copy of the text.
  client.account.write((tx) => tx.run("UPDATE email_accounts SET smtp_port = 1"));
  expect(await send(two)).toBe("MAIL_NOT_SENT");
  expect(await threads()).toMatchObject([{ folder: "drafts" }]);
  await connect();
  expect(await send(two)).toBeUndefined();
  // The texts match, but the first send has used up the draft, so the second computer can't send
  // it again.
  expect(await send(two)).toBe("DRAFT_GONE");
  expect(await threads()).toMatchObject([{ folder: "sent" }]);
});

mailTest(
  "a workflow's email to several people leaves out only those who have opted out",
  async () => {
    const { client, connect } = await mailAccount({ clock: "moved" });
    await connect();
    await client.call("POST", "/email-suppressions", { emails: ["ada@far.test"] });
    const by = { kind: "workflow", id: "w", name: "Thanks" } as const;
    const mail = (...people: string[]) => {
      const to = people.map((email) => ({ email }));
      const letter = { to, subject: "Hi", body_text: "Hi" };
      return client.account.write((tx) => writeEmail(actingAs(tx, by), letter));
    };
    // The suppressed address is written with a capital here and must still be recognised.
    const id = mail("Ada@far.test", "owner@shop.test");
    expect(client.account.get("SELECT to_json FROM email_messages WHERE id = ?", id)).toEqual({
      to_json: JSON.stringify([{ email: "owner@shop.test" }]),
    });
    // If nobody is left after the removal, the write throws instead of storing an email without
    // recipients.
    expect(() => mail("ada@far.test")).toThrow("do-not-email list");
  },
);

mailTest(
  'if a mailbox is disconnected, automatic emails use another one, and those that the user has scheduled wait for "Send now"',
  async () => {
    // This second account only lends its mailbox, which is connected further down as the other
    // mailbox of the first account.
    const other = await mailAccount();
    const mail = await mailAccount({ clock: "moved" });
    const { client, halvery, threads } = mail;
    const id = await mail.connect();
    const ada = await contact(client, { first_name: "Ada", email: "old@far.test" });
    const planned = (subject: string, scheduled_send_at: string) =>
      client.call(
        "POST",
        "/email-messages",
        write({ to: "old@far.test", subject, scheduled_send_at }),
      );
    await planned("Planned 41", "2027-03-02T09:00:00.000Z");
    // Written without a user's request, this email counts as automatic, while the planned one
    // above came through the API. Both are due at the same moment, so only their origin explains
    // the different outcome.
    client.account.write((tx) => {
      const automatic = { to: [{ email: "ben@far.test" }], subject: "Due 41", body_text: "Hi" };
      writeEmail(tx, automatic, "2027-03-02T09:00:00.000Z");
    });
    await client.call("POST", "/email-accounts", other.mailbox);
    await client.call("DELETE", `/email-accounts/${id}`);
    // The address changes while the email waits, so the later press also shows that the recipient
    // is looked up at sending time.
    await client.call("PATCH", `/contacts/${ada}`, { email: "new@far.test" });
    await halvery.passDays(1);
    expect((await mail.arrived("Due 41"))[0]).toContain(other.mailbox.email_address);
    expect(await mail.arrived("Planned 41")).toEqual([]);
    const waits = (await threads()).find(({ subject }) => subject === "Planned 41");
    const press = () => client.call("POST", `/email-messages/${waits?.latest_message_id}/send`);
    expect((await press()).status).toBe(200);
    expect((await mail.arrived("Planned 41"))[0]).toContain("To: new@far.test");
  },
);

mailTest(
  "the email can be sent again, with its files, to recipients that the server refused",
  async () => {
    const { client, mailbox, threads } = await mailAccount();
    // The array is kept in a variable, because the test empties it later to make the server accept
    // Bob.
    const replies: [RegExp, string][] = [[/^RCPT TO:<bob/, "550 full"]];
    const smtp_port = await smtpServer(replies);
    await client.call("POST", "/email-accounts", { ...mailbox, smtp_port });
    const file = { filename: "a.txt", content_type: "text/plain", content_b64: "SGk=" };
    const contact_id = await contact(client, { first_name: "Bob", email: "bob@far.test" });
    const told = async () => {
      const about = `/activity?contact_id=${contact_id}`;
      const { body } = await client.call<{ activity: ActivityEntry[] }>("GET", about);
      // The entries come newest first, as the last check shows, and the slice drops the oldest
      // one, which was there before the emails.
      return body.activity.map(({ action }) => action).slice(0, -1);
    };
    const to = "bob@far.test, ada@far.test";
    const fields = { to, contact_id, attachments: [file] };
    await client.call("POST", "/email-messages", write(fields));
    expect(await told()).toEqual(["email_delivery_failed"]);
    // One of two recipients was refused, so the email is split: Ada's part counts as sent, and
    // Bob's stays as a failed email of its own.
    const failed = (await threads()).find(({ folder }) => folder === "outbox-failed");
    expect(failed).toMatchObject({ recipient: "Bob", has_attachments: 1 });
    const again = () => client.call("POST", `/email-messages/${failed?.latest_message_id}/send`);
    expect((await again()).body).toMatchObject({ message: expect.stringContaining("550 full") });
    // With the only special reply gone, the usual "250 ok" applies to Bob from the next command
    // on.
    replies.pop();
    expect((await again()).status).toBe(200);
    expect((await threads()).map(({ folder }) => folder)).toEqual(["sent", "sent"]);
    expect(await told()).toEqual(["sent", "email_delivery_failed"]);
  },
);

mailTest("an email that failed at a wrong address is sent to the corrected one", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { client, halvery, mailbox, threads } = await mailAccount();
  // Only the old addresses are refused. A repeated send can therefore succeed only if it goes to
  // the contacts' new ones.
  const smtp_port = await smtpServer([[/^RCPT TO:<(ada|bob)@old/, "550 5.1.1 No such user"]]);
  await client.call("POST", "/email-accounts", { ...mailbox, smtp_port });
  const ada = await contact(client, { first_name: "Ada", email: "ada@old.test" });
  const bob = await contact(client, { first_name: "Bob", email: "bob@old.test" });
  const reminder = { to: [{ email: "ada@old.test" }], subject: "Reminder", body_text: "Hi" };
  client.account.write((tx) => writeEmail(tx, reminder));
  await halvery.service.tick();
  // The two failures come about in different ways: the reminder fails in a tick, this one during
  // the user's request, where Eva is accepted and only Bob's part fails.
  await client.call("POST", "/email-messages", write({ to: "bob@old.test, eva@far.test" }));
  await client.call("PATCH", `/contacts/${ada}`, { email: "ada@new.test" });
  await client.call("PATCH", `/contacts/${bob}`, { email: "bob@new.test" });
  const failed = (await threads()).filter(({ folder }) => folder === "outbox-failed");
  expect(failed).toHaveLength(2);
  for (const { latest_message_id: id } of failed) {
    expect((await client.call("POST", `/email-messages/${id}/send`)).status).toBe(200);
  }
});

mailTest(
  "if it is unknown whether an email was sent, it says so and isn't sent again",
  async () => {
    const { client, mailbox, threads, messages } = await mailAccount();
    // The server closes the connection after it has received the email.
    const smtp_port = await smtpServer([[/\r\n\.\r\n$/, ""]]);
    await client.call("POST", "/email-accounts", { ...mailbox, smtp_port });
    const { body } = await client.call("POST", "/email-messages", write({}));
    expect(body).toMatchObject({ error: "MAYBE_SENT" });
    const [thread] = await threads();
    expect(thread).toMatchObject({ folder: "outbox-failed" });
    const [message] = await messages(thread?.thread_id);
    expect(message?.body_text).toContain("may not have been sent");
    // The code decides, not the sentence.
    client.account.write((tx) => tx.run("UPDATE email_messages SET send_error = 'Who knows?'"));
    // Here a repeat is refused with 409, unlike after a clear refusal, because the recipient might
    // get the email twice.
    expect((await client.call("POST", `/email-messages/${message?.id}/send`)).status).toBe(409);
  },
);

mailTest("drafts and scheduled emails can be changed and cancelled, sent ones can't", async () => {
  const mail = await mailAccount({ clock: "moved" });
  const { client, halvery } = mail;
  await mail.connect();
  const post = async (fields: object) =>
    (await client.call<{ id: string }>("POST", "/email-messages", write(fields))).body;
  const shown = (all: EmailThread[]) => all.map(({ folder, subject }) => [folder, subject]);

  // A draft may hold an unfinished address, which would be refused in an email to be sent.
  const draft = await post({ as_draft: true, to: "ada@f", subject: "Dra" });
  await client.call("PATCH", `/email-messages/${draft.id}`, { subject: "Draft" });
  const scheduled_send_at = "2027-03-02T09:00:00.000Z";
  const planned = await post({ subject: "Planned 9", scheduled_send_at });
  const other = await post({ subject: "Other", scheduled_send_at });
  expect(planned).toMatchObject({ scheduled: true });
  await client.call("DELETE", `/email-messages/${other.id}`);
  expect(shown(await mail.threads())).toEqual(
    expect.arrayContaining([
      ["drafts", "Draft"],
      ["scheduled", "Planned 9"],
    ]),
  );
  expect(await mail.threads()).toHaveLength(2);
  await halvery.passDays(1);
  expect(await mail.arrived("Planned 9")).toHaveLength(1);
  const late = await client.call("DELETE", `/email-messages/${planned.id}`);
  expect(late.body).toMatchObject({ error: "CONFLICT" });

  const lost = await post({ subject: "Lost", scheduled_send_at: "2027-04-01T09:00:00.000Z" });
  // The job's key is the email's id. Without its job the email would stay scheduled forever, so
  // the service has to notice the loss, and it does so weeks before the email is due.
  client.account.write((tx) => tx.run("DELETE FROM jobs WHERE key = ?", lost.id));
  await halvery.passDays(1);
  expect((await mail.threads())[0]).toMatchObject({ subject: "Lost", folder: "outbox-failed" });
  await client.call("DELETE", `/email-messages/${lost.id}`);

  // The server has a copy, which isn't taken for another message.
  await halvery.passDays(1);
  const copies = await mail.atServer(async (imap) => (await imap.mailboxOpen("Sent")).exists);
  expect(copies).toBe(1);
  await mail.fetch();
  expect(shown(await mail.threads())).toEqual([
    ["sent", "Planned 9"],
    ["drafts", "Draft"],
  ]);
});

mailTest(
  "scheduled emails use the contacts' present data, and wait for the user if they are too late",
  async () => {
    const mail = await mailAccount({ clock: "moved" });
    const { client, halvery } = mail;
    await mail.connect();
    const names = ["gone", "former", "stays", "silent"];
    const ids = await Promise.all(
      names.map((name) => contact(client, { first_name: name, email: `${name}@far.test` })),
    );
    const scheduled_send_at = "2027-03-02T09:00:00.000Z";
    // This is planned three hours before the bulk send, so the same jump of the clock passes both
    // times, but it is the one that comes too late.
    const early = { subject: "In an hour", scheduled_send_at: "2027-03-02T06:00:00.000Z" };
    const bulk = { contact_ids: ids, subject: "Sail 19", body_text: "Now", scheduled_send_at };
    await client.call("POST", "/email-messages/bulk", bulk);
    await client.call("POST", "/email-messages", write(early));
    await client.call("DELETE", `/contacts/${ids[0]}`);
    await client.call("PATCH", `/contacts/${ids[1]}`, { email: "corrected@far.test" });
    await client.call("PATCH", `/contacts/${ids[3]}`, { email: null });
    await halvery.passDays(1);
    // Bulk emails leave at a limited pace, so several ticks with a second between them are needed.
    for (let second = 0; second < 4; second++) {
      halvery.setTime(1_000);
      await halvery.service.tick();
    }
    const recipients = (await mail.arrived("Sail 19")).map(
      (raw) => /X-RcptTo: (\S+)/.exec(raw)?.[1],
    );
    // The deleted contact and the one without an address get nothing. The addresses are sorted
    // because the order of arrival isn't part of the rule.
    expect(recipients.sort()).toEqual(["corrected@far.test", "stays@far.test"]);

    await halvery.passDays(1);
    expect(await mail.arrived("In an hour")).toEqual([]);
    const late = (await mail.threads()).find(({ subject }) => subject === "In an hour");
    expect(late).toMatchObject({ folder: "outbox-failed" });
    await client.call("POST", `/email-messages/${late?.latest_message_id}/send`);
    await halvery.service.tick();
    expect(await mail.arrived("In an hour")).toHaveLength(1);
  },
);

mailTest(
  "scheduled emails go to the contact's present address, and all emails of a late bulk send wait together",
  async () => {
    const mail = await mailAccount({ clock: "moved" });
    const { client, halvery } = mail;
    await mail.connect();
    const ada = await contact(client, { first_name: "Ada", email: "old@far.test" });
    const ben = await contact(client, { first_name: "Ben", email: "ben@far.test" });
    const scheduled_send_at = "2027-03-02T09:00:00.000Z";
    // Only the first address belongs to a contact. Eva's has none, so it must stay as it was
    // written.
    const to = "old@far.test, eva@far.test";
    await client.call(
      "POST",
      "/email-messages",
      write({ to, subject: "Visit 7", scheduled_send_at }),
    );
    const dee = await contact(client, { first_name: "Dee", email: "dee@far.test" });
    for (const to of ["ben@far.test", "dee@far.test"]) {
      await client.call(
        "POST",
        "/email-messages",
        write({ to, subject: "Gone 7", scheduled_send_at }),
      );
    }
    await client.call("PATCH", `/contacts/${ada}`, { email: "new@far.test" });
    await client.call("DELETE", `/contacts/${ben}`);
    await client.call("PATCH", `/contacts/${dee}`, { email: null });
    await halvery.passDays(1);
    const recipients = (await mail.arrived("Visit 7")).map((raw) => /^To: (.*)$/m.exec(raw)?.[1]);
    expect(recipients[0]).toMatch(/^new@far.test, eva@far.test/);
    expect(await mail.arrived("Gone 7")).toEqual([]);

    const cleo = await contact(client, { first_name: "Cleo", email: "cleo@far.test" });
    const sail = { subject: "Sail 7", body_text: "In an hour", contact_ids: [ada, cleo] };
    const later = "2027-03-02T20:00:00.000Z";
    await client.call("POST", "/email-messages/bulk", { ...sail, scheduled_send_at: later });
    await halvery.passDays(1);
    expect(await mail.arrived("Sail 7")).toEqual([]);
    const late = (await mail.threads()).filter(({ subject }) => subject === "Sail 7");
    expect(late.map(({ folder }) => folder)).toEqual(["outbox-failed", "outbox-failed"]);
    const { body } = await client.call(
      "POST",
      `/email-messages/${late[0]?.latest_message_id}/send`,
    );
    // The press on one late email releases its whole bulk send and reports how many others go with
    // it: two recipients, so one other.
    expect(body).toEqual({ others: 1 });
    halvery.setTime(1_000);
    await halvery.service.tick();
    expect(await mail.arrived("Sail 7")).toHaveLength(2);
  },
);

mailTest(
  "if recipients of a bulk send get the same address meanwhile, it is sent there once",
  async () => {
    const mail = await mailAccount({ clock: "moved" });
    const { client, halvery } = mail;
    await mail.connect();
    const ids = await Promise.all(
      [1, 2, 3].map((n) => contact(client, { first_name: `P${n}`, email: `couple${n}@far.test` })),
    );
    const scheduled_send_at = "2027-03-01T09:30:00.000Z";
    const news = { subject: "Couples 5", body_text: "Hi", contact_ids: ids, scheduled_send_at };
    await client.call("POST", "/email-messages/bulk", news);
    for (const id of ids) await client.call("PATCH", `/contacts/${id}`, { email: "one@far.test" });
    halvery.setTime(scheduled_send_at);
    // Five ticks, ten seconds apart, leave enough time for all three emails, so a duplicate would
    // have arrived by the check.
    for (let n = 0; n < 5; n++) {
      await halvery.service.tick();
      halvery.setTime(10_000);
    }
    expect(await mail.arrived("Couples 5")).toHaveLength(1);

    // The addresses must differ again, or the new bulk send would drop the duplicates when it is
    // created and not, as intended here, when it is sent.
    for (const [n, id] of ids.entries()) {
      await client.call("PATCH", `/contacts/${id}`, { email: `couple${n}@far.test` });
    }
    const late = { ...news, subject: "Late 5", scheduled_send_at: "2027-03-01T12:00:00.000Z" };
    await client.call("POST", "/email-messages/bulk", late);
    await halvery.passDays(1);
    // This time the addresses become equal only after the send was late, so the check for
    // duplicates has to work on the way through "Send now" as well.
    for (const id of ids) await client.call("PATCH", `/contacts/${id}`, { email: "one@far.test" });
    const [waiting] = (await mail.threads()).filter(({ subject }) => subject === "Late 5");
    await client.call("POST", `/email-messages/${waiting?.latest_message_id}/send`);
    halvery.setTime(20_000);
    await halvery.service.tick();
    expect(await mail.arrived("Late 5")).toHaveLength(1);
  },
);

mailTest(
  "a bulk send continues when its mailbox can send again, and waits for the user after an hour",
  async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const { client, halvery, mailbox, threads } = await mailAccount({ clock: "moved" });
    let room = 2;
    const full = "454 4.7.0 Daily sending limit exceeded";
    // Each login uses up one place, and once none is left the server reports its limit. Assigning
    // a new number to room opens it again.
    const reply = () => (room-- > 0 ? "235 ok" : full);
    const smtp_port = await smtpServer([[/^AUTH/, reply]]);
    await client.call("POST", "/email-accounts", { ...mailbox, smtp_port });
    const contact_ids = [];
    for (let n = 0; n < 8; n++) {
      contact_ids.push(await contact(client, { first_name: `P${n}`, email: `p${n}@far.test` }));
    }
    const news = { subject: "News", body_text: "Hi", contact_ids };
    await client.call("POST", "/email-messages/bulk", news);
    const wait = async (minutes: number) => {
      for (; minutes > 0; minutes--) {
        halvery.setTime(60_000);
        await halvery.service.tick();
      }
    };
    const stand = async () => {
      const all = (await threads()).map(({ folder }) => folder);
      // The counts stand in the order sent, scheduled, failed, so [2, 6, 0] means that two are
      // sent and six wait.
      return ["sent", "scheduled", "outbox-failed"].map(
        (name) => all.filter((folder) => folder === name).length,
      );
    };
    await wait(10);
    expect(await stand()).toEqual([2, 6, 0]);
    room = 2;
    // The two new places are used without help from the user, as the interruption is still shorter
    // than an hour.
    await wait(40);
    expect(await stand()).toEqual([4, 4, 0]);
    // The server stays full for 90 minutes, which is past the limit. The places given afterwards
    // must stay unused, since the remaining four now wait for the user.
    await wait(90);
    room = 10;
    await wait(60);
    expect(await stand()).toEqual([4, 0, 4]);
    const late = (await threads()).find(({ folder }) => folder === "outbox-failed");
    // One press is enough for all four, and the ten places that are still free cover their logins.
    await client.call("POST", `/email-messages/${late?.latest_message_id}/send`);
    await wait(2);
    expect(await stand()).toEqual([8, 0, 0]);
  },
);
