import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { fakeTwilio } from "../core/providers/twilio-testing.ts";
import { purge } from "../core/records/purge.ts";
import { lockDatabase } from "../testing.ts";
import { addEvent, type Booked, HOURS, mailServer, shop, silentMailbox, visit } from "./testing.ts";

test("a stranger books an open time, nobody else gets it, and a repeated request books nothing more", async () => {
  const { book, open, maya, type, meetings, slots } = await shop({
    intake_questions: [{ label: "What for?", type: "longtext", required: true }],
  });
  expect((await open("/book/maya/site-visit")).text).toContain("What for?");
  const at = "2027-03-02T15:00:00.000Z";
  const answers = ["<b>Shelves</b>"];
  expect((await book(at)).body.message).toBe("“What for?” needs an answer.");
  expect((await book(at, { answers: ["x".repeat(1_000_000)] })).body.message).toContain("at most");
  expect(meetings()).toEqual([]);
  // The status for new contacts was deleted.
  const { body: status } = await maya.call<{ status: { id: string } }>(
    "POST",
    "/contact-statuses",
    { name: "Visitor" },
  );
  await maya.call("PATCH", `/meeting-types/${type.id}`, { status_id: status.status.id });
  await maya.call("DELETE", `/contact-statuses/${status.status.id}`);

  const mine = { answers, request_id: "the same request" };
  const replies = await Promise.all([book(at, mine), book(at, { answers }), book(at, mine)]);
  expect(replies.map(({ status }) => status)).toEqual([201, 409, 201]);
  expect(replies[1]?.body.open_times.length).toBeGreaterThan(100);
  expect(replies[1]?.body.open_times).not.toContain(Date.parse(at) / 60_000);
  expect(await slots("2027-03-02")).not.toContain(at);

  expect(maya.account.all("SELECT kind, title, due_at, end_at, description FROM tasks")).toEqual([
    {
      kind: "meeting",
      title: "Site visit — with Ruth Castellan",
      due_at: at,
      end_at: "2027-03-02T16:00:00.000Z",
      description: expect.stringContaining("What for?\n<b>Shelves</b>"),
    },
  ]);
  expect(
    maya.account.all("SELECT action FROM activity WHERE entity_type = 'task'").map(Object.values),
  ).toEqual([["booked"]]);
  expect(maya.account.all("SELECT first_name, last_name FROM contacts")).toEqual([
    { first_name: "Ruth", last_name: "Castellan" },
  ]);
  await maya.call("PATCH", `/meeting-types/${type.id}`, { name: "Measuring" });
  expect(meetings()[0]?.title).toBe("Measuring — with Ruth Castellan");
  const [ruth] = maya.account.all<{ id: string }>("SELECT id FROM contacts");
  await maya.call("PATCH", `/contacts/${ruth?.id}`, { last_name: "Moreau" });
  expect(meetings()[0]?.title).toBe("Measuring — with Ruth Moreau");
  const { body: married } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ruth",
    last_name: "Castellan-Moreau",
  });
  const merge = { keep_id: married.contact.id, merge_ids: [ruth?.id] };
  await maya.call("POST", "/contacts/merge", merge);
  expect(meetings()[0]?.title).toBe("Measuring — with Ruth Castellan-Moreau");
});

