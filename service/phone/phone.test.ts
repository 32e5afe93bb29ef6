/*
 * Tries out texts, calls and voicemail end to end against a simulated Twilio. Each test gets its
 * shop from `callShop`, acts through requests as the app does, and puts calls and recordings
 * directly into the simulated Twilio. The service learns of those only when `pass` moves the time
 * on and due jobs run, so a test that skips it would see the state from before. Within a test, the
 * steps build on each other: texts, calls and suspensions from earlier lines still count in later
 * ones.
 */
import { createHmac } from "node:crypto";
import { decodeJwt, jwtVerify } from "jose";
import { expect, test } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import type { CallsPage, VoicemailDrop } from "../../domain/api/phone/calls.ts";
import type { NumbersReply, TwilioNumber } from "../../domain/api/phone.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { silence } from "../core/providers/twilio-calls-testing.ts";
import { update } from "../core/store/account.ts";
import { suspend } from "../sending/suspended.ts";
import { lockBriefly, testService } from "../testing.ts";
import { ADA, callShop, OWN } from "./testing.ts";

test("Twilio answers calls by the present settings, and sends them to their former address later", async () => {
  const { client, twilio, number, switched, pass } = await callShop();
  expect(switched.body).toEqual({ webhookResult: { ok: true } });
  // Read anew each time, since the address changes several times below.
  const route = () => twilio.numbers.get(OWN)?.voice_url;
  expect(route()).toMatch(/^http:\/\/halvery-calls-\w+-1234\.test\/calls$/);
  // What is asked once the app has rung and nobody has picked up, so the answer shows what comes
  // next for the caller.
  const rung = { From: ADA, To: OWN, step: "rung", DialCallStatus: "no-answer" };
  expect(await twilio.calls.answer(rung)).toContain("Please leave a message");

  // The greeting is longer than one variable can be.
  const voicemail_greeting_text = "Grüß Gott! ".repeat(45);
  // Each repeat has 11 characters, but 13 bytes in UTF-8, so 45 of them make 495 characters and
  // 585 bytes. The last one ends in a space, hence the `trim` below.
  await client.call("PATCH", `/twilio-numbers/${number}`, { voicemail_greeting_text });
  await pass(0);
  expect(await twilio.calls.answer(rung)).toContain(voicemail_greeting_text.trim());
  const audio_b64 = silence(3).toString("base64");
  const path = `/twilio-numbers/${number}/voicemail-greeting-audio`;
  await client.call("POST", path, { audio_b64, mime_type: "audio/mpeg" });
  await pass(0);
  // The recorded greeting takes the place of the written one, though that is still set: the sound
  // is followed directly by the recording.
  expect(await twilio.calls.answer(rung)).toMatch(/<Play>\/sounds\/[-\w]+<\/Play><Record/);

  const forward = { mobile_fallback_number: "(416) 555-0122", call_forwarding_enabled: true };
  // The number is stored in the international form, however the user has written it.
  expect((await client.call("PATCH", "/call-settings", forward)).body).toMatchObject({
    mobile_fallback_number: "+14165550122",
  });
  await pass(0);
  expect(await twilio.calls.answer(rung)).toContain("<Number>+14165550122</Number>");
  // Calls forwarded to the number they came in on would go round in circles.
  const round = { mobile_fallback_number: OWN };
  expect((await client.call("PATCH", "/call-settings", round)).status).toBe(409);
  // A suspension by the operator applies without a change of the settings.
  client.account.write((tx) => suspend(tx, ["call"]));
  await pass(MINUTE_MS);
  // With calls suspended, nothing is forwarded any more, but the caller can still leave a message.
  expect(await twilio.calls.answer(rung)).toContain("<Record");

  await client.call("POST", `/voice/numbers/${number}`, { enabled: false });
  // The request itself restores the address, so no `pass` is needed.
  expect(route()).toBe("https://old.test/voice");
  // Switched on once more, so that disconnecting has an address to restore. Otherwise the last
  // line would hold without it.
  await client.call("POST", `/voice/numbers/${number}`, { enabled: true });
  await client.call("POST", "/twilio-numbers/disconnect");
  expect(route()).toBe("https://old.test/voice");
});

