import { createHmac } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import {
  type BulkSmsResult,
  type OptOutsReply,
  type SentTextReply,
  type SmsMessage,
  type TextsReply,
  TOO_LATE,
} from "../../domain/api/texts.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { schedule } from "../core/jobs/jobs.ts";
import { fakeTwilio } from "../core/providers/twilio-testing.ts";
import { type Client, testService } from "../testing.ts";

const ADA = "+14165550111";

async function shop({ publicUrl = "", connected = true } = {}) {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const holder: { service?: ReturnType<typeof testService> } = {};
  const twilio = await fakeTwilio(() => holder.service?.service.now() ?? new Date());
  const env = { ...twilio.env, HALVERY_TEST: "1" };
  const service = testService({ env, publicUrl: () => publicUrl });
  holder.service = service;
  // Noon in Toronto.
  service.setTime("2027-03-01T17:00:00Z");
  const client = await service.signUp();
  const contact = async (fields: object): Promise<string> => {
    const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", fields);
    return body.contact.id;
  };
  if (connected) {
    const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
    const body = { ...twilio.login, selected_sids };
    const { status } = await client.call("POST", "/twilio-numbers/connect", body);
    expect(status).toBe(200);
  }
  const pass = async (time: number) => {
    service.setTime(time);
    await service.service.tick();
  };
  return { service, client, twilio, contact, pass };
}

const stored = ({ account }: Client) =>
  account.all<SmsMessage>("SELECT * FROM sms_messages WHERE deleted_at IS NULL ORDER BY rowid");
const send = (client: Client, body: object) =>
  client.call<SentTextReply & { error: string }>("POST", "/sms-messages", { to: ADA, ...body });

test("a text is sent as it was written, and its status is followed until it is delivered", async () => {
  const { client, twilio, contact, pass } = await shop();
  const id = await contact({ first_name: "{{cf.note}}", phone: ADA });
  const { body } = await send(client, { body: "Hi {{cf.note}}", contact_id: id });
  expect(body).toMatchObject({ sent: true, scheduled: false, message: { status: "queued" } });
  expect(twilio.texts).toMatchObject([{ to: ADA, from: "+14165550100", body: "Hi {{cf.note}}" }]);

  Object.assign(twilio.texts[0] ?? {}, { status: "delivered" });
  await pass(10_000);
  expect(stored(client)).toMatchObject([{ status: "delivered", thread_key: `c:${id}` }]);
  const [person] = client.account.all("SELECT last_contacted_at AS at FROM contacts");
  expect(person).toEqual({ at: "2027-03-01T17:00:00.000Z" });
  const entries = client.account.all("SELECT entity_type || ':' || action AS what FROM activity");
  expect(entries).toContainEqual({ what: "sms:sent" });
});

test("a reply is stored once, with its pictures, and STOP cancels all waiting texts", async () => {
  const { client, twilio, contact, pass } = await shop();
  const id = await contact({ first_name: "Ada", phone: "(416) 555-0111" });
  await send(client, { body: "Later", scheduled_send_at: "2027-03-02T17:00:00Z", contact_id: id });
  twilio.receive(ADA, "Look", 1);
  await pass(MINUTE_MS);
  await client.call("POST", "/sms-messages/poll-inbound");
  const [, look] = stored(client);
  expect(look).toMatchObject({ direction: "inbound", contact_id: id, status: null, body: "Look" });
  const [medium] = client.account.all("SELECT size_bytes FROM sms_media");
  expect(medium).toEqual({ size_bytes: 16 });

  // Another text comes before the user deletes the conversation, without having seen it.
  twilio.receive(ADA, "Stop.");
  await pass(MINUTE_MS);
  await client.call("DELETE", `/sms-threads/${look?.thread_key}?seen=${look?.id}`);
  expect(stored(client).map(({ body }) => body)).toEqual(["Stop."]);
  expect((await send(client, { body: "Please" })).body.error).toBe("CONTACT_OPTED_OUT");
  const bulk = { contact_ids: [id], body: "Sale" };
  const { body } = await client.call<BulkSmsResult>("POST", "/sms-messages/bulk", bulk);
  expect(body).toMatchObject({ queued: 0, skipped: [{ contact_id: id }] });
  await pass(48 * 60 * MINUTE_MS);
  expect(twilio.texts.filter(({ direction }) => direction === "outbound-api")).toEqual([]);

  const list = await client.call<{ optouts: object[] }>("GET", "/sms-optouts");
  expect(list.body.optouts).toMatchObject([{ contact_name: "Ada", source: "stop_keyword" }]);
  await client.call("DELETE", `/sms-optouts/${encodeURIComponent(ADA)}`);
  expect((await send(client, { body: "Welcome back" })).body.sent).toBe(true);
});