test("the contact of a guest is found by the address, or by name and number", async () => {
  const { maya, book } = await shop();
  const add = async (fields: object) => (await maya.call("POST", "/contacts", fields)).body;
  const family = { last_name: "Castellan", email: "ruth@castellan.test" };
  await add({ ...family, first_name: "Ruth" });
  await add({ ...family, first_name: "Lily-Anne" });
  await add({ ...family, first_name: "Lily" });
  await add({ first_name: "Ada", last_name: "Long", phone: "+14165550111" });
  await add({ first_name: "John", email: "lee@home.test", phone: "+14165550112" });
  const guests = [
    { name: "lily castellan" },
    { name: "Lily-Anne Castellan" },
    { name: "Max Castellan" },
    { name: "Ada Long", email: "ada@new.test", phone: "416 555 0111" },
    { name: "Ben Long", email: "ben@new.test", phone: "416 555 0111" },
    { name: "Jack Lee", email: "lee@home.test", phone: "416 555 0112" },
    { name: "Jane Lee", email: "lee@home.test", phone: "416 555 0113" },
  ];
  for (const [i, guest] of guests.entries()) await book(`2027-03-02T${15 + i}:00:00.000Z`, guest);
  const booked = `SELECT c.first_name AS name FROM bookings b JOIN contacts c ON c.id = b.contact_id ORDER BY b.rowid`;
  const names = ["Lily", "Lily-Anne", "Ruth", "Ada", "Ben", "John", "Jane"];
  expect(maya.account.all(booked).map(({ name }) => name)).toEqual(names);
});

test("a stranger's booking waits for a running import", async () => {
  const { book, maya } = await shop();
  const other = await lockDatabase(maya.account);
  const booked = book("2027-03-02T15:00:00.000Z");
  await pause(300);
  other.close();
  expect((await booked).status).toBe(201);
});

test("a guest reads times in the own time zone, hears once of every change, and gets reminders", async () => {
  const mails = await mailServer();
  const { service, maya, book, meetings, open } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const { url } = (await book("2027-03-15T14:00:00.000Z")).body;
  await service.service.tick();
  expect(mails.subjects()).toEqual(["Confirmed: Site visit with Maya's"]);
  expect(mails.last()).toContain("Tuesday, March 16, 2027 at 3:00 AM, Auckland time");
  expect(mails.last()).toContain("Reply-To: maya@shop.test");

  // The owner moves the meeting several times, also outside the open hours.
  const [meeting] = meetings();
  for (const due_at of ["2027-03-15T22:00:00.000Z", "2027-03-16T23:00:00.000Z"]) {
    await maya.call("PATCH", `/tasks/${meeting?.id}`, { due_at });
    await service.service.tick();
  }
  expect(mails.subjects()).toHaveLength(1);
  service.setTime(120_000);
  await service.service.tick();
  expect(mails.subjects().slice(1)).toEqual(["New time: Site visit with Maya's"]);
  expect((await open(url)).text).toContain("March 17, 2027 at 12:00 PM");

  for (const time of ["2027-03-15T23:30:00.000Z", "2027-03-16T22:30:00.000Z"]) {
    service.setTime(time);
    await service.service.tick();
  }
  expect(mails.subjects().slice(2)).toEqual(Array(2).fill("Reminder: Site visit with Maya's"));
  await open(`${url}/cancel`, { method: "POST" });
  for (let minutes = 0; minutes < 6; minutes += 2) {
    await service.service.tick();
    service.setTime(120_000);
  }
  expect(mails.subjects().slice(4)).toEqual(["Cancelled: Site visit with Maya's"]);
  const anew = "https://crm.test/book/maya/site-visit";
  expect([mails.last(), (await open(url)).text]).toEqual(
    Array(2).fill(expect.stringContaining(anew)),
  );
  expect(meetings()).toEqual([]);
  expect(
    maya.account.all("SELECT action FROM activity WHERE entity_type = 'task'").map(Object.values),
  ).toEqual([["booked"], ["booking_cancelled"]]);
});

test("an email that may not have been sent is noted and not repeated, except for a cancellation", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const mails = await mailServer();
  const { service, maya, book, open } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const pass = async (minutes: number) => {
    for (let i = 0; i < minutes; i++) {
      service.setTime(60_000);
      await service.service.tick();
    }
  };
  mails.server.hangsUp = true;
  const { url } = (await book("2027-03-15T14:00:00.000Z")).body;
  await pass(6);
  const title = "Site visit with Maya's";
  expect(mails.subjects()).toEqual([`Confirmed: ${title}`]);
  expect(maya.account.all("SELECT description FROM tasks")).toEqual([
    { description: expect.stringContaining("may not have been sent") },
  ]);
  await open(`${url}/cancel`, { method: "POST" });
  await pass(9);
  expect(mails.subjects().slice(1)).toEqual(Array(2).fill(`Cancelled: ${title}`));
});

