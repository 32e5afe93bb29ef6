import { createHash, randomBytes } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { exportJWK, generateKeyPair, SignJWT } from "jose";
import { expect, onTestFinished, test } from "vitest";
import { testService } from "../../testing.ts";

const hash = (verifier: string) => createHash("sha256").update(verifier).digest("base64url");

/** A fake Google that checks each request and signs in `user`. */
async function fakeGoogle() {
  const { publicKey, privateKey } = await generateKeyPair("RS256");
  const google = { address: "", user: {} as Record<string, unknown> };
  let asked = new URLSearchParams();

  const server = createServer(async (request, response) => {
    const answer = (body: object, status = 200) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
    if (request.url?.startsWith("/.well-known/")) {
      return answer({
        issuer: google.address,
        authorization_endpoint: `${google.address}/auth`,
        token_endpoint: `${google.address}/token`,
        jwks_uri: `${google.address}/keys`,
      });
    }
    if (request.url === "/keys") return answer({ keys: [await exportJWK(publicKey)] });
    const form = new URLSearchParams(await text(request));
    const isRight =
      form.get("code") === "good" &&
      form.get("client_secret") === "secret" &&
      form.get("redirect_uri") === asked.get("redirect_uri") &&
      hash(form.get("code_verifier") ?? "") === asked.get("code_challenge");
    if (!isRight) return answer({ error: "invalid_grant" }, 400);
    const id_token = await new SignJWT({ ...google.user, nonce: asked.get("nonce") })
      .setProtectedHeader({ alg: "RS256" })
      .setIssuer(google.address)
      .setAudience("halvery")
      .setExpirationTime("1h")
      .sign(privateKey);
    answer({ id_token });
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  google.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const service = testService({
    env: {
      GOOGLE_CLIENT_ID: "halvery",
      GOOGLE_CLIENT_SECRET: "secret",
      GOOGLE_ACCOUNTS_URL: google.address,
    },
  });
  const visit = (path: string, form?: Record<string, string>) =>
    service.service.fetch(
      new Request(
        `http://localhost${path}`,
        form && { method: "POST", body: new URLSearchParams(form) },
      ),
    );

  return {
    ...service,
    /** Runs the whole sign-in, and returns the reply to the desktop's last request. */
    async signIn(
      user: object,
      { agree = true, verifier = "", code = "good", agreed = undefined as string | undefined } = {},
    ) {
      google.user = { sub: "g1", email_verified: true, ...user };
      const [nonce, own] = [randomBytes(32), randomBytes(32)].map((b) => b.toString("base64url"));
      const start = await visit(`/auth/google/desktop/start?n=${nonce}&c=${hash(own ?? "")}`);
      asked = new URL(start.headers.get("location") ?? "").searchParams;
      const state = asked.get("state") ?? "";
      const page = await (await visit(`/auth/google/callback?state=${state}&code=${code}`)).text();
      // A stranger who has only started the sign-in could send this.
      await visit("/auth/google/callback", { state, question: state });
      const question = /name="question" value="(.+?)"/.exec(page)?.[1] ?? "";
      if (agree) await visit("/auth/google/callback", { question });
      return service.call("POST", "/auth/google/desktop/poll", {
        nonce,
        verifier: verifier || own,
        agreed,
      });
    },
  };
}

test("signing in with Google creates an account once, and opens the same one later", async () => {
  const { signIn, as } = await fakeGoogle();
  const maya = { email: "Maya@shop.test", given_name: "Maya", family_name: "Okafor" };
  const first = await signIn(maya);
  expect(first).toMatchObject({
    status: 201,
    body: { created: true, user: { email: "maya@shop.test", display_name: "Maya Okafor" } },
  });
  const again = await signIn({ ...maya, email: "renamed@shop.test" });
  expect(again).toMatchObject({ status: 200, body: { created: false, user: first.body.user } });
  expect((await as(again.body.token as string)("GET", "/me")).status).toBe(200);
});

test.each([
  ["the user hasn't confirmed", { agree: false }],
  ["another program polls", { verifier: randomBytes(32).toString("base64url") }],
  ["Google refuses the code", { code: "bad" }],
])("nobody is signed in when %s", async (_, options) => {
  const { signIn } = await fakeGoogle();
  expect(await signIn({ email: "maya@shop.test" }, options)).toEqual({ status: 202, body: {} });
});

test("the desktop shows who has signed in, and gets a session only after the user agrees", async () => {
  const { signIn, service } = await fakeGoogle();
  const eve = { email: "eve@evil.test" };
  const asked = await signIn(eve, { agreed: "" });
  expect(asked).toEqual({ status: 202, body: { whose: "eve@evil.test" } });
  expect((await signIn(eve, { agreed: "maya@shop.test" })).status).toBe(202);
  expect(service.directory.all("SELECT * FROM identities")).toEqual([]);
  expect((await signIn(eve, { agreed: "eve@evil.test" })).status).toBe(201);
});

test("an existing account opens only to the owner of its address", async () => {
  const { signIn, signUp, service } = await fakeGoogle();
  await signUp("maya@shop.test");
  const stranger = { sub: "g2", email: "maya@shop.test", email_verified: false };
  const refused = { error: "GOOGLE_UNCONFIRMED", email: "maya@shop.test" };
  expect((await signIn(stranger)).body).toMatchObject(refused);
  expect((await signIn({ email: "maya@shop.test" })).status).toBe(200);
  expect((await signIn(stranger)).body).toMatchObject(refused);

  service.directory.run("UPDATE identities SET mfa_enabled_at = '2027-01-01'");
  expect((await signIn({ email: "maya@shop.test" })).body.error).toBe("GOOGLE_NEEDS_CODE");

  service.directory.run("UPDATE identities SET mfa_enabled_at = NULL, email_verified_at = NULL");
  expect((await signIn({ email: "maya@shop.test" })).body.error).toBe("GOOGLE_UNCONFIRMED");
});

test("after a change of the login email, the old Google user can't open the account", async () => {
  const { signIn, signUp } = await fakeGoogle();
  const maya = await signUp("maya@former-job.test");
  const google = (email: string) => signIn({ sub: email, email });
  expect((await google("maya@former-job.test")).status).toBe(200);
  const login = { new_email: "maya@shop.test", password: "correct horse" };
  expect((await maya.call("POST", "/me/email-change", login)).status).toBe(200);
  const { id } = maya.account;
  expect((await google("maya@former-job.test")).body).not.toMatchObject({ user: { id } });
  expect((await google("maya@shop.test")).body).toMatchObject({ user: { id } });
});

test("without a client id, sign-in with Google is off", async () => {
  const nonce = randomBytes(32).toString("base64url");
  const { call } = testService();
  const poll = await call("POST", "/auth/google/desktop/poll", { nonce, verifier: nonce });
  expect([401, 404]).toContain(poll.status);
});

test("too many started sign-ins of one caller don't block other callers", async () => {
  const { service } = await fakeGoogle();
  const begin = async (caller: string) => {
    const nonce = randomBytes(32).toString("base64url");
    const url = `http://localhost/auth/google/desktop/start?n=${nonce}&c=${hash(nonce)}`;
    return (await service.fetch(new Request(url), caller)).status;
  };
  const flood = [];
  for (let at = 0; at < 1_001; at++) flood.push(await begin("203.0.113.1"));
  expect([flood[0], flood.at(-1)]).toEqual([302, 429]);
  expect(await begin("203.0.113.2")).toBe(302);
});