test("sending marks nothing as read, because the user may not have seen the conversation", async () => {
  const { client, twilio, contact, pass } = await shop();
  const id = await contact({ first_name: "Ada", phone: ADA });
  twilio.receive(ADA, "Can I come at 11?");
  await pass(MINUTE_MS);
  await client.call("POST", "/sms-messages/bulk", { contact_ids: [id], body: "We're open late" });
  await pass(MINUTE_MS);
  const question = () => stored(client).find(({ direction }) => direction === "inbound");
  expect(question()?.status).toBeNull();
  await send(client, { body: "See you at nine!" });
  expect(question()?.status).toBeNull();
});

test("if several contacts share a number, a reply belongs to the one who was texted last", async () => {
  const { client, twilio, contact, pass } = await shop();
  const mother = await contact({ first_name: "Ada", phone: ADA });
  const child = await contact({ first_name: "Lily", phone: ADA });
  const filed = async (body: string) => {
    twilio.receive(ADA, body);
    await pass(MINUTE_MS);
    return stored(client).at(-1)?.contact_id;
  };
  expect(await filed("Hello")).toBe(mother);
  await send(client, { body: "Lily's braces are here", contact_id: child });
  await pass(MINUTE_MS);
  expect(await filed("We'll come by")).toBe(child);
});

test("cancelling a bulk send cancels all its waiting texts, and no others", async () => {
  const { client, twilio, contact, pass } = await shop();
  const contact_ids = [
    await contact({ first_name: "Ada", phone: ADA }),
    await contact({ first_name: "Cleo", phone: "+14165550114" }),
  ];
  const scheduled_send_at = "2027-03-02T17:00:00Z";
  await send(client, { body: "See you then", scheduled_send_at });
  for (const time of [scheduled_send_at, null]) {
    const bulk = { contact_ids, body: "Sail", scheduled_send_at: time };
    await client.call("POST", "/sms-messages/bulk", bulk);
    const { body } = await client.call<TextsReply>("GET", "/sms-messages?status=scheduled");
    const wrong = body.messages.find((message) => message.body === "Sail");
    await client.call("DELETE", `/sms-messages/${wrong?.id}?scope=send`);
  }
  await pass(24 * 60 * MINUTE_MS);
  expect(twilio.texts.map(({ body }) => body)).toEqual(["See you then"]);
});

test("if Twilio fails once, planned texts wait only a few minutes", async () => {
  const { client, twilio, pass } = await shop();
  twilio.state = "away";
  await pass(MINUTE_MS);
  twilio.state = "there";
  await send(client, { body: "See you then", scheduled_send_at: "2027-03-01T17:01:30Z" });
  for (let minute = 0; minute < 5; minute++) await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(1);
});

test("planned texts that are hours late are sent only when the user says so", async () => {
  const { client, twilio, contact, pass } = await shop();
  const first = await contact({ first_name: "Ada", phone: ADA });
  const contact_ids = [first, await contact({ first_name: "Ben", phone: "+14165550112" })];
  const scheduled_send_at = "2027-03-01T18:00:00Z";
  await send(client, { body: "See you in an hour", scheduled_send_at });
  await client.call("POST", "/sms-messages/bulk", { contact_ids, body: "Sail", scheduled_send_at });
  await pass(4 * 60 * MINUTE_MS);
  // If new texts were fetched slowly, planned ones wait up to three minutes for them.
  await pass(3 * MINUTE_MS);
  const waiting = async () =>
    (await client.call<TextsReply>("GET", "/sms-messages?status=scheduled")).body.messages;
  const late = await waiting();
  expect(late.map(({ error_message }) => error_message)).toEqual([TOO_LATE, TOO_LATE, TOO_LATE]);
  expect(twilio.texts).toEqual([]);

  // One contact gets another number meanwhile.
  await client.call("PATCH", `/contacts/${first}`, { phone: "+14165550113" });
  const sail = late.find(({ body }) => body === "Sail");
  await client.call("POST", `/sms-messages/${sail?.id}/send`, { whole_send: true });
  await pass(5_000);
  expect(twilio.texts.map(({ to, body }) => [to, body]).sort()).toEqual([
    ["+14165550112", "Sail"],
    ["+14165550113", "Sail"],
  ]);
  expect(await waiting()).toHaveLength(1);
});