test("only people who have booked see the address of the video room", async () => {
  const room = "https://meet.test/maya";
  const { book, open } = await shop({ location: room });
  expect((await open("/book/maya/site-visit")).text).not.toContain(room);
  const { url } = (await book("2027-03-02T15:00:00.000Z")).body;
  expect((await open(url)).text).toContain(`<a href="${room}"`);
});

test("a guest can move a booking only to an open time, and an altered link is refused", async () => {
  const { service, book, meetings, open } = await shop();
  const { url } = (await book("2027-03-02T15:00:00.000Z")).body;
  await book("2027-03-02T18:00:00.000Z", { name: "Other" });
  const move = (start_at: string) =>
    service.call<Booked>("POST", new URL(url).pathname, { start_at, timezone: "Asia/Tokyo" });
  expect(await move("2027-03-02T17:30:00.000Z")).toMatchObject({
    status: 409,
    body: { open_times: expect.arrayContaining([Date.parse("2027-03-02T15:00:00Z") / 60_000]) },
  });
  // The meeting isn't in its own way.
  expect((await move("2027-03-02T15:30:00.000Z")).status).toBe(200);
  expect(meetings()[0]?.due_at).toBe("2027-03-02T15:30:00.000Z");
  const last = url.at(-3) === "A" ? "B" : "A";
  expect((await open(url.slice(0, -3) + last + url.slice(-2))).status).toBe(404);
});

test("a guest can move a booking only a few times", async () => {
  const { service, book, meetings } = await shop();
  const { url } = (await book("2027-03-02T15:00:00.000Z")).body;
  const move = (hour: number) =>
    service.call("POST", new URL(url).pathname, {
      start_at: `2027-03-02T${hour}:00:00.000Z`,
      timezone: "Asia/Tokyo",
    });
  const statuses = async () => {
    const replies = [];
    for (const hour of [16, 17, 18, 19, 20, 16]) replies.push((await move(hour)).status);
    return replies;
  };
  expect(await statuses()).toEqual([200, 200, 200, 200, 200, 429]);
  // Sending the same time again changes nothing, and doesn't count.
  expect((await move(20)).status).toBe(200);
  for (let times = 0; times < 4; times++) {
    service.setTime(16 * 60_000);
    await statuses();
  }
  service.setTime(16 * 60_000);
  expect((await move(16)).body).toMatchObject({ message: expect.stringContaining("Ask Maya's") });
  expect(meetings()).toHaveLength(1);
});

test("too many bookings from one network address get a clear error", async () => {
  const { book, meetings } = await shop();
  const replies = [];
  for (let i = 0; i < 40; i++) replies.push(await book("2027-03-02T15:00:00.000Z"));
  expect(replies.at(-1)).toMatchObject({ status: 429, body: { message: /Wait 15 minutes/ } });
  expect(meetings()).toHaveLength(1);
});

test("failed tries under a customer's name don't keep the customer from booking", async () => {
  const { book } = await shop();
  for (let times = 0; times < 12; times++) {
    expect((await book("2027-03-02T03:00:00.000Z")).status).toBe(409);
  }
  expect((await book("2027-03-02T15:00:00.000Z")).status).toBe(201);
});

