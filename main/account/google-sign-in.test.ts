import { createHash } from "node:crypto";
import { beforeEach, expect, test, vi } from "vitest";
import { continueGoogleSignIn, googleReopenBrowser, googleSignIn } from "./google-sign-in.ts";
import { clearSessionToken, loadSessionToken } from "./session.ts";
import { type Answer, fakeService, signInAs } from "./testing.ts";

const user = { id: "u1", email: "ana@shop.test" };
const signedIn: Answer = [200, { token: "t", user }];
const waiting: Answer = [202, {}];

beforeEach(() => {
  signInAs("nobody");
  clearSessionToken();
});

/** The first answer is the reply to the check whether the service offers this sign-in. */
async function run(answers: Answer[], options: { capMs?: number } = {}) {
  const left = [...answers];
  const received = await fakeService(() => left.shift() ?? waiting);
  const open = vi.fn(async () => {});
  const result = googleSignIn(new AbortController().signal, { open, intervalMs: 5, ...options });
  const outcome = await result.catch(({ code, message, email }) => ({ code, message, email }));
  return { outcome, received, open };
}

test("after the user has signed in in the browser, only the program with the verifier gets the session", async () => {
  const { outcome, received, open } = await run([waiting, waiting, [503], "drop", signedIn]);
  expect(outcome).toMatchObject({ token: "t", created: false, user: { email: user.email } });
  expect(loadSessionToken()).toBe("t");

  const { nonce, verifier } = received.at(-1)?.body ?? {};
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  expect(open).toHaveBeenCalledExactlyOnceWith(
    `${process.env.HV_WORKER_API_URL?.slice(0, -1)}/auth/google/desktop/start?n=${nonce}&c=${challenge}`,
  );
  expect(received[0]?.body.nonce).not.toBe(nonce);
});

test.each<[string, Answer[], object]>([
  ["not offered", [[404, "<p>"]], { code: "GOOGLE_UNAVAILABLE" }],
  ["too many tries", [[429]], { code: "RATE_LIMITED" }],
  ["no service", ["drop"], { code: "NETWORK" }],
  ["a new account", [waiting, [201, { token: "t", user }]], { created: true }],
  [
    "not set up yet",
    [waiting, [202, { pending: true, message: "Soon." }]],
    { pendingMessage: "Soon." },
  ],
  [
    "a second factor",
    [
      [400, { error: "GOOGLE_X" }],
      [403, { error: "GOOGLE_NEEDS_CODE", message: "m", email: "e" }],
    ],
    { code: "GOOGLE_NEEDS_CODE", message: "m", email: "e" },
  ],
  ["no token", [waiting, [200, { user }]], { code: "HTTP_200" }],
])("%s", async (_, answers, outcome) => {
  expect((await run(answers)).outcome).toMatchObject(outcome);
});

test("the program gets the session only after the user has agreed to the address that signed in", async () => {
  const whose = "ana@shop.test";
  const { outcome, received } = await run([waiting, [202, { whose }], signedIn]);
  expect(outcome).toEqual({ whose });
  expect(loadSessionToken()).toBeNull();
  const { signal } = new AbortController();
  expect(await continueGoogleSignIn(whose, signal)).toMatchObject({ token: "t" });
  expect(received.at(-1)?.body).toEqual({ ...received.at(-2)?.body, agreed: whose });
  await expect(continueGoogleSignIn(whose, signal)).rejects.toMatchObject({
    code: "GOOGLE_EXPIRED",
  });
});

test("the sign-in ends after some time without the user, and at once if it is cancelled", async () => {
  expect((await run([], { capMs: 20 })).outcome).toMatchObject({ code: "GOOGLE_EXPIRED" });

  const controller = new AbortController();
  const open = vi.fn(async () => {});
  const result = googleSignIn(controller.signal, { open, intervalMs: 60_000 });
  await expect.poll(() => open).toHaveBeenCalled();
  expect(await googleReopenBrowser(open)).toBe(true);
  controller.abort();
  await expect(result).rejects.toMatchObject({ code: "GOOGLE_ABORTED" });
  expect(await googleReopenBrowser(open)).toBe(false);
});