test("late texts that are sent at night ask the user again if the morning is missed too", async () => {
  const { client, twilio, contact, pass } = await shop();
  const contact_ids = [await contact({ first_name: "Ada", phone: ADA })];
  const scheduled_send_at = "2027-03-01T18:00:00Z";
  await client.call("POST", "/sms-messages/bulk", { contact_ids, body: "Sail", scheduled_send_at });
  await pass(19 * 60 * MINUTE_MS);
  await client.call("POST", `/sms-messages/${stored(client)[0]?.id}/send`, { whole_send: true });
  await pass(MINUTE_MS);
  await pass(3 * 24 * 60 * MINUTE_MS);
  expect(stored(client)).toMatchObject([{ status: "scheduled", error_message: TOO_LATE }]);
  expect(twilio.texts).toEqual([]);
});

test("a planned text goes to the present number of its contact, or to the one that was chosen", async () => {
  const { client, twilio, contact, pass } = await shop();
  const id = await contact({ first_name: "Ada", phone: ADA, phone_secondary: "+14165550112" });
  const planned = { contact_id: id, scheduled_send_at: "2027-03-01T18:00:00Z" };
  await send(client, { ...planned, body: "Corrected" });
  await send(client, { ...planned, body: "Chosen", to: "+14165550112" });
  await send(client, { ...planned, body: "Foreign", to: "+14165550114" });
  await client.call("PATCH", `/contacts/${id}`, { phone: "+14165550113" });
  await pass(61 * MINUTE_MS);
  expect(twilio.texts.map(({ to, body }) => [body, to]).sort()).toEqual([
    ["Chosen", "+14165550112"],
    ["Corrected", "+14165550113"],
    ["Foreign", "+14165550114"],
  ]);
});

test("STOP and START count in the order in which they were sent", async () => {
  const { client, twilio } = await shop();
  for (const body of ["Stop", "Start", "STOP"]) twilio.receive(ADA, body);
  await client.call("POST", "/sms-messages/poll-inbound");
  expect(stored(client).map(({ body }) => body)).toEqual(["Stop", "Start", "STOP"]);
  expect((await send(client, { body: "Sale" })).body.error).toBe("CONTACT_OPTED_OUT");
  for (const body of ["Stop", "Start"]) twilio.receive(ADA, body);
  await client.call("POST", "/sms-messages/poll-inbound");
  expect((await send(client, { body: "Sale" })).body.sent).toBe(true);
});

test("a STOP is stored also for a number that the user has listed, and START takes back only the STOP", async () => {
  const { client, twilio } = await shop();
  const reasons = async () =>
    (await client.call<OptOutsReply>("GET", "/sms-optouts")).body.optouts.map(
      ({ source }) => source,
    );
  await client.call("POST", "/sms-optouts", { phones: [ADA] });
  for (const [said, source] of [
    ["STOP", "stop_keyword"],
    ["START", "manual"],
  ] as const) {
    twilio.receive(ADA, said);
    await client.call("POST", "/sms-messages/poll-inbound");
    expect(await reasons()).toEqual([source]);
  }
  await client.call("DELETE", `/sms-optouts/${encodeURIComponent(ADA)}`);
  expect(await reasons()).toEqual([]);
});

test.each([
  ["STOP please", true],
  ["STOP!!", true],
  ["STOP STOP. Unsubscribe", true],
  ["Remove me from your list, thanks", true],
  ["please stop texting me", true],
  ["Stop it! Quit texting me", true],
  ["Quit sending me texts", true],
  ["Please quit contacting me", true],
  ["Please take my number off your list", true],
  ["Don’t text me anymore", true],
  ["Please do not text me any more, thanks", true],
  ["No more texts", true],
  ["No more texts from you please. STOP", true],
  ["I don't want any more messages", true],
  ["Stop texting this number", true],
  ["Hi, can you please stop texting me?", true],
  ["Wrong number. Don't text me anymore!", true],
  ["Please don't text me anymore, I'm not interested", true],
  ["I'd like to unsubscribe", true],
  ["Remove this number from your list", true],
  ["Don't text me now", false],
  ["Don't text me now, thanks", false],
  ["No more texts today", false],
  ["Don't text me, call me", false],
  ["Don't text me before 9", false],
  ["Don't text me, I'm driving", false],
  ["I don't text anymore", false],
  ["Can you stop?", false],
  ["Wrong number", false],
  ["Quit", true],
  ["Cancel.", true],
  ["Cancel please", false],
  ["Remove it please", false],
  ["Remove all", false],
  ["Quit now", false],
  ["revoke it", false],
  ["Take me off the list for Friday", false],
  ["Can you stop by at 5?", false],
  ["I'll end at 6", false],
])("“%s” asks for no more texts: %s", async (words, isStop) => {
  const { client, twilio } = await shop();
  twilio.receive(ADA, words);
  await client.call("POST", "/sms-messages/poll-inbound");
  expect((await send(client, { body: "Sale" })).body.sent ?? false).toBe(!isStop);
});