test("a guest who books often at one shop can still book at another, and gets a limited number of emails", async () => {
  const mails = await mailServer();
  const { service, book } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const other = await service.signUp("noor@shop.test");
  await other.call("PATCH", "/me", { slug: "noor", timezone: HOURS.timezone });
  await other.call("POST", "/meeting-types", visit);
  const times = [2, 3].flatMap((day) =>
    [14, 15, 16, 17, 18].map((hour) => `2027-03-0${day}T${hour}:00:00.000Z`),
  );
  for (const time of times) expect((await book(time)).status).toBe(201);
  expect((await book("2027-03-04T15:00:00.000Z")).status).toBe(429);
  const booking = { start_at: times[0], timezone: "UTC", request_id: "one at another shop" };
  const ruth = { name: "Ruth", email: "ruth@castellan.test", phone: "(905) 555-0186" };
  expect(
    (await service.call("POST", "/book/noor/site-visit", { ...booking, ...ruth })).status,
  ).toBe(201);
  await service.service.tick();
  await service.service.tick();
  expect(mails.subjects()).toHaveLength(10);
});

test("a shop has limits for bookings, texts and emails that strangers cause", async () => {
  const twilio = await fakeTwilio(() => new Date());
  const mails = await mailServer();
  const env = { ...twilio.env, HALVERY_SMTP_URL: mails.url };
  const { service, maya, book } = await shop({}, env);
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await maya.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  const { directory, now } = service.service;
  const bookings = `bookings:${maya.account.id}`;
  directory.run("INSERT INTO tries VALUES (?, 198, ?)", bookings, now().toISOString());
  maya.account.write((tx) =>
    tx.run(
      "INSERT INTO sending_counts VALUES ('stranger text', ?1, 299), ('stranger email', ?1, 299)",
      tx.now.slice(0, 10),
    ),
  );
  const statuses = [];
  for (const hour of [15, 16, 17]) {
    statuses.push((await book(`2027-03-02T${hour}:00:00.000Z`)).status);
    await service.service.tick();
  }
  expect(statuses).toEqual([201, 201, 429]);
  const [told, sent] = [true, false].map((isTold) =>
    mails.subjects().filter((subject) => subject?.startsWith("Strangers had") === isTold),
  );
  expect([twilio.texts.length, sent?.length, told?.length]).toEqual([1, 1, 2]);
});

test("other requests get pauses while a year of many series is searched", async () => {
  const { maya, type, open } = await shop({ max_advance_days: 365 });
  const daily = { due_at: "2027-03-01T15:00:00.000Z", recurrence: "daily" };
  for (let n = 0; n < 100; n++) await addEvent(maya, daily);
  const [from, to] = ["2027-03-01", "2028-02-28"];
  const midnight = "T00:00:00.000Z";
  for (const ask of [
    () => open("/book/maya/site-visit"),
    () => maya.call("GET", `/meeting-types/${type.id}/slots?from=${from}&to=${to}`),
    () => maya.call("GET", `/tasks?expand=only&from=${from}${midnight}&to=${to}${midnight}`),
  ]) {
    let [turns, isOver] = [0, false];
    const asking = ask().finally(() => {
      isOver = true;
    });
    for (; !isOver; turns++) await setImmediate();
    expect((await asking).status).toBe(200);
    // The faster the computer, the longer are the chunks.
    expect(turns).toBeGreaterThan(2);
  }
});

test("the owner may book over other entries, and reads what was sent", async () => {
  const { maya, type } = await shop();
  await addEvent(maya, { due_at: "2027-03-07T15:00:00.000Z", end_at: "2027-03-07T16:00:00.000Z" });
  const booking = { start_at: "2027-03-07T15:30:00.000Z", name: "Ana", phone: "905 555 0111" };
  const book = (more = {}) =>
    maya.call("POST", `/meeting-types/${type.id}/book`, { ...booking, ...more });
  expect(await book()).toMatchObject({
    status: 409,
    body: {
      error: "CONFLICT",
      conflicts: [{ title: "Busy", start_at: "2027-03-07T15:00:00.000Z" }],
    },
  });
  expect((await book({ allow_overlap: true })).body.confirmation_message).toBe(
    "Booked. Nothing was sent: Ana has no email address, and you have no number to text from.",
  );
  expect(
    (await book({ start_at: "2027-03-09T15:30:00.000Z", email: "a@b.test" })).body,
  ).toMatchObject({ confirmation_message: expect.stringContaining("no mail server") });
});

