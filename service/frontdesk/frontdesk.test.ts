import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { DashboardFigures } from "../../domain/api/dashboard.ts";
import type { FrontdeskModeSettings } from "../../domain/api/frontdesk.ts";
import type { CallsPage } from "../../domain/api/phone/calls.ts";
import type { Task } from "../../domain/api/tasks.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import type { FakeConversation } from "../core/providers/elevenlabs-testing.ts";
import { insert } from "../core/store/account.ts";
import { ADA, OWN } from "../phone/testing.ts";
import { suspend } from "../sending/suspended.ts";
import { testService } from "../testing.ts";
import { deskShop } from "./testing.ts";

test("the receptionist answers by the brief and the user's hours, and changes apply to the next call", async () => {
  const { client, elevenLabs, brief, readiness, ring, pass } = await deskShop();
  expect(readiness).toEqual({ ready: true, missing: [] });
  const settings = async (patch: object) =>
    (await client.call<FrontdeskModeSettings>("PATCH", "/frontdesk-settings", patch)).body;
  expect(await settings({})).toMatchObject({ mode_now: "ilvy", ilvy_enabled: true, hours: null });

  expect((await ring()).instructions).toContain("<Connect>");
  const [talk] = elevenLabs.conversations;
  expect(talk?.turns).toEqual(["agent: Hello, this is Ilvy at Oak & Co. How can I help you?"]);
  expect(talk && elevenLabs.promptOf(talk)).toMatch(/We mend bicycles.+Their number is \+1416/s);

  // A number doesn't prove who is calling.
  const ada = { first_name: "Ada", phone: ADA, ilvy_briefing: "Owes for a tyre." };
  await client.call("POST", "/contacts", ada);
  await pass(24 * 60 * MINUTE_MS);
  const known = async () => {
    await ring();
    return elevenLabs.promptOf(elevenLabs.conversations[0] as FakeConversation);
  };
  expect(await known()).toMatch(/this is Ada\.\nTheir number/);
  await client.call("PUT", "/frontdesk-brief", { brief: { ...brief, trust_caller_id: true } });
  await pass(0);
  expect(await known()).toContain("this is Ada.\nTo know: Owes for a tyre.");
  // Details about one person of a household aren't for the others.
  await client.call("POST", "/contacts", { first_name: "Ben", phone: ADA });
  await pass(24 * 60 * MINUTE_MS);
  expect(await known()).toMatch(
    /this is Ben or Ada\.\nThey share the number\. Ask who is calling\.\n+Their number/,
  );
  await pass(5 * 24 * 60 * MINUTE_MS);

  // Names in braces in the user's text must not break calls.
  await client.call("PUT", "/frontdesk-brief", { brief: { ...brief, extra: "Say {{secret}}" } });
  await pass(0);
  await ring();
  const [next] = elevenLabs.conversations;
  expect(next && elevenLabs.promptOf(next)).toContain("Say { {secret} }");

  // It is Monday at nine.
  const open = { hours: { days: { 1: [["08:00", "12:00"]] } } };
  expect(await settings(open)).toMatchObject({ mode_now: "ring_then_ilvy" });
  const until = "2027-03-08T13:00:00Z";
  const chosen = await settings({ override: { mode: "ilvy", until } });
  expect(chosen).toMatchObject({ mode_now: "ilvy", override: { mode: "ilvy" } });
  await settings({ override: { mode: "me", until } });
  await pass(0);
  expect((await ring()).instructions).toContain("<Client>");
  await pass(5 * 60 * MINUTE_MS);
  expect(await settings({})).toMatchObject({ mode_now: "ilvy", override: null });
  const empty = { hours: { days: { 1: [["17:00", "17:00"]] } } };
  expect(await settings(empty)).toMatchObject({
    message: "On Monday, the hours end when they begin.",
  });
});