test("the update lists who refused texts in words that were not recognised before", async () => {
  const { service, client, twilio } = await shop();
  const [refused, optedIn, asked, french] = [ADA, "+14165550112", "+14165550113", "+14165550114"];
  for (const phone of [refused, optedIn, asked]) twilio.receive(phone, "No more texts!");
  twilio.receive(french, "Ne m'envoyez plus de SMS");
  service.setTime(5 * MINUTE_MS);
  twilio.receive(optedIn, "Start");
  twilio.receive(asked, "Can I come at 5?");
  await client.call("POST", "/sms-messages/poll-inbound");
  client.account.write((tx) => {
    tx.run("DELETE FROM comm_optout_contacts");
    tx.run("DELETE FROM schema_steps WHERE name = 'texts:past-refusals'");
  });
  service.restart();
  const { body } = await client.call<OptOutsReply>("GET", "/sms-optouts");
  expect(body.optouts.map(({ phone_number }) => phone_number).sort()).toEqual([refused, french]);
});

test("numbers that can't be read are returned as they were typed", async () => {
  const { client } = await shop();
  const phones = ["416 555 0111", "call Ada", "12"];
  const { body } = await client.call("POST", "/sms-optouts", { phones });
  expect(body).toEqual({
    invalid: ["call Ada", "12"],
    message: "1 number recorded. 2 could not be read.",
  });
});

test("a START that arrives late doesn't end a later STOP", async () => {
  const { service, client, twilio } = await shop();
  const start = twilio.receive(ADA, "Start");
  twilio.texts.pop();
  service.setTime(5 * MINUTE_MS);
  twilio.receive(ADA, "Stop");
  await client.call("POST", "/sms-messages/poll-inbound");
  twilio.texts.push(start);
  await client.call("POST", "/sms-messages/poll-inbound");
  expect(stored(client)).toHaveLength(2);
  expect((await send(client, { body: "Sale" })).body.error).toBe("CONTACT_OPTED_OUT");
});

test("texts come in even if Twilio refuses their pictures", async () => {
  const { client, twilio } = await shop();
  twilio.receive(ADA, "Look", 1);
  twilio.receive(ADA, "Are you open?");
  twilio.hasMedia = false;
  await client.call("POST", "/sms-messages/poll-inbound");
  expect(stored(client).map(({ body }) => body)).toEqual(["Look", "Are you open?"]);
});

test("an opt-out survives a merge with a contact that has no room for the number", async () => {
  const { client, twilio, contact } = await shop();
  const ada = await contact({ first_name: "Ada", phone: ADA });
  const numbers = { phone: "+14165550112", phone_secondary: "+14165550113" };
  const keep_id = await contact({ first_name: "Ada", ...numbers });
  twilio.receive(ADA, "STOP");
  await client.call("POST", "/sms-messages/poll-inbound");
  await client.call("POST", "/contacts/merge", { keep_id, merge_ids: [ada] });
  const bulk = { contact_ids: [keep_id], body: "Sale" };
  expect((await client.call("POST", "/sms-messages/bulk", bulk)).body).toMatchObject({ queued: 0 });
});

