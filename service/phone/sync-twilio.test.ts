import { expect, test } from "vitest";
import type { ConnectedAccount, NumbersReply, TwilioBalance } from "../../domain/api/phone.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { insert } from "../core/store/account.ts";
import { deskShop } from "../frontdesk/testing.ts";
import type { Client } from "../testing.ts";
import { syncSoon } from "./numbers.ts";
import { ADA, callShop, OWN } from "./testing.ts";

const OLD = "https://old.test/voice";

const numberOf = async ({ call }: Client) => {
  const { numbers } = (await call<NumbersReply>("GET", "/twilio-numbers")).body;
  return numbers.find(({ phone_number }) => phone_number === OWN);
};

test("if calls are switched off while Twilio is away, they later go to their former address", async () => {
  const { client, twilio, number, pass } = await callShop();
  twilio.state = "away";
  const { body } = await client.call("POST", `/voice/numbers/${number}`, { enabled: false });
  expect(body.webhookError).toContain("Twilio");
  twilio.state = "there";
  await pass(15 * MINUTE_MS);
  expect(twilio.numbers.get(OWN)?.voice_url).toBe(OLD);
});

test("a number that is disconnected while Twilio is away gets its former addresses back later", async () => {
  const { client, twilio, number, pass } = await callShop();
  twilio.state = "away";
  expect((await client.call("POST", `/twilio-numbers/${number}/release`)).status).toBe(200);
  expect(twilio.numbers.get(OWN)?.voice_url).not.toBe(OLD);
  await pass(MINUTE_MS);
  twilio.state = "there";
  await pass(15 * MINUTE_MS);
  expect(twilio.numbers.get(OWN)?.voice_url).toBe(OLD);
});

test("what somebody deletes at Twilio is created again, and the user is told of a changed address", async () => {
  const { client, twilio, pass, number, call, calls } = await callShop();
  const { account_sid: sid, auth_token } = twilio.login;
  const headers = { authorization: `Basic ${btoa(`${sid}:${auth_token}`)}` };
  const services = `${twilio.env.TWILIO_URL}/v1/Services`;
  const {
    services: [hosting],
  } = JSON.parse(await (await fetch(services, { headers })).text());
  await fetch(`${services}/${hosting.sid}`, { method: "DELETE", headers });
  call();
  await pass(15 * MINUTE_MS);
  expect((await calls()).total).toBe(1);
  expect(await twilio.calls.answer({ From: ADA, To: OWN })).toContain("<Client>");
  delete twilio.calls.variables.ACCOUNT;
  await pass(15 * MINUTE_MS);
  expect(await twilio.calls.answer({ From: ADA, To: OWN })).toContain("<Client>");

  const other = "https://switchboard.test/";
  Object.assign(twilio.numbers.get(OWN) ?? {}, { voice_url: other });
  await pass(15 * MINUTE_MS);
  expect(twilio.numbers.get(OWN)?.voice_url).toBe(other);
  expect((await numberOf(client))?.problem).toContain("answered elsewhere");
  await client.call("POST", "/voice/configure-number", { twilio_number_id: number });
  expect((await numberOf(client))?.problem).toBeNull();
  // The changed address is now the former one.
  await client.call("POST", "/twilio-numbers/disconnect");
  expect(twilio.numbers.get(OWN)?.voice_url).toBe(other);
});

test("a new computer takes over the calls when its user says so, and the old one accepts that", async () => {
  const { service, client: old, twilio, pass } = await callShop();
  const next = await service.signUp();
  // As after a restore.
  service.service.directory.run("DELETE FROM phone_numbers");
  next.account.write((tx) =>
    insert(tx, "twilio_numbers", { phone_number: OWN, voice_enabled: 1, is_default: 1 }),
  );
  const balance = await next.call<TwilioBalance>("GET", "/twilio-balance");
  const missing = { reason: "auth_rejected", is_login_missing: true };
  expect(balance.body).toEqual({ available: false, ...missing });
  const route = () => twilio.numbers.get(OWN)?.voice_url;
  const before = route();
  await next.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids: [] });
  await pass(0);
  expect(route()).toBe(before);
  const restored = await numberOf(next);
  expect(restored?.problem).toContain("answered elsewhere");

  await next.call("POST", "/voice/configure-number", { twilio_number_id: restored?.id });
  const taken = route();
  expect(taken).not.toBe(before);
  await pass(15 * MINUTE_MS);
  expect((await numberOf(old))?.problem).toContain("answered elsewhere");
  await old.call("POST", "/twilio-numbers/disconnect");
  expect(route()).toBe(taken);
  await next.call("POST", "/twilio-numbers/disconnect");
  expect(route()).toBe("");
});