test("numbers that are disconnected and connected again keep their settings", async () => {
  const { client, twilio, number, pass } = await callShop();
  const rung = { From: ADA, To: OWN, step: "rung", DialCallStatus: "no-answer" };
  const words = { voicemail_greeting_text: "Quay Joinery, good day.", label: "Workshop" };
  await client.call("PATCH", `/twilio-numbers/${number}`, words);
  const numbers = async () => (await client.call<NumbersReply>("GET", "/twilio-numbers")).body;
  // The comparison yields 0 for OWN and 1 for any other number, so OWN is certainly not the
  // default when the numbers are disconnected.
  client.account.write((tx) =>
    tx.run("UPDATE twilio_numbers SET is_default = (phone_number <> ?)", OWN),
  );
  const before = await numbers();
  await client.call("POST", "/twilio-numbers/disconnect");
  expect(await numbers()).toEqual({ numbers: [] });

  // Connected in the reverse order, so the former order can only come from the stored positions,
  // not from the order of connecting.
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid).toReversed();
  await client.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  // Coming back writes the rows again, so this time may differ. All else must be equal, including
  // ids, positions and the default.
  const updated_at = expect.any(String);
  expect(await numbers()).toEqual({
    numbers: before.numbers.map((number) => ({ ...number, updated_at })),
  });
  // The list shows only what is stored here. This shows that the greeting reaches what answers the
  // calls, too.
  await pass(0);
  expect(await twilio.calls.answer(rung)).toContain("Quay Joinery, good day.");
});

test("many numbers have their own long greetings, though variables can't hold all of them", async () => {
  const { client, twilio, pass } = await callShop();
  // From +14165550200 to +14165550208.
  const numbers = Array.from({ length: 9 }, (_, n) => `+1416555020${n}`);
  for (const phone_number of numbers) {
    const { body } = await client.call("POST", "/numbers/purchase", { phone_number });
    const { id, voice_enabled } = body.number as TwilioNumber;
    // Holds in the reply already, before any job has run.
    expect(voice_enabled).toBe(1);
    // Padded to 500 characters, so the nine greetings come to 4500. Each begins with its own
    // number, so a mix-up between them would show below.
    const voicemail_greeting_text = `${phone_number} says “hello”. `.padEnd(500, "?");
    await client.call("PATCH", `/twilio-numbers/${id}`, { voicemail_greeting_text });
  }
  await pass(0);
  for (const To of numbers) {
    const message = await twilio.calls.answer({ From: ADA, To, step: "rung" });
    expect(message).toContain(`<Say>${To} says`);
  }
});

test("a number that is bought during an import is connected", async () => {
  const { client, twilio } = await callShop();
  const { numbers } = twilio;
  // Keeps the original method, bound to its map, since the replacement below has to call it.
  const add = numbers.set.bind(numbers);
  numbers.set = (number, known) => {
    // The account's database is locked just when Twilio records the purchase, so storing the
    // number meets the lock. The request has to wait, not fail, because the number is bought by
    // then.
    lockBriefly(client.account);
    return add(number, known);
  };
  const phone_number = "+14165550200";
  const { status, body } = await client.call("POST", "/numbers/purchase", { phone_number });
  expect([status, body.number]).toMatchObject([201, { phone_number, voice_enabled: 1 }]);
});