test("a bulk send skips contacts who opted out with another number, or were merged with another recipient", async () => {
  const { client, twilio, contact, pass } = await shop();
  const mobile = "+14165550112";
  const ada = await contact({ first_name: "Ada", phone: ADA, phone_secondary: mobile });
  const ben = await contact({ first_name: "Ben", phone: "+14165550113" });
  const twin = await contact({ first_name: "Ben", phone: "+14165550114" });
  const contact_ids = [ada, ben, twin];
  const scheduled_send_at = "2027-03-02T17:00:00Z";
  const bulk = { contact_ids, body: "Sale", scheduled_send_at };
  await client.call("POST", "/sms-messages/bulk", bulk);
  twilio.receive(mobile, "STOP");
  await client.call("POST", "/sms-messages/poll-inbound");
  await client.call("POST", "/contacts/merge", { keep_id: ben, merge_ids: [twin] });
  await pass(24 * 60 * MINUTE_MS);
  await pass(MINUTE_MS);
  expect(twilio.texts.filter(({ body }) => body === "Sale").map(({ to }) => to)).toEqual([
    "+14165550113",
  ]);
  const { body } = await client.call<BulkSmsResult>("POST", "/sms-messages/bulk", {
    contact_ids: [ada],
    body: "Sale",
  });
  expect(body).toMatchObject({ queued: 0, skipped: [{ reason: "Asked to get no texts" }] });
  // The other number still gets replies, from the number that it wrote to.
  twilio.receive(ADA, "Is it ready?").to = "+18885550100";
  await client.call("POST", "/sms-messages/poll-inbound");
  await send(client, { body: "Yes", contact_id: ada });
  expect(twilio.texts[0]).toMatchObject({ to: ADA, from: "+18885550100", body: "Yes" });
});

test("an interrupted bulk send asks the user before it continues, and its rest can be cancelled", async () => {
  const { client, twilio, contact, pass } = await shop();
  const contact_ids: string[] = [];
  for (let n = 0; n < 4; n++) {
    contact_ids.push(await contact({ first_name: `P${n}`, phone: `+1416555012${n}` }));
  }
  await client.call("POST", "/sms-messages/bulk", { contact_ids, body: "Until 6 pm" });
  await pass(0);
  const gone = twilio.texts.length;
  expect(gone).toBeLessThan(3);
  await pass(3 * 24 * 60 * MINUTE_MS);
  await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(gone);
  const waiting = stored(client).filter(({ error_message }) => error_message === TOO_LATE);
  expect(waiting).toHaveLength(4 - gone);

  // One text is being sent right now.
  const [first, next] = waiting;
  client.account.write((tx) => {
    schedule(tx, { kind: "texts.bulk", key: first?.id ?? "", dueAt: "2028" });
    tx.run("UPDATE jobs SET state = 'sending' WHERE key = ?", first?.id ?? "");
  });
  const { body } = await client.call("DELETE", `/sms-messages/${next?.id}?scope=send`);
  expect(body).toEqual({ gone: gone + 1 });
  expect(stored(client)).toHaveLength(gone + 1);
});

