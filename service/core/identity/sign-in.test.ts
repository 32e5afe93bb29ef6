import { argon2 } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { slowRequest, testService } from "../../testing.ts";
import { codeAt } from "./codes.ts";
import { identityById } from "./directory.ts";
import { deviceName, isOurToken, startSession } from "./sessions.ts";
import { changeDuringSignIn } from "./testing.ts";

vi.mock("node:crypto", async (original) => {
  const crypto = await original<typeof import("node:crypto")>();
  return { ...crypto, argon2: vi.fn(crypto.argon2) };
});

const PASSWORD = "correct horse";
const ended = { status: 401, body: expect.objectContaining({ error: "UNAUTHORIZED" }) };

interface Sessions {
  sessions: { id: string; current: boolean }[];
}

// The test vectors of RFC 6238, cut to six digits.
test.each([
  [59, "287082"],
  [1_111_111_109, "081804"],
  [20_000_000_000, "353130"],
])("the authenticator's code at second %i is %s", (seconds, code) => {
  expect(codeAt(Buffer.from("12345678901234567890"), Math.floor(seconds / 30))).toBe(code);
});

test("sign-up ignores capitals and spaces in an address, and creates only one account for it", async () => {
  const { call } = testService();
  const signUp = (email: string, password = PASSWORD) =>
    call("POST", "/signup", { email, password, display_name: "Maya" });
  const replies = await Promise.all([signUp(" Maya@Shop.test"), signUp("maya@shop.test")]);
  expect(replies.map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(replies.find(({ status }) => status === 200)?.body).toMatchObject({
    ok: true,
    user: {
      email: "maya@shop.test",
      display_name: "Maya",
      email_verified: 1,
      mfa_enabled_at: null,
    },
  });
  expect(await signUp("other@shop.test", "1234567")).toMatchObject({
    status: 400,
    body: { message: "Password is shorter than 8 characters." },
  });
  for (const faulty of ["nobody", "x,maya@shop.test"]) {
    expect((await signUp(faulty)).status).toBe(400);
  }
});

test("an ended session fails at the next request, and other sessions continue", async () => {
  const service = testService();
  const maya = await service.signUp("maya@shop.test");
  const stranger = await service.signUp();
  const signIn = async () => {
    const { body } = await service.call<{ token: string }>("POST", "/login", {
      email: "MAYA@shop.test",
      password: PASSWORD,
    });
    return service.as(body.token);
  };
  const [phone, laptop] = [await signIn(), await signIn()];

  const { body } = await maya.call<Sessions>("GET", "/me/sessions");
  expect(body.sessions.map(({ current }) => current)).toEqual([true, false, false]);

  for (const { id } of body.sessions) await stranger.call("DELETE", `/me/sessions/${id}`);
  expect((await phone("GET", "/me")).status).toBe(200);

  const begun = slowRequest("http://service/contacts", "application/json", '{"first_name":"Eve"}');
  begun.request.headers.set("authorization", `Bearer ${stranger.token}`);
  const adding = service.service.fetch(begun.request);
  await stranger.call("POST", "/logout");
  begun.end();
  expect((await adding).status).toBe(401);

  await phone("POST", "/logout");
  expect(await phone("GET", "/me")).toMatchObject(ended);
  expect((await maya.call("POST", "/me/sessions/sign-out-others")).body).toEqual({ signed_out: 1 });
  expect(await laptop("GET", "/me")).toMatchObject(ended);

  service.setTime(89 * 24 * 60 * MINUTE_MS);
  expect((await maya.call("GET", "/me")).status).toBe(200);
  service.setTime(91 * 24 * 60 * MINUTE_MS);
  expect(await maya.call("GET", "/me")).toMatchObject(ended);
  const back = await signIn();
  expect((await back<Sessions>("GET", "/me/sessions")).body.sessions).toHaveLength(1);
});

test("tokens of this service are recognized without a database", async () => {
  const { service, signUp } = testService();
  const { token } = await signUp();
  const others = [null, "", "Bearer x.y.z", `Bearer ${token}x`, `Bearer x${token}`];
  expect(isOurToken(service, `Bearer ${token}`)).toBe(true);
  expect(others.filter((header) => isOurToken(service, header))).toEqual([]);
});

test("the last use of an account is the last request, not the sign-in", async () => {
  const { signUp, service, setTime } = testService();
  const maya = await signUp();
  const seen = () => service.directory.get("SELECT last_login_at FROM identities");
  setTime(60 * 24 * 60 * MINUTE_MS);
  await maya.call("GET", "/me");
  await maya.call("POST", "/logout");
  expect(seen()).toEqual({ last_login_at: service.now().toISOString() });
});

test("users can still read when the disk can't be written", async () => {
  const { signUp, service, setTime } = testService();
  const maya = await signUp();
  service.directory.raw.exec("PRAGMA query_only = 1");
  setTime(MINUTE_MS * 60);
  expect((await maya.call("GET", "/me")).status).toBe(200);
});

test.each([
  ["Halvery/0.1.0 (%D0%9C%D0%B0%D0%B9%D1%8F's%20PC)", "Halvery on Майя's PC"],
  ["Halvery/0.1.0 (100%)", "Halvery on 100%"],
  ["curl/8", "curl/8"],
  ["", "Unknown device"],
])("%j is shown as %j", (userAgent, name) => {
  expect(deviceName(userAgent)).toBe(name);
});

test.each([
  ["", "Missing bearer token"],
  ["nonsense", "Token invalid"],
  [
    `${btoa('{"alg":"none"}')}.${btoa('{"userId":"a","sid":"b"}')}.`.replaceAll("=", ""),
    "Token invalid",
  ],
])("a token like %j is refused", async (token, message) => {
  const { status, body } = await testService().as(token)("GET", "/me");
  expect({ status, error: body.error }).toEqual({ status: 401, error: "UNAUTHORIZED" });
  expect(body.message).toContain(message);
});

test("after ten wrong passwords, sign-in is blocked for 15 minutes, even if they were sent at once", async () => {
  const service = testService();
  await service.signUp("maya@shop.test");
  const signIn = (password: string) =>
    service.call("POST", "/login", { email: "maya@shop.test", password });
  const guesses = await Promise.all(Array.from({ length: 13 }, (_, i) => signIn(`guess ${i}`)));
  const outcomes = guesses.map(({ status }) => status).sort();
  expect(outcomes).toEqual([...Array(10).fill(401), 429, 429, 429]);
  service.restart();
  expect((await signIn(PASSWORD)).status).toBe(429);
  service.setTime(15 * MINUTE_MS);
  expect((await signIn(PASSWORD)).status).toBe(200);
});

test("the number of sign-ins per account is limited", async () => {
  const { service, signUp } = testService();
  const { account } = await signUp();
  const identity = identityById(service.directory, account.id);
  for (let times = 1; times < 100; times++) await startSession(service, identity, "");
  await expect(startSession(service, identity, "")).rejects.toThrow("Too many tries.");
});

test("strangers' guesses don't lock users out on computers where they have signed in before", async () => {
  const service = testService();
  for (const name of ["maya", "joel"]) await service.signUp(`${name}@shop.test`);
  const signIn = async (name: string, computer?: string, password = PASSWORD) => {
    const email = `${name}@shop.test`;
    const reply = await service.call("POST", "/login", { email, password, computer });
    return { status: reply.status, computer: String(reply.body.computer) };
  };
  const stranger = await signIn("joel");
  const own = await signIn("maya", stranger.computer);
  expect((await service.as(own.computer)("GET", "/me")).status).toBe(401);
  await Promise.all(Array.from({ length: 11 }, () => signIn("maya", stranger.computer, "a guess")));
  expect((await signIn("maya", stranger.computer)).status).toBe(429);
  expect((await signIn("maya", own.computer)).status).toBe(200);

  const guesses = Array.from({ length: 11 }, () => signIn("maya", own.computer, "a guess"));
  expect((await Promise.all(guesses)).filter(({ status }) => status === 429)).toHaveLength(1);
});

test("on a shared service, new accounts and wrong passwords are limited per caller", async () => {
  const service = testService({ ownComputer: false });
  const send = async (count: number, path: string) => {
    const replies = Array.from({ length: count }, (_, i) =>
      service.call("POST", path, { email: `person${i}@shop.test`, password: PASSWORD }),
    );
    return (await Promise.all(replies)).filter(({ status }) => status === 429).length;
  };
  expect(await send(12, "/signup")).toBe(2);
  expect(await send(53, "/login")).toBe(3);
});

test("unconfirmed accounts are deleted after a week", async () => {
  const { service, call, signUp, setTime } = testService({ ownComputer: false });
  const maya = await signUp("maya@shop.test");
  const start = (email: string) => call("POST", "/signup", { email, password: PASSWORD });
  const emails = () => service.directory.all("SELECT email FROM identities ORDER BY email");
  await start("forgotten@x.test");
  setTime(6 * 24 * 60 * MINUTE_MS);
  await start("late@x.test");
  expect(emails()).toHaveLength(3);
  setTime(2 * 24 * 60 * MINUTE_MS);
  await start("new@x.test");
  expect(emails()).toEqual(
    ["late@x.test", "maya@shop.test", "new@x.test"].map((email) => ({ email })),
  );
  expect(
    readdirSync(dirname(maya.account.path)).filter((name) => name.endsWith(".db")),
  ).toHaveLength(3);
});

test("a failed sign-in takes equally long whether or not the account exists", async () => {
  const service = testService();
  await service.signUp("maya@shop.test");
  // The hash takes nearly all of the time. Measuring the time itself would fail on a busy machine.
  const hashed = async (email: string) => {
    vi.mocked(argon2).mockClear();
    await service.call("POST", "/login", { email, password: "a guess" });
    return vi.mocked(argon2).mock.calls.map(([name, { nonce, ...work }]) => [name, work]);
  };
  const known = await hashed("maya@shop.test");
  expect(known).toHaveLength(1);
  expect(await hashed("nobody@shop.test")).toEqual(known);
});

test("changing the password requires the old one, and ends the other sessions", async () => {
  const service = testService();
  const maya = await service.signUp("maya@shop.test");
  const { body } = await service.call<{ token: string }>("POST", "/login", {
    email: "maya@shop.test",
    password: PASSWORD,
  });
  const change = (current_password: string) =>
    maya.call("POST", "/me/password", { current_password, new_password: "battery staple" });
  expect(await change("wrong")).toMatchObject({ status: 401, body: { error: "WRONG_PASSWORD" } });
  expect((await change(PASSWORD)).status).toBe(200);
  expect((await maya.call("GET", "/me")).status).toBe(200);
  expect(await service.as(body.token)("GET", "/me")).toMatchObject(ended);
});

test("a sign-in with the old password fails if the password changes meanwhile", async () => {
  const { service, signUp, call } = testService();
  const email = "maya@shop.test";
  await signUp(email);
  const signIn = call("POST", "/login", { email, password: PASSWORD });
  await changeDuringSignIn(service, email);
  expect((await signIn).status).toBe(401);
  expect(service.directory.all("SELECT id FROM sessions")).toEqual([]);
});

test("two-factor sign-in requires a code, and no code works twice", async () => {
  const service = testService();
  const maya = await service.signUp("maya@shop.test");
  const signIn = (second: object = {}) =>
    service.call("POST", "/login", { email: "maya@shop.test", password: PASSWORD, ...second });

  const setup = await maya.call<{ secret: string; otpauth_uri: string }>("POST", "/me/mfa/setup", {
    password: PASSWORD,
  });
  const secret = fromBase32(setup.body.secret);
  expect(setup.body.otpauth_uri).toContain(`secret=${setup.body.secret}`);
  const codeNow = () => codeAt(secret, Math.floor(service.service.now().getTime() / 30_000));
  expect((await signIn()).status).toBe(200);
  expect((await maya.call("POST", "/me/mfa/verify", { code: "000000" })).status).toBe(401);
  const verified = await maya.call<{ recovery_codes: string[] }>("POST", "/me/mfa/verify", {
    code: codeNow(),
  });
  const [recovery = "", second = ""] = verified.body.recovery_codes;

  expect((await signIn()).body.error).toBe("MFA_REQUIRED");
  expect((await signIn({ mfa_code: codeNow() })).body.error).toBe("WRONG_CODE");
  service.setTime(30_000);
  const typed = `${codeNow().slice(0, 3)} ${codeNow().slice(3)}`;
  expect((await signIn({ mfa_code: typed })).status).toBe(200);
  expect((await signIn({ mfa_code: typed })).body.error).toBe("WRONG_CODE");
  expect((await signIn({ recovery_code: recovery.toLowerCase() })).status).toBe(200);
  expect((await signIn({ recovery_code: recovery })).body.error).toBe("WRONG_CODE");

  // Somebody who only has the password can't replace the authenticator.
  expect((await maya.call("POST", "/me/mfa/setup", { password: PASSWORD })).body.error).toBe(
    "MFA_REQUIRED",
  );
  service.setTime(30_000);
  await maya.call("POST", "/me/mfa/regenerate-recovery", { code: codeNow() });
  expect((await signIn({ recovery_code: second })).body.error).toBe("WRONG_CODE");
  expect((await maya.call("POST", "/me/mfa/disable", { password: PASSWORD })).status).toBe(200);
  expect((await signIn()).status).toBe(200);
});

test("a deleted account stays deleted, even if the service crashes halfway", async () => {
  const service = testService();
  const fileOf = (id: string) => join(service.service.dataDir, "accounts", `${id}.db`);
  const maya = await service.signUp("maya@shop.test");
  const { id } = maya.account;
  const remove = (password: string) =>
    maya.call("POST", "/me/delete-account", { password, confirm: "DELETE" });
  expect((await remove("wrong")).status).toBe(401);
  expect((await remove(PASSWORD)).status).toBe(200);
  expect(existsSync(fileOf(id))).toBe(false);
  expect(await maya.call("GET", "/me")).toMatchObject(ended);

  const again = await service.signUp("maya@shop.test");
  const { id: second } = again.account;
  service.service.directory.run("INSERT INTO removed_accounts VALUES (?)", second);
  service.service.directory.run("DELETE FROM identities WHERE id = ?", second);
  expect(existsSync(fileOf(second))).toBe(true);
  // A file that can't be deleted is deleted at a later start.
  mkdirSync(`${fileOf(second)}-snapshot`);
  service.restart();
  expect(existsSync(fileOf(second))).toBe(false);
  rmdirSync(`${fileOf(second)}-snapshot`);
  service.restart();
  expect(service.service.directory.all("SELECT * FROM removed_accounts")).toEqual([]);
});

test("the directory and the outbox keep no name or address of a deleted account", async () => {
  const service = testService({ ownComputer: false });
  vi.spyOn(console, "log").mockReturnValue();
  const { dataDir } = service.service;
  const other = await service.signUp("joel@shop.test");
  const maya = await service.signUp("maya@shop.test");
  await maya.call("PATCH", "/me", { first_name: "Mayaflower" });
  const former = "To: Maya <maya@shop.test>\r\n\r\nHello";
  writeFileSync(join(dataDir, "outbox", "20260101000000-0123abcd.eml"), former);
  await service.service.tick();
  const traces = () =>
    readdirSync(dataDir, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => readFileSync(join(parentPath, name), "latin1"))
      .filter((text) => /maya@shop|Mayaflower/.test(text)).length;
  expect(traces()).toBeGreaterThan(1);
  const body = { password: PASSWORD, confirm: "DELETE" };
  expect((await maya.call("POST", "/me/delete-account", body)).status).toBe(200);
  expect(traces()).toBe(0);
  expect(readdirSync(join(dataDir, "outbox"))).toHaveLength(1);
  expect((await other.call("GET", "/me")).status).toBe(200);
});

function fromBase32(text: string): Buffer {
  const bits = [...text]
    .map((sign) => "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567".indexOf(sign).toString(2).padStart(5, "0"))
    .join("");
  return Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)));
}
