import { expect, test } from "vitest";
import { PROGRAM_KEY_HEADER } from "../../../domain/api/identity.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { testService } from "../../testing.ts";

const password = "correct horse";

/** Each office has a `caller` address of its own. */
function serviceWith(env: Record<string, string>, ownComputer = false) {
  const test = testService({ ownComputer, env });
  return {
    ...test,
    async post(path: string, fields: object, { key = "", caller = "203.0.113.1" } = {}) {
      const headers = { "content-type": "application/json", [PROGRAM_KEY_HEADER]: key };
      const body = JSON.stringify({ password, ...fields });
      const request = new Request(`http://service${path}`, { method: "POST", headers, body });
      const reply = await test.service.fetch(request, caller);
      return { status: reply.status, body: (await reply.json()) as Record<string, unknown> };
    },
  };
}

test("on a user's own computer, only our program can create accounts, see the last address and set a new password", async () => {
  const { post, call, service } = serviceWith({ HALVERY_PROGRAM_KEY: "k" }, true);
  const email = "mya@shop.test";
  for (const key of ["", "guess"])
    expect((await post("/signup", { email }, { key })).status).toBe(403);
  expect((await post("/signup", { email }, { key: "k" })).status).toBe(200);
  expect((await call("GET", "/ways-in")).body).toEqual({ google: false, isNew: false });
  const headers = { [PROGRAM_KEY_HEADER]: "k" };
  const waysIn = await service.fetch(new Request("http://service/ways-in", { headers }));
  expect(await waysIn.json()).toMatchObject({ email });

  const guesses = Array.from({ length: 11 }, () => post("/login", { email, password: "a guess" }));
  expect((await Promise.all(guesses)).some(({ status }) => status === 429)).toBe(true);
  expect((await post("/login", { email })).status).toBe(429);
  expect((await post("/login", { email }, { key: "k" })).status).toBe(200);

  const forgotten = { email, password: "battery staple" };
  expect((await post("/password/here", forgotten)).status).toBe(403);
  expect((await post("/password/here", forgotten, { key: "k" })).status).toBe(200);
  expect((await post("/login", forgotten)).status).toBe(200);
  const nobody = { ...forgotten, email: "maya@shop.test" };
  expect((await post("/password/here", nobody, { key: "k" })).status).toBe(404);
  const words = async (shown: object) => JSON.stringify((await post("/login", nobody, shown)).body);
  expect(await words({ key: "k" })).toContain("Nobody has signed up with maya@shop.test");
  expect(await words({})).not.toContain("Nobody");
});

test.each([
  ["maya@shop.test", 200],
  ["joel@gmail.test", 200],
  ["eve@gmail.test", 403],
  ["eve@evil.test@shop.test", 400],
  ["eve@not-shop.test", 403],
  ["eve@sub.shop.test", 403],
])(
  "if the setting allows a domain and an address, sign-up with %s returns %i",
  async (email, status) => {
    const { post } = serviceWith({ HALVERY_SIGN_UP: "Shop.test, joel@gmail.test" });
    expect((await post("/signup", { email })).status).toBe(status);
  },
);

test("confirmed accounts no longer count against the sign-up limit, unless anybody can sign up", async () => {
  const eleventh = async (env: Record<string, string>) => {
    const { post, service } = serviceWith(env);
    const signUp = (at: number) => post("/signup", { email: `p${at}@shop.test` });
    for (let at = 0; at < 10; at++) await signUp(at);
    const [link] = service.directory.all<{ user_id: string; email: string }>("SELECT * FROM links");
    const { setPassword } = await import("./link-pages.ts");
    if (link) await setPassword(service, link, password);
    return (await signUp(10)).status;
  };
  expect(await eleventh({ HALVERY_SIGN_UP: "shop.test" })).toBe(200);
  expect(await eleventh({})).toBe(429);
});

test("the number of unconfirmed accounts per caller is limited, even if they are created slowly", async () => {
  const { post, setTime } = serviceWith({});
  const signUp = async (at: number, caller?: string) =>
    (await post("/signup", { email: `p${at}@shop.test` }, { caller })).status;
  for (let at = 0; at < 50; at++) {
    if (at % 5 === 0) setTime(16 * 60_000);
    expect(await signUp(at)).toBe(200);
  }
  setTime(16 * 60_000);
  expect(await signUp(50)).toBe(429);
  expect(await signUp(51, "203.0.113.2")).toBe(200);
  setTime(8 * DAY_MS);
  expect(await signUp(52)).toBe(200);
});

test("if there are thousands of unconfirmed accounts, only the newest are kept", async () => {
  const { post, service } = serviceWith({});
  const { directory } = service;
  directory.run(
    `INSERT INTO identities (id, email, created_at)
     SELECT 'old' || value, value || '@x.test', '2027-02-28T' || value
     FROM (WITH RECURSIVE n(value) AS (SELECT 1001 UNION ALL SELECT value + 1 FROM n WHERE value < 3000) SELECT value FROM n)`,
  );
  expect((await post("/signup", { email: "new@shop.test" }, {})).status).toBe(200);
  const first = directory.get("SELECT count(*) AS count, min(email) AS email FROM identities");
  expect(first).toEqual({ count: 2_000, email: "1002@x.test" });
});

test("the number of emails that one caller can request is limited", async () => {
  const { post } = serviceWith({});
  const ask = async (path: string, at: number, caller?: string) =>
    (await post(path, { email: `p${at}@shop.test` }, { caller })).status;
  for (let at = 0; at < 30; at++) expect(await ask("/resend-verification", at)).toBe(200);
  expect(await ask("/resend-verification", 30)).toBe(429);
  expect(await ask("/password/reset-request", 31)).toBe(429);
  expect(await ask("/resend-verification", 32, "203.0.113.2")).toBe(200);
});