test("a contact with a weekly meeting gets one invitation, and a reminder of each date", async () => {
  const mails = await mailServer();
  const { service, maya } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
    email: "ana@b.test",
  });
  const meeting = {
    title: "Weekly talk",
    kind: "meeting",
    due_at: "2027-03-02T15:00:00.000Z",
    recurrence: "weekly",
    contact_id: body.contact.id,
  };
  await addEvent(maya, { ...meeting, title: "Unasked", reminder_sms_hours: [] });
  await addEvent(maya, { ...meeting, reminder_sms_hours: [12] });
  await service.service.tick();
  await service.service.tick();
  await service.passDays(16);
  const title = "Weekly talk with Maya's";
  expect(mails.subjects()).toEqual([
    `Invitation: ${title}`,
    ...Array(3).fill(`Reminder: ${title}`),
  ]);
  expect(mails.last()).toContain("Tuesday, March 16, 2027 at 10:00 AM");
});

test("an invited guest replies by the link in the email, and is asked again after a move", async () => {
  const mails = await mailServer();
  const { service, maya, book, meetings, open } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  const answers = () => maya.account.all("SELECT rsvp_status FROM tasks").flatMap(Object.values);
  await book("2027-03-02T18:00:00.000Z");
  expect(answers()).toEqual(["yes"]);
  await maya.call("DELETE", `/tasks/${meetings()[0]?.id}`);

  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
    email: "ana@b.test",
  });
  await addEvent(maya, {
    ...{ title: "Talk", kind: "meeting", contact_id: body.contact.id, reminder_sms_hours: [1] },
    due_at: "2027-03-03T15:00:00.000Z",
  });
  await service.service.tick();
  await service.service.tick();
  const [url = ""] = /https:\/\/crm\.test\/book\/manage\/[\w-]+/.exec(mails.last()) ?? [];
  expect((await open(url)).text).toContain("Does this time suit you?");
  await open(`${url}/maybe`, { method: "POST" });
  expect((await open(url)).text).toMatch(/aria-pressed="true">Maybe/);
  // Invited guests can't cancel the meeting.
  await open(`${url}/cancel`, { method: "POST" });
  expect(answers()).toEqual(["yes", "maybe"]);
  const talk = meetings().at(-1);
  const [, yes = ""] = /formaction="([^"]+\/yes[^"]*)"/.exec((await open(url)).text) ?? [];
  await maya.call("PATCH", `/tasks/${talk?.id}`, { due_at: "2027-03-03T16:00:00.000Z" });
  expect(answers()).toEqual(["yes", null]);
  // The guest's page still shows the former time.
  await open(yes, { method: "POST" });
  expect(answers()).toEqual(["yes", null]);
  const [, anew = ""] = /formaction="([^"]+\/yes[^"]*)"/.exec((await open(url)).text) ?? [];
  await open(anew, { method: "POST" });
  expect(answers()).toEqual(["yes", "yes"]);
});

test("a guest who can't come may change the reply as often as they like, and the owner has one task while it is no", async () => {
  const { maya, book, meetings, open } = await shop();
  const { url } = (await book("2027-03-02T15:00:00.000Z")).body;
  const start_at = "2027-03-02T16:00:00.000Z";
  await maya.call("PATCH", `/tasks/${meetings()[0]?.id}`, { due_at: start_at });
  const reply = (answer: string) => open(`${url}/${answer}?start=${start_at}`, { method: "POST" });
  const tasks = () =>
    maya.account.all(
      "SELECT title, completed_at IS NULL AS is_open FROM tasks WHERE kind = 'task'",
    );
  const title = "Ruth Castellan can't come on Tue, Mar 2: Site visit";
  await reply("maybe");
  expect(tasks()).toEqual([]);
  for (const answer of ["no", "no", "yes", "no", "maybe", "no"]) {
    await reply(answer);
    expect(tasks()).toEqual([{ title, is_open: answer === "no" ? 1 : 0 }]);
  }
  expect((await open(url)).text).toMatch(/<h1>You can.+t come<.*aria-pressed="true">No/s);
  const task = meetings().find((row) => row.title === title);
  await maya.call("PATCH", `/tasks/${task?.id}`, { is_done: true });
  await reply("no");
  expect(tasks()).toEqual([{ title, is_open: 0 }]);
});