test("a number that was moved to the main account sends from there", async () => {
  const { client, twilio, pass } = await callShop();
  client.account.write((tx) => tx.run("UPDATE twilio_lines SET account_sid = 'AC0'"));
  await pass(15 * MINUTE_MS);
  const { body } = await client.call("POST", "/sms-messages", { to: ADA, body: "Hi" });
  expect(body).toMatchObject({ sent: true });
  expect(twilio.texts).toHaveLength(1);
});

test("Twilio can't be disconnected while the receptionist goes on answering there", async () => {
  const { client, twilio, elevenLabs, pass, ring } = await deskShop();
  const disconnect = () => client.call<ConnectedAccount>("POST", "/twilio-numbers/disconnect");
  twilio.state = "away";
  expect((await disconnect()).body).toMatchObject({ error: "TWILIO_UNREACHABLE" });
  expect(await numberOf(client)).toBeDefined();

  twilio.state = "refused";
  elevenLabs.state = "away";
  expect((await disconnect()).body).toMatchObject({ error: "ELEVENLABS_FAILED" });
  elevenLabs.state = "there";
  expect((await disconnect()).body.left).toMatch(/delete the service “halvery-calls-.+416/);
  expect(await numberOf(client)).toBeUndefined();
  expect((await ring()).instructions).not.toContain("<Connect>");
  await pass(MINUTE_MS);
  expect((await ring()).instructions).not.toContain("<Connect>");
  // The new agent is for the next Twilio account.
  expect(elevenLabs.agents.size).toBe(1);
});

test("texts and calls from right before the disconnection are stored", async () => {
  const { client, twilio, call, calls } = await callShop();
  call();
  twilio.receive(ADA, "Are you there?");
  await client.call("POST", "/twilio-numbers/disconnect");
  expect((await calls()).total).toBe(1);
  expect(client.account.all("SELECT body FROM sms_messages")).toEqual([{ body: "Are you there?" }]);
});

test("nothing is created at Twilio during a disconnection, and an interrupted one is repaired", async () => {
  const { client, twilio } = await callShop();
  const due = () =>
    client.account.get<{ due_at: string }>("SELECT due_at FROM jobs WHERE kind = 'phone.look'");
  client.account.write((tx) => syncSoon(tx, 1_000));
  let atLast: string | undefined;
  Object.defineProperty(twilio, "state", {
    get() {
      atLast = due()?.due_at;
      return "there";
    },
  });
  await client.call("POST", "/twilio-numbers/disconnect");
  expect(atLast).toBe("2027-03-01T09:15:00.000Z");
  expect(due()).toBeUndefined();
});

test("the receptionist takes no calls once she is off, even if Twilio refuses the login", async () => {
  const { client, twilio, number, elevenLabs, ring, pass } = await deskShop();
  const answers = async () => (await ring()).instructions.includes("<Connect>");
  const spend = (daily_spend_cap_cents: number) =>
    client.call("PUT", "/frontdesk-spending", {
      daily_spend_cap_cents,
      monthly_spend_cap_cents: 10_000,
    });
  const turn = (ilvy_answers_inbound: boolean) =>
    client.call("PATCH", `/twilio-numbers/${number}`, { ilvy_answers_inbound });
  const ways = [
    { off: () => spend(0), on: () => spend(5_000) },
    { off: () => turn(false), on: () => turn(true) },
  ];
  for (const { off, on } of ways) {
    expect(await answers()).toBe(true);
    elevenLabs.requests.length = 0;
    twilio.state = "refused";
    await off();
    await pass(MINUTE_MS);
    expect(await answers()).toBe(false);
    await pass(15 * MINUTE_MS);
    expect(
      elevenLabs.requests.filter((request) => request.startsWith("DELETE /v1/convai/agents")),
    ).toHaveLength(1);
    twilio.state = "there";
    await on();
    await pass(15 * MINUTE_MS);
  }
  expect(await answers()).toBe(true);
});