test("the app gets a token for its own account once a number takes calls", async () => {
  const { client, service, twilio, number } = await callShop();
  const { token, identity } = (await client.call("POST", "/voice/token")).body as Record<
    string,
    string
  >;
  // The token's times come from the service's clock, which the tests set, so it is checked by that
  // clock and not by the real one.
  const { payload, protectedHeader } = await jwtVerify(token ?? "", Buffer.from("signs tokens"), {
    currentDate: service.service.now(),
  });
  expect(protectedHeader).toMatchObject({ alg: "HS256", cty: "twilio-fpa;v=1" });
  expect(payload).toMatchObject({ sub: twilio.login.account_sid, grants: { identity } });

  // The user deletes the key at Twilio.
  const { account_sid: sid, auth_token } = twilio.login;
  // `payload.iss` is the id of the key that signed the token. The request goes straight to Twilio,
  // so the service isn't told.
  await fetch(`${twilio.env.TWILIO_URL}/2010-04-01/Accounts/${sid}/Keys/${payload.iss}.json`, {
    method: "DELETE",
    headers: { authorization: `Basic ${btoa(`${sid}:${auth_token}`)}` },
  });
  // The service has to notice that its key is gone and make another. A token signed with the old
  // one would look fine here, but Twilio would turn it down.
  const { body: next } = await client.call<{ token: string }>("POST", "/voice/token");
  expect(decodeJwt(next.token).iss).toMatch(/^SK/);
  expect(decodeJwt(next.token).iss).not.toBe(payload.iss);

  // A fresh account without Twilio gets an error that names the reason, not a token.
  const other = await service.signUp();
  expect((await other.call("POST", "/voice/token")).body).toMatchObject({
    error: "TWILIO_NOT_CONNECTED",
  });
  const prepare = async (to: string) =>
    (await client.call("POST", "/voice/prepare", { to, from: null })).body;
  // No number is asked for with `from`, so the service picks one. The other party's number comes
  // back in the international form.
  expect(await prepare("(416) 555-0111")).toEqual({ to: ADA, from: OWN });
  expect(await prepare("12")).toMatchObject({
    message: expect.stringContaining("no phone number"),
  });
  expect(await prepare(OWN)).toMatchObject({ message: "This is your own number." });
  // Twilio lets an account call from its own numbers only, not from those of a subaccount.
  client.account.write((tx) =>
    tx.run("UPDATE twilio_lines SET account_sid = 'AC1' WHERE phone_number = ?", OWN),
  );
  expect(await prepare(ADA)).toEqual({ to: ADA, from: "+18885550100" });
  // The suspension is checked even for a number that could be called a moment ago.
  client.account.write((tx) => suspend(tx, ["call"]));
  expect(await prepare(ADA)).toMatchObject({ error: "SUSPENDED" });
  expect(number).not.toBe("");
});

test("the log shows once how each call ended, and with whom it was", async () => {
  const { client, app, call, leg, pass, calls } = await callShop();
  await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  // One minute for each call, so that they differ in time and their order in the log is certain.
  const step = async () => pass(MINUTE_MS);
  // The first argument is the caller's call, the second the leg that rang for it. How the leg
  // ended decides the entry: completed in the app is "user", completed at another number is
  // "mobile", busy is "rejected", and no answer is "missed".
  call({ duration: "65" }, { status: "completed", duration: "65" });
  await step();
  call();
  await step();
  call({}, { status: "busy" });
  await step();
  call({ duration: "30" }, { status: "completed", to: "+14165550122", duration: "30" });
  await step();
  // A call from the app has two legs: the app's own, with no `to`, and the other party's, which
  // names the first as its parent.
  const own = leg({ from: app, to: "", duration: "9" });
  const party = {
    parent_call_sid: own.sid,
    from: OWN,
    to: ADA,
    direction: "outbound-dial",
  } as const;
  leg({ ...party, status: "busy" });
  // The log doesn't show somebody who comes back from hold, or a call that isn't over.
  leg({ from: app, to: "hold:CA1" });
  call({ status: "in-progress" }, { status: "in-progress" });
  // The second look finds the same calls again and must not add them once more.
  await step();
  await step();

  const { calls: found, ...totals } = await calls();
  // The newest comes first. The outbound call lasts 0 seconds although the app's own leg lasted 9,
  // since the other party was busy.
  expect(
    found.map((call) => [call.direction, call.status, call.answered_by, call.duration_seconds]),
  ).toEqual([
    ["outbound", "busy", null, 0],
    ["inbound", "completed", "mobile", 30],
    ["inbound", "rejected", null, 0],
    ["inbound", "missed", null, 0],
    ["inbound", "completed", "user", 65],
  ]);
  // The contact is found by the number of the other party: `from` for inbound calls, `to` for the
  // outbound one.
  expect(new Set(found.map(({ contact_name }) => contact_name))).toEqual(new Set(["Ada"]));
  // The rejected call isn't counted as missed.
  expect(totals).toMatchObject({ total: 5, missed_total: 1, has_more: false });
  // One entry for each call, although there were more looks than calls.
  const entries = client.account.all("SELECT action FROM activity WHERE entity_type = 'call'");
  expect(entries).toHaveLength(5);
  // Only the missed call is news, not the rejected or answered ones.
  const news = await client.call("GET", "/notifications/since?calls=2027-03-01T09:00:00Z");
  expect(news.body).toMatchObject({ calls: [{ from: "Ada", left_message: 0 }] });
});