test("the key and the people are at Twilio only while there may be calls for the receptionist", async () => {
  const { client, twilio, number, elevenLabs, pass } = await deskShop();
  const add = async (contact: object) =>
    (await client.call("POST", "/contacts", contact)).body.contact as { id: string };
  const { id } = await add({ first_name: "Ada", phone: ADA });
  await add({ phone: "+14165550122", ilvy_briefing: "Nobody knows the name." });
  await pass(24 * 60 * MINUTE_MS);
  const atTwilio = () => [
    Object.keys(JSON.parse(twilio.calls.files["/people.json"] ?? "{}")),
    "RECEPTIONIST" in twilio.calls.variables,
  ];
  expect(atTwilio()).toEqual([["4165550111"], true]);
  await client.call("PATCH", `/twilio-numbers/${number}`, { ilvy_answers_inbound: false });
  await pass(24 * 60 * MINUTE_MS);
  expect(atTwilio()).toEqual([[], false]);

  const { call_sid = "" } = (await client.call("POST", "/voice/outbound", { contact_id: id })).body;
  const { url = "" } = twilio.calls.legs.find(({ sid }) => sid === call_sid) ?? {};
  const about = Object.fromEntries(new URL(url).searchParams);
  await twilio.calls.answer({ ...about, From: OWN, To: ADA, CallSid: String(call_sid) });
  expect(elevenLabs.conversations).toHaveLength(1);
  await pass(24 * 60 * MINUTE_MS + 10 * MINUTE_MS);
  expect(atTwilio()).toEqual([[], false]);
});

test("callers are told of a moved appointment within 15 minutes, without a deployment for each change", async () => {
  const { client, twilio, pass } = await deskShop();
  const made = await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const contact_id = (made.body.contact as { id: string }).id;
  const due = (due_at: string) =>
    client.account.write((tx) => {
      tx.run("DELETE FROM tasks");
      insert(tx, "tasks", { title: "Fitting", kind: "meeting", contact_id, due_at });
    });
  due("2027-03-02T15:00:00Z");
  await pass(15 * MINUTE_MS);
  const known = () => twilio.calls.files["/people.json"] ?? "";
  expect(known()).toContain("Next appointment: Fitting, Tuesday, March 2, 2027");
  const { deployed } = twilio.calls;
  for (const day of [3, 4]) {
    due(`2027-03-0${day}T15:00:00Z`);
    await pass(5 * MINUTE_MS);
  }
  expect(twilio.calls.deployed).toBe(deployed);
  await pass(5 * MINUTE_MS);
  expect(known()).toContain("Thursday, March 4");
  expect(twilio.calls.deployed).toBe(deployed + 1);
  await client.call("DELETE", `/contacts/${contact_id}`);
  await pass(15 * MINUTE_MS);
  expect(known()).toBe("{}");
});

test("switching the receptionist off without a network says that she goes on until there is one", async () => {
  const { client, twilio, number, ring, pass } = await deskShop();
  const turn = async (ilvy_answers_inbound: boolean) =>
    (await client.call("PATCH", `/twilio-numbers/${number}`, { ilvy_answers_inbound })).body;
  const waiting = async () =>
    (await client.call("GET", "/frontdesk-settings")).body.waiting_because;
  expect((await turn(true)).waiting_because).toBe(null);
  twilio.state = "away";
  expect((await turn(false)).waiting_because).toContain("once there is a network");
  const until = "2027-03-01T13:00:00Z";
  const chosen = { override: { mode: "me", until } };
  expect((await client.call("PATCH", "/frontdesk-settings", chosen)).body).toMatchObject({
    waiting_because: expect.stringContaining("as before"),
  });
  expect(await waiting()).toContain("once there is a network");
  expect((await ring()).instructions).toContain("<Connect>");
  twilio.state = "there";
  await pass(5 * MINUTE_MS);
  expect(await waiting()).toBe(null);
  expect((await ring()).instructions).toContain("<Client>");
});