test("a guest who can't come can cancel from an old email, too", async () => {
  const { service, maya, book, open } = await shop();
  const { url } = (await book("2027-03-02T15:00:00.000Z")).body;
  await open(`${url}/no`, { method: "POST" });
  const former = url.replace("crm.test", "former.test");
  const reply = await service.service.fetch(new Request(`${former}/cancel`, { method: "POST" }));
  expect(new URL(reply.headers.get("location") ?? "", `${former}/cancel`).href).toBe(former);
  const todo = "SELECT title FROM tasks WHERE completed_at IS NULL AND deleted_at IS NULL";
  expect(maya.account.all(todo)).toEqual([]);
});

test("a booking replaces one whose reply was lost, but only under the same name", async () => {
  const { book, meetings } = await shop();
  const at = (hour: number) => `2027-03-02T${hour}:00:00.000Z`;
  const lost = "the lost request";
  await book(at(15), { name: "Mia Long", request_id: lost });
  await book(at(16), { name: "Tim Long", instead_of: [lost] });
  expect(meetings().map(({ due_at }) => due_at)).toEqual([at(15), at(16)]);
  await book(at(17), { name: " mia  long", email: "mia@new.test", instead_of: [lost] });
  expect(meetings().map(({ due_at }) => due_at)).toEqual([at(16), at(17)]);
});

test("if the chosen mailbox is gone, another one writes to guests", async () => {
  const { service, maya, book } = await shop();
  await maya.call("POST", "/email-accounts", silentMailbox("maya@joinery.test"));
  await maya.call("PUT", "/meeting-types/email-sender", { sender: "smtp:gone@joinery.test" });
  await book("2027-03-02T15:00:00.000Z");
  await service.service.tick();
  expect(maya.account.get("SELECT from_address FROM email_messages")).toEqual({
    from_address: "maya@joinery.test",
  });
});

test("a connected mailbox writes to guests, until the user chooses Halvery's address", async () => {
  const mails = await mailServer();
  const { service, maya, book } = await shop({}, { HALVERY_SMTP_URL: mails.url });
  await maya.call("POST", "/email-accounts", silentMailbox("maya@joinery.test"));
  await book("2027-03-02T15:00:00.000Z");
  await service.service.tick();
  expect(mails.subjects()).toEqual([]);
  const written = "SELECT from_address, to_json, subject FROM email_messages";
  expect(maya.account.all(written)).toEqual([
    {
      from_address: "maya@joinery.test",
      to_json: '[{"email":"ruth@castellan.test"}]',
      subject: "Confirmed: Site visit with Maya's",
    },
  ]);
  const path = "/meeting-types/email-sender";
  expect((await maya.call("PUT", path, { sender: "someone@else.test" })).status).toBe(400);
  await maya.call("PUT", path, { sender: "halvery" });
  expect((await maya.call("GET", path)).body).toEqual({ sender: "halvery" });
  await book("2027-03-02T18:00:00.000Z");
  await service.service.tick();
  expect(mails.subjects()).toHaveLength(1);
});