test("a voicemail plays without Twilio, by a link for a day, and is deleted there too", async () => {
  const { client, service, twilio, call, pass, calls } = await callShop();
  const { sid } = call({ from: "+266696687", duration: "40" });
  // Twilio is still working on the recording, so there is nothing to play yet.
  twilio.calls.recordings.push({ sid: "RE1", call_sid: sid, status: "processing", duration: "5" });
  await pass(MINUTE_MS);
  // The call is listed as a voicemail at once, but without a link. Its duration is that of the
  // message, 5, not of the call, 40. This caller's number is logged as null.
  expect((await calls("?voicemail=true")).calls).toMatchObject([
    { status: "voicemail", from_number: null, recording_url: null, duration_seconds: 5 },
  ]);
  Object.assign(twilio.calls.recordings[0] ?? {}, { status: "completed" });
  await pass(MINUTE_MS);
  const { calls: found, unread_voicemail_total } = await calls();
  expect(unread_voicemail_total).toBe(1);
  const { id, recording_url } = found[0] ?? { id: "", recording_url: "" };
  // Unicode doesn't split "Ł" into a letter and an accent, so dropping accents isn't enough for
  // "lodz" to find it.
  client.account.write((tx) => update(tx, "calls", id, { transcription_text: "I am in Łódź" }));
  expect((await calls("?search=lodz")).total).toBe(1);
  // Sent without a token: the link alone gives access, which is why it must expire.
  const fetched = () => service.service.fetch(new Request(`http://service${recording_url}.mp3`));
  expect(Buffer.from(await (await fetched()).bytes())).toEqual(silence(5));
  // Three days on, well past the link's single day.
  service.setTime(3 * 24 * 60 * MINUTE_MS);
  expect((await fetched()).status).toBe(410);

  await client.call("DELETE", `/calls/${id}`);
  // The recording at Twilio is deleted by a job, not within the request.
  await pass(MINUTE_MS);
  expect(twilio.calls.recordings).toEqual([]);
  expect((await calls()).total).toBe(0);
});

test("a voicemail waits on Home until somebody has played it or called back", async () => {
  const { client, service, app, twilio, call, leg, pass, calls } = await callShop();
  const waiting = async () => {
    const { body } = await client.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC");
    return body.caller_messages?.map(({ who }) => who);
  };
  // The calls come a minute apart, so that the newest is certain.
  for (const from of [ADA, "+14165550122", "+14165550133"]) {
    const call_sid = call({ from }).sid;
    const recording = { sid: `RE${from}`, call_sid, status: "completed", duration: "5" };
    twilio.calls.recordings.push(recording);
    await pass(MINUTE_MS);
  }
  await pass(MINUTE_MS);
  expect(await waiting()).toEqual(["(416) 555-0133", "(416) 555-0122", "(416) 555-0111"]);

  // The call from +14165550133. Fetching its recording is what counts as playing it.
  const [newest] = (await calls()).calls;
  const headers = { authorization: `Bearer ${client.token}` };
  const address = `http://service/calls/${newest?.id}/recording`;
  expect((await service.service.fetch(new Request(address, { headers }))).status).toBe(200);
  const own = leg({ from: app, to: "" });
  const party = { parent_call_sid: own.sid, from: OWN, direction: "outbound-dial" } as const;
  // Calling back counts even if nobody answers.
  leg({ ...party, to: ADA, status: "no-answer" });
  await pass(MINUTE_MS);
  // One was played and one called back, so only the call in between still waits.
  expect(await waiting()).toEqual(["(416) 555-0122"]);
});