test("Home shows that Twilio refuses the login until it works again, and then the status of texts is fetched", async () => {
  const { client, twilio, pass } = await shop();
  await send(client, { body: "Hello" });
  Object.assign(twilio.texts[0] ?? {}, { status: "delivered" });
  const stopped = async () =>
    (await client.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  twilio.state = "refused";
  await pass(MINUTE_MS);
  expect(await stopped()).toMatchObject([{ section: "twilio", isMessages: true }]);
  twilio.receive(ADA, "Are you open?");
  twilio.state = "there";
  await pass(15 * MINUTE_MS);
  expect(await stopped()).toEqual([]);
  expect(stored(client)).toMatchObject([{ status: "delivered" }, { body: "Are you open?" }]);
});

test("Home shows that Twilio hasn't answered for an hour, until it does", async () => {
  const { client, twilio, pass } = await shop();
  const stopped = async () =>
    (await client.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  twilio.state = "away";
  await pass(MINUTE_MS);
  await pass(30 * MINUTE_MS);
  expect(await stopped()).toEqual([]);
  await pass(40 * MINUTE_MS);
  expect(await stopped()).toMatchObject([{ what: "Texts don't come in", isMessages: true }]);
  twilio.state = "there";
  await pass(MINUTE_MS);
  expect(await stopped()).toEqual([]);
});

test("a closed subaccount stops only the texts of its own numbers", async () => {
  const { client, twilio } = await shop();
  client.account.write((tx) =>
    tx.run("UPDATE twilio_lines SET account_sid = 'AC0' WHERE phone_number = '+14165550100'"),
  );
  twilio.receive(ADA, "Are you open?").to = "+18885550100";
  const { body } = await client.call("POST", "/sms-messages/poll-inbound");
  expect(body).toEqual({ inserted: 1 });
});

test("a bulk send fills in each text, and sends one a second during the day", async () => {
  const { client, twilio, contact, pass } = await shop();
  const here = await contact({ first_name: "Ada", phone: ADA });
  const twin = await contact({ first_name: "Twin", phone: "416 555 0111" });
  const near = await contact({ first_name: "{{my_name}}", phone: "+14165550112" });
  const next = await contact({ first_name: "Cleo", phone: "+14165550114" });
  const hawaii = await contact({ first_name: "Kai", phone: "+18085550113" });
  const none = await contact({ first_name: "Nobody" });
  const { body } = await client.call<BulkSmsResult>("POST", "/sms-messages/bulk", {
    contact_ids: [here, twin, near, next, hawaii, none],
    body: "Hi {{first_name}}",
  });
  expect(body).toMatchObject({
    queued: 4,
    waiting_for_morning: 1,
    skipped: [{ contact_id: twin }, { contact_id: none }],
  });
  expect(new Set(stored(client).map(({ created_at }) => created_at)).size).toBe(1);
  const bodies = () => twilio.texts.map(({ body }) => body).reverse();

  await pass(0);
  expect(bodies()).toEqual(["Hi Ada", "Hi {{my_name}}"]);
  await client.call("PATCH", `/contacts/${hawaii}`, { first_name: "Kaimana" });
  await pass(1_000);
  expect(bodies()).toEqual(["Hi Ada", "Hi {{my_name}}", "Hi Cleo"]);
  // 8 am in Honolulu.
  await pass(59 * MINUTE_MS);
  expect(bodies()).toHaveLength(3);
  await pass(MINUTE_MS);
  expect(bodies()[3]).toBe("Hi Kaimana");
});

test("a text that may have been sent is never sent again, and Twilio's list shows what became of it", async () => {
  const { service, client, twilio, pass } = await shop();
  twilio.next = "break";
  const { body } = await send(client, { body: "Once" });
  expect(body).toMatchObject({
    sent: false,
    message: { status: "failed", error_message: "This text may not have been sent." },
  });
  await pass(3 * MINUTE_MS);
  expect(stored(client)).toMatchObject([{ twilio_sid: twilio.texts[0]?.sid, error_message: null }]);

  // The service is killed while it sends two texts, of which Twilio has taken one.
  const scheduled_send_at = "2027-03-01T18:00:00Z";
  await send(client, { body: "Lost", scheduled_send_at });
  await send(client, { body: "Taken", scheduled_send_at });
  client.account.write((tx) =>
    tx.run("UPDATE jobs SET state = 'sending' WHERE kind = 'texts.send'"),
  );
  service.restart();
  service.setTime(scheduled_send_at);
  twilio.take({ from: "+14165550100", to: ADA, body: "Taken" });
  // The computer stays off until the next day.
  await pass(24 * 60 * MINUTE_MS);
  await pass(10 * MINUTE_MS);
  expect(stored(client).slice(1)).toMatchObject([
    { status: "failed", error_message: "This text may not have been sent." },
    { status: "queued", twilio_sid: twilio.texts[0]?.sid },
  ]);
  expect(twilio.texts).toHaveLength(2);
});

test("a text that Twilio has taken counts as sent, even if that can't be stored at once", async () => {
  const { client, twilio, pass } = await shop();
  const sql = (text: string) => client.account.write((tx) => tx.run(text));
  sql(`CREATE TRIGGER disk_full BEFORE UPDATE OF twilio_sid ON sms_messages BEGIN
         SELECT raise(ABORT, 'The disk is full.');
       END`);
  const { body } = await send(client, { body: "Once" });
  expect(body).toMatchObject({ sent: true, message: { status: "sending" } });
  sql("DROP TRIGGER disk_full");
  await pass(3 * MINUTE_MS);
  expect(stored(client)).toMatchObject([{ status: "queued", twilio_sid: twilio.texts[0]?.sid }]);
  expect(twilio.texts).toHaveLength(1);
});

test("texts from before a reset don't come back", async () => {
  const { client, twilio, pass } = await shop();
  twilio.receive(ADA, "Before");
  await pass(MINUTE_MS);
  const reset = { data: { schema_version: 2 }, mode: "replace", password: "correct horse" };
  expect((await client.call("POST", "/backup/restore", reset)).status).toBe(200);
  await pass(MINUTE_MS);
  twilio.receive(ADA, "After");
  await pass(MINUTE_MS);
  expect(stored(client).map(({ body }) => body)).toEqual(["After"]);
});

test.each([
  ["restored before", "replace", ["/backup/restore", "/twilio-numbers/connect"]],
  ["restored after", "replace", ["/twilio-numbers/connect", "/backup/restore"]],
  ["merged before", "merge", ["/backup/restore", "/twilio-numbers/connect"]],
  ["merged after", "merge", ["/twilio-numbers/connect", "/backup/restore"]],
])(
  "on a new computer with a backup that is %s Twilio is connected, texts that came since are there, too",
  async (_, mode, paths) => {
    const { service, client, twilio, pass } = await shop();
    twilio.receive(ADA, "Before");
    await pass(MINUTE_MS);
    const { body: data } = await client.call("GET", "/backup/export");
    service.setTime(24 * 60 * MINUTE_MS);
    twilio.receive(ADA, "Don't text me anymore");
    service.setTime(24 * 60 * MINUTE_MS);

    const later = testService({ env: twilio.env });
    later.setTime(service.service.now().toISOString());
    const computer = await later.signUp();
    const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
    const bodies: Record<string, object> = {
      "/backup/restore": { data, mode, password: "correct horse" },
      "/twilio-numbers/connect": { ...twilio.login, selected_sids },
    };
    for (const path of paths) {
      expect((await computer.call("POST", path, bodies[path])).status).toBe(200);
      later.setTime(MINUTE_MS);
      await later.service.tick();
    }
    later.setTime(MINUTE_MS);
    await later.service.tick();
    expect(stored(computer).map(({ body }) => body)).toEqual(["Before", "Don't text me anymore"]);
    expect((await computer.call<OptOutsReply>("GET", "/sms-optouts")).body.optouts).toHaveLength(1);
  },
);

test("pictures of deleted texts are in no backup, and are deleted for good with the texts", async () => {
  const { client, twilio, pass } = await shop();
  twilio.receive(ADA, "Look", 1);
  await pass(MINUTE_MS);
  await pass(MINUTE_MS);
  const inBackup = async () => {
    type Backup = { tables: Record<string, object[]> };
    const { tables } = (await client.call<Backup>("GET", "/backup/export")).body;
    return [tables.sms_media?.length, tables.stored_files?.length];
  };
  expect(await inBackup()).toEqual([1, 1]);
  const [text] = stored(client);
  await client.call("DELETE", `/sms-threads/${encodeURIComponent(text?.thread_key ?? "")}`);
  expect(await inBackup()).toEqual([0, 0]);
  const kept = () => client.account.all("SELECT id FROM sms_media");
  expect(kept()).toHaveLength(1);
  client.account.write((tx) => tx.run("DELETE FROM sms_messages WHERE deleted_at IS NOT NULL"));
  expect(kept()).toEqual([]);
});

test.each([
  ["in the user's Twilio account", "", /^https:\/\/halvery-pictures-[-\w]+\.test\/.+\.png$/],
  ["at the service", "https://crm.shop.test", /^https:\/\/crm\.shop\.test\/.+\.png$/],
])("pictures are stored %s until Twilio fetches them", async (_, publicUrl, address) => {
  const { service, client, twilio } = await shop({ publicUrl });
  const picture = { data_b64: "iVBORw0KGgoAAAANSUhEUg==", mime: "image/png" };
  const upload = await client.call<{ media_id: string }>("POST", "/sms-messages/media", picture);
  const media_ids = [upload.body.media_id];
  const { body } = await send(client, { media_ids });
  expect(body).toMatchObject({ sent: true, media: [{ index: 0, content_type: "image/png" }] });
  const [fetched = ""] = twilio.texts[0]?.pictures ?? [];
  expect(fetched).toMatch(address);
  if (publicUrl) {
    const path = fetched.slice(publicUrl.length);
    const answer = await service.service.fetch(new Request(`http://service${path}`));
    expect([answer.status, (await answer.bytes()).length]).toEqual([200, 16]);
  }
  const bad = { data_b64: "PHN2Zz48L3N2Zz4=", mime: "image/png" };
  expect((await client.call("POST", "/sms-messages/media", bad)).status).toBe(400);
});

test.each([
  [21610, "CONTACT_OPTED_OUT"],
  [21408, "INTERNATIONAL_NOT_SUPPORTED"],
  [20005, "INSUFFICIENT_CREDIT"],
  [21617, undefined],
])("a text that Twilio refuses with %i isn't sent", async (refuse, code) => {
  const { client, twilio } = await shop();
  twilio.next = { refuse };
  const { body } = await send(client, { body: "Hi" });
  expect(body.error).toBe(code);
  if (!code) expect(body).toMatchObject({ sent: false, message: { status: "failed" } });
  expect(stored(client)).toMatchObject([{ status: "failed", error_code: String(refuse) }]);
});

test("without a phone number nothing is sent, and the text says why", async () => {
  const { client, contact } = await shop({ connected: false });
  const { body } = await send(client, { body: "Hi" });
  const error_message = "No phone number yet. Add one in Settings → Phone numbers.";
  expect(body).toMatchObject({ sent: false, message: { status: "local", error_message } });
  const bulk = { contact_ids: [await contact({ first_name: "Ada", phone: ADA })], body: "Hi" };
  const refused = await client.call("POST", "/sms-messages/bulk", bulk);
  expect(refused).toMatchObject({ status: 409, body: { message: error_message } });
});

test("with a public address, Twilio delivers texts, and nobody else can", async () => {
  const { service, client, twilio } = await shop({ publicUrl: "https://crm.shop.test" });
  const address = `https://crm.shop.test/twilio/${client.account.id}/texts`;
  expect([...twilio.numbers.values()].map(({ sms_url }) => sms_url)).toEqual([address, address]);
  const fields = {
    AccountSid: twilio.login.account_sid,
    MessageSid: "SM1",
    From: ADA,
    To: "+14165550100",
    Body: "Hello & good day",
  };
  const deliver = (key: string) => {
    const names = Object.keys(fields).sort() as (keyof typeof fields)[];
    const signed = names.reduce((text, name) => text + name + fields[name], address);
    return service.service.fetch(
      new Request(address, {
        method: "POST",
        body: new URLSearchParams(fields),
        headers: { "x-twilio-signature": createHmac("sha1", key).update(signed).digest("base64") },
      }),
    );
  };
  expect((await deliver("guessed")).status).toBe(403);
  expect(stored(client)).toEqual([]);
  await deliver(twilio.login.auth_token);
  expect(await (await deliver(twilio.login.auth_token)).text()).toBe("<Response/>");
  expect(stored(client)).toMatchObject([{ body: "Hello & good day", thread_key: `p:${ADA}` }]);

  await client.call("POST", "/twilio-numbers/disconnect");
  expect([...twilio.numbers.values()][0]?.sms_url).toBe("https://old.test/");
});

test("closing an account gives its numbers their former addresses for texts back", async () => {
  const { client, twilio } = await shop({ publicUrl: "https://crm.shop.test" });
  const addresses = () => [...twilio.numbers.values()].map(({ sms_url }) => sms_url);
  expect(addresses()[0]).toContain("crm.shop.test");
  const body = { password: "correct horse", confirm: "DELETE" };
  expect((await client.call("POST", "/me/delete-account", body)).status).toBe(200);
  expect(addresses()).toEqual(["https://old.test/", "https://old.test/"]);
});

test("a text from a test is announced, and belongs to the contact that is created for its number later", async () => {
  const { service, client, contact, pass } = await shop();
  const since = "2027-03-01T16:00:00.000Z";
  const text = { kind: "text", from: ADA, to: "+14165550100", body: "Are you open?" };
  expect(await service.call("POST", "/test/inbound", text)).toMatchObject({ status: 200 });
  service.setTime(1_000);
  const news = await client.call("GET", `/notifications/since?sms=${since}`);
  expect(news.body).toMatchObject({ sms: [{ from: ADA, preview: "Are you open?" }] });

  const { body } = await client.call<{ company: { id: string } }>("POST", "/companies", {
    name: "Engines",
  });
  const company_id = body.company.id;
  const id = await contact({ first_name: "Ada", phone: "416-555-0111", company_id });
  await pass(1_000);
  expect(stored(client)).toMatchObject([{ contact_id: id, thread_key: `c:${id}` }]);
  for (const record of [`contact_id=${id}`, `company_id=${company_id}`]) {
    const log = await client.call("GET", `/activity?${record}`);
    expect(log.body.activity).toContainEqual(
      expect.objectContaining({ entity_type: "sms", metadata: expect.stringContaining("Ada") }),
    );
  }

  await client.call("DELETE", `/contacts/${id}`);
  await service.call("POST", "/test/inbound", { ...text, body: "Anybody there?" });
  await client.call("POST", "/contacts/restore", { ids: [id] });
  await pass(1_000);
  expect(stored(client)).toMatchObject([{ contact_id: id }, { contact_id: id }]);
});