test("a call with the receptionist is shown while it goes on, logged like any other, and followed up once", async () => {
  const { client, service, elevenLabs, ring, hangUp, pass, log, calls } = await deskShop();
  const made = await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const contact_id = (made.body.contact as { id: string }).id;
  const rule = { action_type: "create_task", delay_hours: 2, enabled: true, playbook_key: null };
  const ask = (outcome: string, action_body: string) =>
    client.call("PUT", "/followup-rules", { ...rule, outcome, action_body });
  await ask("callback", "Draft");
  await ask("callback", "Call back");
  await ask("booked", "Confirm");

  const { sid } = await ring();
  service.setTime(5_000);
  elevenLabs.conversations[0]?.turns.push("user: Is my bicycle ready?");
  const active = await client.call("GET", "/ai-calls/active");
  expect(active.body.calls).toMatchObject([
    { call_sid: sid, contact_name: "Ada", terminal_status: "in_progress", ended_at: null },
  ]);
  const live = await client.call("GET", `/voice/live-transcript/${sid}`);
  expect(live.body.turns).toContainEqual({ role: "user", text: "Is my bicycle ready?" });
  expect(await log()).toEqual([]);

  hangUp({ outcome: "callback", next_steps: "Call Ada", urgent: true });
  await pass(MINUTE_MS);
  service.restart();
  await pass(MINUTE_MS);
  await pass(MINUTE_MS);
  const [call] = await log();
  expect(call).toMatchObject({
    contact_id,
    terminal_status: "completed",
    summary_outcome: "callback",
    summary_next_steps: "Call Ada",
    duration_sec: 40,
    retail_cents: 12,
    has_recording: true,
  });
  const { tasks } = (await client.call<{ tasks: Task[] }>("GET", "/tasks")).body;
  expect(tasks.map(({ title }) => title).sort()).toEqual([
    "Call back",
    "Urgent: call back within the hour",
  ]);
  const waiting = async () =>
    (await client.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body
      .caller_messages;
  expect(await waiting()).toMatchObject([{ kind: "ilvy", id: call?.id, who: "Ada" }]);
  await client.call("GET", `/ai-calls/${call?.id}`);
  expect(await waiting()).toEqual([]);
  const recording = await service.service.fetch(
    new Request(`http://service/ai-calls/${call?.id}/recording`, {
      headers: { authorization: `Bearer ${client.token}` },
    }),
  );
  expect(await recording.text()).toBe("ID3 of a talk");
  expect((await calls()).calls satisfies CallsPage["calls"]).toMatchObject([
    {
      call_sid: sid,
      status: "completed",
      answered_by: "receptionist",
      duration_seconds: 40,
      recording_url: expect.any(String),
      transcription_text: expect.stringContaining("Caller: Is my bicycle ready?"),
    },
  ]);
  expect((await client.call("GET", "/ai-calls/stats")).body).toMatchObject({
    today: { calls: 1, total_cents: 12, avg_seconds: 40 },
  });

  // The caller hangs up before the receptionist is on the line.
  await ring("+14165550144");
  hangUp({}, "initiated");
  await pass(MINUTE_MS);
  expect(await log()).toHaveLength(1);
  expect((await calls()).calls[0]).toMatchObject({ status: "missed", answered_by: null });
});

test.each([
  ["on a company's service", false, "calls back within the hour"],
  ["on a computer that may be off", true, "don't promise when"],
])(
  "the owner gets an email and a text about an urgent call, and callers are promised what can be kept, %s",
  async (_, ownComputer, promise) => {
    const shop = await deskShop({ ownComputer });
    const { client, service, twilio, elevenLabs, brief, ring, hangUp, pass } = shop;
    await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
    await client.call("PUT", "/frontdesk-brief", {
      brief: { ...brief, fallback_phone: "416 555 0122" },
    });
    await pass(0);
    await ring();
    expect(elevenLabs.promptOf(elevenLabs.conversations[0] as FakeConversation)).toContain(promise);
    hangUp({ outcome: "message_taken", next_steps: "Shut the valve", urgent: true });
    await pass(MINUTE_MS);
    await pass(MINUTE_MS);
    expect(twilio.texts).toMatchObject([
      {
        to: "+14165550122",
        body: expect.stringMatching(
          /^Urgent call from Ada, \(416\) 555-0111, Monday.+Shut the valve/,
        ),
      },
    ]);
    const outbox = join(service.service.dataDir, "outbox");
    const mails = readdirSync(outbox).map((name) => readFileSync(join(outbox, name), "utf8"));
    expect(mails.join()).toContain("Subject: Urgent call from Ada");
  },
);

test("somebody who keeps calling and claims to be urgent doesn't hide other callers from the owner", async () => {
  const { client, twilio, brief, ring, hangUp, pass } = await deskShop();
  await client.call("PUT", "/frontdesk-brief", {
    brief: { ...brief, fallback_phone: "416 555 0122" },
  });
  for (const from of [...Array(12).fill(ADA), "+14165550144"]) {
    await ring(from);
    hangUp({ urgent: true });
    await pass(MINUTE_MS);
  }
  const callers = twilio.texts.map(({ body }) => /555-0\d+/.exec(body)?.[0]);
  expect(callers.toSorted()).toEqual([...Array(3).fill("555-0111"), "555-0144"]);
});

test("the agent calls contacts, and the log shows who talked, who didn't pick up and whose voicemail it was", async () => {
  const { client, twilio, elevenLabs, hangUp, pass, log } = await deskShop();
  const contact = { first_name: "Ada", phone: ADA, ilvy_briefing: "Her bicycle is ready." };
  const made = await client.call("POST", "/contacts", contact);
  const contact_id = (made.body.contact as { id: string }).id;
  const call = async () => {
    await pass(MINUTE_MS);
    const { body } = await client.call("POST", "/voice/outbound", { contact_id });
    const leg = twilio.calls.legs.find(({ sid }) => sid === body.call_sid);
    if (!leg) throw new Error(`Nothing rings: ${body.message}`);
    Object.assign(leg, { status: "in-progress" });
    const { searchParams } = new URL(leg.url ?? "");
    const event = { ...Object.fromEntries(searchParams), From: OWN, To: ADA, CallSid: leg.sid };
    return {
      leg,
      pickUp(AnsweredBy: string) {
        leg.answered_by = AnsweredBy;
        return twilio.calls.answer({ ...event, AnsweredBy });
      },
    };
  };

  const talked = await call();
  expect(await talked.pickUp("human")).toContain("<Connect>");
  const [talk] = elevenLabs.conversations;
  expect(talk?.turns).toEqual(["agent: Hello Ada, this is Ilvy from Oak & Co."]);
  expect(talk && elevenLabs.promptOf(talk)).toContain("Her bicycle is ready.");
  hangUp({ outcome: "confirmed" });
  const machine = await call();
  expect(await machine.pickUp("machine_end_beep")).toContain("<Hangup/>");
  Object.assign(machine.leg, { status: "completed" });
  Object.assign((await call()).leg, { status: "no-answer", duration: "0" });
  // ElevenLabs stops taking calls while the phone rings.
  const cutShort = await call();
  elevenLabs.state = "empty";
  expect(await cutShort.pickUp("unknown")).toMatch(/<Say>Hello Ada.+ I'm sorry.+<Hangup/);
  elevenLabs.state = "there";
  Object.assign(cutShort.leg, { status: "completed" });
  const ended = await call();
  const path = `/ai-calls/${ended.leg.sid}/end`;
  expect((await client.call("POST", path)).body).toMatchObject({ ok: true });
  expect(ended.leg.status).toBe("completed");
  await pass(MINUTE_MS);
  await pass(MINUTE_MS);
  expect(
    (await log()).map(({ terminal_status, summary_outcome }) => [terminal_status, summary_outcome]),
  ).toEqual([
    ["ended_by_user", "other"],
    ["failed", "error"],
    ["no-answer", "no_answer"],
    ["voicemail", "voicemail"],
    ["completed", "confirmed"],
  ]);

  client.account.write((tx) => suspend(tx, ["call"]));
  const refused = await client.call("POST", "/voice/outbound", { contact_id });
  expect(refused.body).toMatchObject({ error: "SUSPENDED" });
});

test("without credit at ElevenLabs the agent calls nobody, callers ring the user, and Home says why", async () => {
  const { client, twilio, elevenLabs, ring, pass } = await deskShop();
  const made = await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const contact_id = (made.body.contact as { id: string }).id;
  const stopped = async () =>
    (await client.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  elevenLabs.state = "empty";
  await pass(15 * MINUTE_MS);
  expect(await stopped()).toMatchObject([
    { what: "Ilvy takes no calls", why: expect.stringContaining("no credit left") },
  ]);
  expect((await ring()).instructions).toContain("<Client>");
  const refused = await client.call("POST", "/voice/outbound", { contact_id });
  expect(refused.body).toMatchObject({ error: "INSUFFICIENT_CREDIT" });
  expect(twilio.calls.legs.filter(({ to }) => to === ADA)).toEqual([]);
  const ready = async () => (await client.call("GET", "/ai-calls/preflight")).body;
  expect(await ready()).toMatchObject({
    ready: false,
    missing: [expect.stringContaining("no credit left")],
  });

  elevenLabs.state = "there";
  await pass(MINUTE_MS);
  expect(await stopped()).toEqual([]);
  await pass(MINUTE_MS);
  expect((await ring()).instructions).toContain("<Connect>");
  elevenLabs.state = "away";
  expect(await ready()).toMatchObject({ missing: [expect.stringContaining("can't be reached")] });
  elevenLabs.state = "there";
  expect(await ready()).toEqual({ ready: true, missing: [] });
  // Tests of the agent leave no conversations behind.
  expect(elevenLabs.conversations).toHaveLength(1);
});

test("an agent that was deleted at ElevenLabs is created again", async () => {
  const { client, elevenLabs, ring, pass } = await deskShop();
  elevenLabs.agents.clear();
  await pass(15 * MINUTE_MS);
  await pass(MINUTE_MS);
  expect((await ring()).instructions).toContain("<Connect>");
  elevenLabs.agents.clear();
  const { body } = await client.call("GET", "/ai-calls/preflight");
  expect([body.ready, elevenLabs.agents.size]).toEqual([true, 1]);
});

test("the receptionist's own number is bought, rings the cell phone when she is off, and is released at Twilio", async () => {
  const { client, twilio, brief, pass } = await deskShop();
  const found = await client.call("GET", "/frontdesk-number/find?country=CA&area_code=416");
  const [candidate] = found.body.candidates as { phone_number: string }[];
  const phone_number = candidate?.phone_number ?? "";
  const taken = await client.call("POST", "/frontdesk-number", { country: "CA", phone_number });
  expect(taken.body).toMatchObject({ number: { phone_number, ilvy_answers_inbound: 1 } });
  await client.call("PUT", "/frontdesk-brief", {
    brief: { ...brief, fallback_phone: "416 555 0122" },
  });
  await pass(0);
  const ring = () => twilio.calls.answer({ From: ADA, To: phone_number, CallSid: "CA1" });
  expect(twilio.numbers.get(phone_number)?.voice_url).toContain("/calls");
  expect(await ring()).toContain("<Connect>");
  await client.call("DELETE", "/frontdesk-account");
  await pass(0);
  expect(await ring()).toContain("<Number>+14165550122</Number>");

  const again = await client.call("POST", "/frontdesk-number", { country: "CA", phone_number });
  expect(again.body).toMatchObject({ error: "CONFLICT" });
  const released = await client.call("DELETE", "/frontdesk-number");
  expect(released.body).toMatchObject({ number: null, can_provision: true });
  expect(twilio.numbers.has(phone_number)).toBe(false);
});

test("once a cap is reached, calls ring the user until the next day, also while no computer is on", async () => {
  const { client, service, elevenLabs, ring, hangUp, pass } = await deskShop();
  await ring();
  hangUp({});
  await pass(MINUTE_MS);
  expect((await ring()).instructions).toContain("<Connect>");
  // This is above the default cap.
  client.account.write((tx) => tx.run("UPDATE ai_calls SET cost_cents = 1000"));
  await pass(MINUTE_MS);
  expect((await ring()).instructions).toContain("<Client>");
  const mode = async () =>
    (await client.call<FrontdeskModeSettings>("GET", "/frontdesk-settings")).body;
  expect(await mode()).toMatchObject({
    mode_now: "ring_then_voicemail",
    off_because: expect.stringContaining("spending cap"),
  });
  service.setTime(24 * 60 * MINUTE_MS);
  expect((await ring()).instructions).toContain("<Connect>");
  service.setTime(-24 * 60 * MINUTE_MS);

  const caps = { daily_spend_cap_cents: 2_000, before: { daily_spend_cap_cents: 1_000 } };
  const saved = await client.call("PUT", "/frontdesk-spending", {
    ...caps,
    monthly_spend_cap_cents: 10_000,
  });
  expect(saved.body).toMatchObject({ today_cents: 1_000, off_until: null });
  await pass(0);
  expect((await ring()).instructions).toContain("<Connect>");
  expect(await mode()).toMatchObject({ mode_now: "ilvy", off_because: null });
  expect(elevenLabs.agents.size).toBe(1);
});

test("a conversation without a price counts by its length", async () => {
  const { client, elevenLabs, ring, hangUp, pass } = await deskShop();
  await ring();
  hangUp({}, "failed");
  Object.assign(elevenLabs.conversations[0] ?? {}, { seconds: 5_400 });
  await pass(MINUTE_MS);
  const { body } = await client.call("GET", "/frontdesk-spending");
  expect(body).toMatchObject({ today_cents: 1_080, off_until: expect.any(String) });
  await pass(MINUTE_MS);
  expect((await ring()).instructions).toContain("<Client>");
});

test("a cap also applies during a night and a month in which the computer is off", async () => {
  const { client, service, elevenLabs, ring, hangUp, pass } = await deskShop();
  await client.call("PUT", "/frontdesk-spending", {
    daily_spend_cap_cents: 1_000,
    monthly_spend_cap_cents: 1_500,
  });
  await pass(0);
  /** Returns how many calls of half an hour the receptionist takes one after another. */
  const taken = async () => {
    for (let count = 0; ; count++) {
      if (!(await ring()).instructions.includes("<Connect>")) return count;
      hangUp({});
      Object.assign(elevenLabs.conversations[0] ?? {}, { seconds: 1_800 });
      service.setTime(30 * MINUTE_MS);
    }
  };
  // At 12 cents a minute, until a call costs more than is left.
  expect(await taken()).toBe(3);
  service.setTime(24 * 60 * MINUTE_MS);
  expect(await taken()).toBe(2);
  service.setTime(24 * 60 * MINUTE_MS);
  expect(await taken()).toBe(0);
  service.setTime(30 * 24 * 60 * MINUTE_MS);
  expect(await taken()).toBe(3);
});

test("without accounts no call is made, and each error says what to connect", async () => {
  const service = testService();
  const { call } = await service.signUp();
  const made = await call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const contact_id = (made.body.contact as { id: string }).id;
  const words = async (method: string, path: string, body?: object) =>
    (await call(method, path, body)).body.message;
  expect(await words("POST", "/voice/outbound", { contact_id })).toMatch(/ElevenLabs account/);
  expect(await words("GET", "/frontdesk-number/find")).toMatch(/Twilio account/);
  expect(await words("POST", "/ilvy-config/organize", { raw_text: "We bake" })).toMatch(/language/);
  expect((await call("GET", "/frontdesk-number")).body).toMatchObject({
    can_provision: false,
    problem: expect.stringMatching(/Twilio account/),
  });
  expect((await call("GET", "/frontdesk-settings")).body).toMatchObject({
    mode_now: "ring_then_voicemail",
    ilvy_enabled: false,
  });
  expect((await call("GET", "/ai-calls/active")).body).toEqual({ calls: [] });

  const { elevenLabs, client } = await deskShop();
  const refused = await client.call("PUT", "/frontdesk-account", { key: "stolen" });
  expect(refused.body).toMatchObject({ error: "ELEVENLABS_REFUSED" });
  expect((await client.call("GET", "/frontdesk-account")).body).toMatchObject({ connected: true });
  expect(elevenLabs.agents.size).toBe(1);
});

test("calls are logged even if ElevenLabs doesn't answer, and the receptionist's with their whole length", async () => {
  const { elevenLabs, call, ring, hangUp, client, pass, calls } = await deskShop();
  const newest = async () => (await calls()).calls[0];
  const { sid } = await ring();
  await pass(MINUTE_MS);
  await client.call("GET", "/ai-calls/active");
  await pass(4 * MINUTE_MS);
  hangUp({ outcome: "resolved" });
  Object.assign(elevenLabs.conversations[0] ?? {}, { seconds: 300 });
  await pass(MINUTE_MS);
  expect(await newest()).toMatchObject({
    call_sid: sid,
    status: "completed",
    answered_by: "receptionist",
    duration_seconds: 300,
  });

  elevenLabs.state = "refused";
  const { sid: missed } = call();
  await pass(MINUTE_MS);
  expect(await newest()).toMatchObject({ call_sid: missed, status: "missed", answered_by: null });

  // The receptionist may have taken this call.
  elevenLabs.state = "away";
  const { sid: unsure } = call();
  await pass(MINUTE_MS);
  expect(await newest()).toMatchObject({ call_sid: missed });
  await pass(3 * MINUTE_MS);
  expect(await newest()).toMatchObject({ call_sid: unsure, status: "missed" });
});

test("if a household shares a number, follow-ups are for whoever gave a name, or for nobody", async () => {
  const { client, ring, hangUp, pass, calls } = await deskShop();
  for (const first_name of ["Ada", "Ben"]) {
    await client.call("POST", "/contacts", { first_name, last_name: "Reyes", phone: ADA });
  }
  const rule = { action_type: "create_task", action_body: "Call back", delay_hours: 0 };
  const fields = { ...rule, outcome: "callback", enabled: true, playbook_key: null };
  await client.call("PUT", "/followup-rules", fields);
  const names = async (caller: string) => {
    await ring();
    hangUp({ outcome: "callback", caller });
    await pass(MINUTE_MS);
    const [task] = client.account.all<{ title: string; contact_id: string | null }>(
      "SELECT title, contact_id FROM tasks ORDER BY rowid DESC LIMIT 1",
    );
    const { contact_name, contact_id } = (await calls()).calls[0] ?? {};
    expect(contact_id).toBe(task?.contact_id);
    return [contact_name, task?.title];
  };
  expect(await names("ben")).toEqual(["Ben Reyes", "Call back"]);
  expect(await names("Mrs. Reyes")).toEqual(["", "Call back ((416) 555-0111)"]);
});

test("a call that is deleted from the log leaves no recording or transcript anywhere", async () => {
  const { client, twilio, elevenLabs, ring, hangUp, pass, log, call, calls } = await deskShop();
  await ring();
  hangUp({ outcome: "resolved" });
  await pass(MINUTE_MS);
  const remove = async () => {
    const [newest] = (await calls()).calls;
    expect((await client.call("DELETE", `/calls/${newest?.id}`)).status).toBe(200);
  };
  await remove();
  expect(await log()).toEqual([]);
  await pass(MINUTE_MS);
  expect(elevenLabs.conversations).toEqual([]);

  // The recording is ready only after the call was deleted.
  const { sid } = call({ duration: "5" });
  twilio.calls.recordings = [{ sid: "RE1", call_sid: sid, status: "processing", duration: "5" }];
  await pass(MINUTE_MS);
  await remove();
  Object.assign(twilio.calls.recordings[0] ?? {}, { status: "completed" });
  await pass(MINUTE_MS);
  expect(twilio.calls.recordings).toEqual([]);
});

test("a conversation that arrives after its call was deleted is deleted too", async () => {
  const { client, elevenLabs, ring, hangUp, pass, log, calls } = await deskShop();
  await ring();
  hangUp({ outcome: "resolved" });
  elevenLabs.state = "away";
  await pass(4 * MINUTE_MS);
  await client.call("DELETE", `/calls/${(await calls()).calls[0]?.id}`);
  elevenLabs.state = "there";
  await pass(MINUTE_MS);
  expect(await log()).toEqual([]);
  expect(elevenLabs.conversations).toEqual([]);
});

test("after a restore, calls and texts since the backup come back, and nobody is notified twice", async () => {
  const { client, twilio, brief, ring, hangUp, pass, log, call, calls } = await deskShop();
  await client.call("PUT", "/frontdesk-brief", {
    brief: { ...brief, fallback_phone: "416 555 0122" },
  });
  const data = (await client.call("GET", "/backup/export")).body;
  await pass(8 * 60 * MINUTE_MS);
  await ring();
  hangUp({ outcome: "message_taken", next_steps: "Call Ada", urgent: true });
  call({ status: "completed", from: "+14165550144" });
  twilio.receive(ADA, "Are you open?");
  const state = async () => ({
    talks: (await log()).map(({ summary_next_steps }) => summary_next_steps),
    calls: (await calls()).calls
      .map(({ answered_by, transcription_text: text }) => [answered_by, text?.slice(0, 12)])
      .toSorted(),
    texts: client.account.all("SELECT body FROM sms_messages WHERE direction = 'inbound'"),
    tasks: client.account.all("SELECT title FROM tasks WHERE deleted_at IS NULL"),
  });
  for (let n = 0; n < 3; n++) await pass(MINUTE_MS);
  const before = await state();
  expect(before).toMatchObject({
    talks: ["Call Ada"],
    texts: [{ body: "Are you open?" }],
    tasks: [{ title: expect.stringContaining("Urgent: call back") }],
  });
  expect(before.calls).toEqual([
    [null, undefined],
    ["receptionist", "Ilvy: Hello,"],
  ]);

  await pass(20 * 60 * MINUTE_MS);
  const request = { data, mode: "replace", password: "correct horse" };
  expect((await client.call("POST", "/backup/restore", request)).status).toBe(200);
  for (let n = 0; n < 3; n++) await pass(MINUTE_MS);
  expect(await state()).toEqual(before);
  expect(twilio.texts.filter(({ to }) => to === "+14165550122")).toHaveLength(1);
});

test("a conversation that ElevenLabs summarizes only the next day is still followed up", async () => {
  const { elevenLabs, ring, hangUp, pass, log } = await deskShop();
  await ring();
  hangUp({ outcome: "callback" }, "processing");
  await pass(MINUTE_MS);
  await pass(20 * 60 * MINUTE_MS);
  expect(await log()).toMatchObject([{ summary_outcome: null }]);
  Object.assign(elevenLabs.conversations[0] ?? {}, { status: "done" });
  await pass(MINUTE_MS);
  expect(await log()).toMatchObject([{ summary_outcome: "callback" }]);
});

test("if a contact is merged during a call by the agent, the call is with the kept contact", async () => {
  const { client, twilio, pass, calls } = await deskShop();
  const add = async (phone: string) =>
    (await client.call<{ contact: { id: string } }>("POST", "/contacts", { phone })).body.contact
      .id;
  const contact_id = await add(ADA);
  const keep_id = await add("+14165550112");
  await client.call("POST", "/voice/outbound", { contact_id });
  await client.call("POST", "/contacts/merge", { keep_id, merge_ids: [contact_id] });
  Object.assign(twilio.calls.legs[0] ?? {}, { status: "no-answer", duration: "0" });
  await pass(MINUTE_MS);
  expect((await calls()).calls).toMatchObject([{ contact_id: keep_id }]);
});

test("a call by the agent is followed even if Twilio's reply is lost and the key is refused since", async () => {
  const { client, twilio, elevenLabs, pass, log } = await deskShop();
  const made = await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const contact_id = (made.body.contact as { id: string }).id;
  twilio.next = "break";
  const { body } = await client.call("POST", "/voice/outbound", { contact_id });
  const [leg] = twilio.calls.legs;
  expect(body.call_sid).toBe(leg?.sid);
  Object.assign(leg ?? {}, { status: "no-answer", duration: "0" });
  elevenLabs.state = "refused";
  await pass(MINUTE_MS);
  expect(await log()).toMatchObject([{ contact_id, terminal_status: "no-answer" }]);
});

test("a conversation from right before the disconnection isn't logged as a missed call", async () => {
  const { client, service, ring, hangUp, pass, calls, log } = await deskShop();
  await ring();
  service.setTime(40_000);
  hangUp({ outcome: "callback" });
  await client.call("DELETE", "/frontdesk-account");
  await pass(MINUTE_MS);
  expect(await log()).toMatchObject([{ summary_outcome: "callback" }]);
  expect((await calls()).calls).toMatchObject([{ answered_by: "receptionist" }]);
});