test("a voicemail that Twilio never delivers becomes a task, because nobody can play it", async () => {
  const { client, twilio, call, pass } = await callShop();
  const { sid } = call({ from: ADA });
  // Stays at "processing" for the rest of the test.
  twilio.calls.recordings.push({ sid: "RE1", call_sid: sid, status: "processing", duration: "5" });
  const waiting = async () =>
    (await client.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body
      .caller_messages;
  await pass(MINUTE_MS);
  // Until the service gives up, the message is shown like any other.
  expect(await waiting()).toHaveLength(1);
  // Minute by minute, not in one leap, so that the service looks for the recording again and
  // again.
  for (let look = 0; look < 35; look++) await pass(MINUTE_MS);
  expect(await waiting()).toEqual([]);
  // Exactly one task, however many looks there were.
  expect(client.account.all("SELECT title FROM tasks")).toEqual([
    { title: "(416) 555-0111 left a voicemail that can't be played" },
  ]);
});

test("deleting a call deletes nothing but its recording, whatever address a backup contains", async () => {
  const { client, twilio, pass, calls } = await callShop();
  const { sid } = twilio.numbers.get(OWN) ?? {};
  // `recording_url` names the phone number itself, not a recording. A DELETE sent to that address
  // would take the number out of the user's Twilio account.
  const call = {
    id: "01900000-0000-7000-8000-000000000001",
    user_id: client.account.id,
    created_at: "2027-01-01T09:00:00.000Z",
    updated_at: "2027-01-01T09:00:00.000Z",
    call_sid: "CA1",
    direction: "inbound",
    status: "completed",
    started_at: "2027-01-01T09:00:00.000Z",
    recording_url: `/2010-04-01/Accounts/${twilio.login.account_sid}/IncomingPhoneNumbers/${sid}`,
  };
  const data = { schema_version: 2, tables: { calls: [call] } };
  await client.call("POST", "/backup/restore", { mode: "merge", data });
  expect((await client.call("DELETE", `/calls/${call.id}`)).status).toBe(200);
  // Gives the job that deletes recordings its chance. Without it, the last line would prove
  // nothing.
  await pass(MINUTE_MS);
  expect((await calls()).total).toBe(0);
  expect(twilio.numbers.has(OWN)).toBe(true);
});

test("on a new computer with a backup, calls that were missed since the backup are listed, too", async () => {
  const { service, client, twilio, call, pass } = await callShop();
  call();
  await pass(MINUTE_MS);
  const { body: data } = await client.call("GET", "/backup/export");
  // A day passes on each side of the second call, so it lies clearly after the backup and before
  // the new computer.
  service.setTime(24 * 60 * MINUTE_MS);
  call({ from: "+14165550144" });
  service.setTime(24 * 60 * MINUTE_MS);

  // A second service with a store of its own, but with the same Twilio.
  const later = testService({ env: twilio.env });
  // Its clock has to agree with the first one, since the age of calls decides what is fetched.
  later.setTime(service.service.now().toISOString());
  const computer = await later.signUp();
  const restored = { data, mode: "replace", password: "correct horse" };
  expect((await computer.call("POST", "/backup/restore", restored)).status).toBe(200);
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await computer.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  const { numbers } = (await computer.call<NumbersReply>("GET", "/twilio-numbers")).body;
  // Found by its phone number, as its id may be another one on this computer.
  const { id } = numbers.find(({ phone_number }) => phone_number === OWN) ?? {};
  await computer.call("POST", `/voice/numbers/${id}`, { enabled: true });
  later.setTime(MINUTE_MS);
  // `pass` belongs to the first service, so the jobs of this one are run directly.
  await later.service.tick();
  const { calls } = (await computer.call<CallsPage>("GET", "/calls")).body;
  // The newer call can only come from Twilio, as the backup was made before it. The older one is
  // in the backup and must not be listed twice.
  expect(calls.map(({ from_number }) => from_number)).toEqual(["+14165550144", ADA]);
});

test("after a missed call, a caller gets one text in twelve hours, soon or not at all", async () => {
  const { client, service, twilio, call, pass } = await callShop();
  await client.call("PUT", "/missed-call-text", {
    enabled: true,
    message: "{{business_name}} here",
  });
  // In a replacement string, JavaScript reads "$&" as the text that was matched. Inserted
  // carelessly, the name would bring "{{business_name}}" back into the text.
  await client.call("PATCH", "/invoice-settings", { business_name: "Shop $& Co" });
  await client.call("POST", "/sms-optouts", { phones: ["+14165550133"] });
  call();
  call({ from: "anonymous" });
  call({ from: "+14165550133" });
  call({ from: "+14165550144" }, { status: "completed", duration: "5" });
  await pass(MINUTE_MS);
  // Of the four callers, only ADA gets a text: one hides the number, one has opted out, and one
  // was answered.
  expect(twilio.texts).toMatchObject([{ from: OWN, to: ADA, body: "Shop $& Co here" }]);
  // The twelve hours have to hold across a restart, so they can't be kept in memory alone.
  service.restart();
  call();
  await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(1);
  // The computer was asleep.
  service.setTime(13 * 60 * MINUTE_MS);
  call({ from: "+14165550155" });
  // The call is noticed only after 20 minutes, too late for a text to make sense.
  await pass(20 * MINUTE_MS);
  expect(twilio.texts).toHaveLength(1);
  // More than twelve hours after her first text, ADA gets a second one.
  call();
  await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(2);
  // A call that was turned down gets a text just like one that nobody heard.
  call({ from: "+14165550188" }, { status: "busy" });
  await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(3);
  // After hundreds of calls, the numbers that they show may be anybody's.
  client.account.write((tx) => tx.run("UPDATE sending_counts SET count = 300"));
  // A caller who isn't a contact, so the count of 300 stops the text.
  call({ from: "+14165550166" });
  await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(3);
  // Customers still get a text.
  await client.call("POST", "/contacts", { first_name: "Ben", phone: "+14165550177" });
  call({ from: "+14165550177" });
  await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(4);
  // A text to a satellite phone costs many times more.
  client.account.write((tx) => tx.run("DELETE FROM sending_counts"));
  // The count is cleared first, so that only the kind of number can be what stops the text.
  call({ from: "+881612345678" });
  await pass(MINUTE_MS);
  expect(twilio.texts).toHaveLength(4);
});

test("callers get no text if somebody is talking or has talked with them", async () => {
  const { client, twilio, app, call, leg, pass } = await callShop();
  await client.call("PUT", "/missed-call-text", { enabled: true });
  const [back, again, other] = ["+14165550122", "+14165550133", "+14165550144"];
  // Missed, but the shop is on the phone with this caller by the time of the look.
  call({ from: back });
  const own = leg({ from: app, to: "", status: "in-progress" });
  const party = { parent_call_sid: own.sid, from: OWN, direction: "outbound-dial" } as const;
  leg({ ...party, to: back, status: "in-progress" });
  call({ from: again });
  // Missed at first, then answered on the second try.
  call({ from: again, duration: "20" }, { status: "completed", duration: "20" });
  call({ from: other });
  await pass(MINUTE_MS);
  expect(twilio.texts.map(({ to }) => to)).toEqual([other]);
});

test("if several contacts share a number, the call is with the one who was called", async () => {
  const { client, app, leg, pass, calls } = await callShop();
  const add = async (first_name: string) => {
    const made = await client.call("POST", "/contacts", { first_name, phone: ADA });
    return (made.body.contact as { id: string }).id;
  };
  // Added first, so simply taking the first contact with this number would give the wrong one.
  await add("Ada");
  const ben = await add("Ben");
  // The only place where Ben is named. The legs below carry just the number, which fits both
  // contacts.
  await client.call("POST", "/voice/prepare", { to: ADA, contact_id: ben });
  const own = leg({ from: app, to: "", duration: "9" });
  leg({ parent_call_sid: own.sid, from: OWN, to: ADA, direction: "outbound-dial" });
  await pass(MINUTE_MS);
  expect((await calls()).calls).toMatchObject([{ contact_id: ben }]);
});

test("the other party of one's own call can be put on hold, transferred, or hear a message", async () => {
  const { client, twilio, app, leg, pass } = await callShop();
  const { body: made } = await client.call<{ voicemail_drop: VoicemailDrop }>(
    "POST",
    "/voicemail-drops",
    { name: "Hello" },
  );
  const drop = made.voicemail_drop.id;
  const audio_b64 = silence(2).toString("base64");
  const upload = await client.call("POST", `/voicemail-drops/${drop}/upload`, { audio_b64 });
  // The upload says nothing about its length, so the duration is worked out from the sound itself.
  expect(upload.body).toMatchObject({ voicemail_drop: { has_audio: true, duration_ms: 2011 } });
  // Lets the sound be put where Twilio can play it, which the message further down relies on.
  await pass(0);

  const own = leg({ from: app, to: "", status: "in-progress" });
  const party = leg({
    parent_call_sid: own.sid,
    from: OWN,
    to: ADA,
    direction: "outbound-dial",
    status: "in-progress",
  });
  const ask = async (path: string, body: object) => (await client.call("POST", path, body)).body;
  // The latest instructions come first in the list.
  const lastTold = () => twilio.calls.newInstructions[0];
  // The app knows only its own leg, so the service has to find the other party's by its parent.
  // That is the leg that gets the instructions.
  const hold = await ask("/voice/calls/hold", { call_sid: own.sid });
  expect(lastTold()).toEqual({ sid: party.sid, instructions: expect.stringContaining("<Enqueue") });
  const state = await client.call("GET", `/voice/calls/hold/${hold.hold_id}`);
  expect(state.body).toEqual({ waiting: true });
  const held = async () => (await client.call("GET", "/voice/calls/hold")).body.held;
  // The id of a hold is the other party's call, so it can be found again without the app's leg.
  expect(await held()).toMatchObject([{ hold_id: party.sid, phone_number: ADA }]);
  // Back from hold, the party can be transferred.
  const back = leg({ from: app, to: `hold:${hold.hold_id}`, status: "in-progress" });
  expect(await held()).toEqual([]);
  // The new leg from the app has no child of its own. The party is found through the `hold:`
  // address that it called.
  const { transfer_id } = await ask("/voice/calls/transfer", {
    call_sid: back.sid,
    to: "416 555 0122",
  });
  // The person it was transferred to is rung from the party's leg, and doesn't pick up.
  leg({ parent_call_sid: party.sid, to: "+14165550122", status: "no-answer" });
  const transfer = await client.call("GET", `/voice/calls/transfer/${transfer_id}`);
  expect(transfer.body).toEqual({ state: "unanswered" });
  expect(lastTold()).toEqual({
    sid: party.sid,
    instructions: expect.stringContaining("+14165550122"),
  });
  // Names the app's leg as well, though the message is played to the other party.
  await ask("/voicemail-drops/drop-inflight", { drop_id: drop, parent_call_sid: own.sid });
  expect(lastTold()?.instructions).toMatch(/<Play>http:\/\/halvery-calls-[-\w]+\.test\/sounds\//);

  // The call of somebody else's app gets the same answer as one that doesn't exist, so the reply
  // doesn't tell them apart.
  const foreign = leg({ from: "client:somebody", status: "in-progress" });
  for (const call_sid of [foreign.sid, `CA${"0".repeat(32)}`]) {
    expect(await ask("/voice/calls/hold", { call_sid })).toMatchObject({ error: "NOT_FOUND" });
  }
  // Under way in the same Twilio account, but it has nothing to do with this app.
  const strange = leg({ from: "+14165550166", to: "+14165550177", status: "in-progress" });
  const { status } = await client.call("GET", `/voice/calls/hold/${strange.sid}`);
  expect(status).toBe(404);
});

test("with a public address, Twilio reports ended calls at once, and nobody else can", async () => {
  const publicUrl = "https://crm.shop.test";
  const { client, service, twilio, call, pass, calls } = await callShop({ publicUrl });
  call();
  const address = `${publicUrl}/twilio/${client.account.id}/calls`;
  // Signs as Twilio does: HMAC-SHA1 with the account's token over the address, followed by the
  // name and value of each field. The body must have the very same fields, here just `AccountSid`.
  const tell = (token: string) => {
    const signed = `${address}AccountSid${twilio.login.account_sid}`;
    const signature = createHmac("sha1", token).update(signed).digest("base64");
    return service.service.fetch(
      new Request(address, {
        method: "POST",
        body: new URLSearchParams({ AccountSid: twilio.login.account_sid }),
        headers: { "x-twilio-signature": signature },
      }),
    );
  };
  // Everything but the token is right, so it is the signature that is refused.
  expect((await tell("guessed")).status).toBe(403);
  expect((await tell(twilio.login.auth_token)).status).toBe(200);
  // Three seconds instead of the minute that other tests wait: the report brings the look forward.
  await pass(3_000);
  expect((await calls()).total).toBe(1);
});