test("a guest with a phone number also gets texts, once the owner has a number to send from", async () => {
  const twilio = await fakeTwilio(() => new Date());
  const { service, maya, book, meetings, type } = await shop(
    {},
    { ...twilio.env, HALVERY_TEST: "1" },
  );
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await maya.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  await book("2027-03-02T15:00:00.000Z");
  await service.service.tick();
  await maya.call("PATCH", `/tasks/${meetings()[0]?.id}`, { notes: "Bring samples" });
  await service.passDays(1);
  expect(twilio.texts.toReversed()).toMatchObject([
    { to: "+19055550186", body: expect.stringContaining("Site visit with Maya's is booked.") },
    { to: "+19055550186", body: expect.stringMatching(/is coming up\..*Auckland time/s) },
  ]);

  // A mother reads which of her children the meeting is for.
  await book("2027-03-04T15:00:00.000Z", { name: "Lily Castellan" });
  await service.service.tick();
  expect(twilio.texts[0]?.body).toContain("Site visit for Lily Castellan with Maya's is booked.");

  // Texts go to the contact's chosen number.
  const ben = { first_name: "Ben", phone: "905 555 0111", phone_secondary: "905 555 0122" };
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", {
    ...ben,
    primary_phone: "phone_secondary",
  });
  const booking = { start_at: "2027-03-08T15:00:00.000Z", contact_id: body.contact.id };
  expect((await maya.call("POST", `/meeting-types/${type.id}/book`, booking)).body).toMatchObject({
    confirmation_message: expect.stringContaining("0122"),
  });
  await maya.call("POST", "/sms-optouts", { phones: [ben.phone_secondary] });
  const next = { ...booking, start_at: "2027-03-09T15:00:00.000Z" };
  expect((await maya.call("POST", `/meeting-types/${type.id}/book`, next)).body).toMatchObject({
    confirmation_message: "Booked. Nothing was sent: Ben has no email address and wants no texts.",
  });
});

test("a guest can cancel a booking long after its type was deleted, and still reads its time", async () => {
  const { maya, type, book, open, meetings } = await shop();
  const [url, other] = [
    (await book("2027-04-20T14:00:00.000Z")).body.url,
    (await book("2027-04-21T14:00:00.000Z")).body.url,
  ];
  await maya.call("DELETE", `/meeting-types/${type.id}`);
  await purge(maya.account, "2028");
  expect((await open(url)).text).toMatch(/Site visit[^—]*Cancel the meeting/s);
  await open(`${url}/cancel`, { method: "POST" });
  expect((await open(url)).text).toContain("April 21, 2027 at 2:00 AM");
  const [left] = meetings();
  await maya.call("PATCH", `/tasks/${left?.id}`, { due_at: null });
  expect((await open(other)).text).toContain("This is cancelled");
  expect((await open(other)).text).not.toContain("1970");
});

test("a moved meeting keeps its changed length, and its buffer also blocks other types", async () => {
  const { maya, book, open, meetings, service } = await shop({ buffer_min: 30 });
  const { url } = (await book("2027-03-02T14:00:00.000Z")).body;
  const [meeting] = meetings();
  await maya.call("PATCH", `/tasks/${meeting?.id}`, { end_at: "2027-03-02T16:00:00.000Z" });
  await addEvent(maya, { due_at: "2027-03-03T16:00:00.000Z", end_at: "2027-03-03T17:00:00.000Z" });
  const move = (start_at: string) =>
    service.call("POST", new URL(url).pathname, { start_at, timezone: "UTC" });
  expect((await move("2027-03-03T14:00:00.000Z")).status).toBe(409);
  expect((await move("2027-03-04T14:00:00.000Z")).status).toBe(200);
  expect((await open(url)).text).toContain("March 4, 2027 at 2:00 PM");

  const call = { ...visit, slug: "call", name: "Call" };
  const { body } = await maya.call<{ id: string }>("POST", "/meeting-types", call);
  const path = `/meeting-types/${body.id}/slots?from=2027-03-04&to=2027-03-04`;
  const { body: times } = await maya.call<{ slots: string[] }>("GET", path);
  expect(times.slots[0]).toBe("2027-03-04T16:30:00.000Z");
});
