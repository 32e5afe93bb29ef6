import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { loadSessionToken, setSessionFolder } from "../account/session.ts";
import { registerDealsHandlers } from "./deals.ts";
import { registerIdentityHandlers } from "./identity.ts";
import { registerOnboardingHandlers } from "./onboarding.ts";
import { testDesktop } from "./testing.ts";

const credentials = {
  available: true,
  encrypt: (text: string) => Buffer.from(text).reverse(),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
};
const openExternal = vi.fn(async () => {});

/** Returns a computer with a credential store, where nobody is signed in. */
async function newComputer() {
  const desktop = await testDesktop(
    (endpoint) => registerIdentityHandlers(endpoint, { openExternal }),
    registerOnboardingHandlers,
    registerDealsHandlers,
  );
  const folder = mkdtempSync(join(tmpdir(), "halvery-auth-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const restart = () => setSessionFolder(folder, credentials);
  restart();
  return { ...desktop, folder, restart };
}

const password = "correct horse";

test("a user signs up, restarts, signs out, and signs in again", async () => {
  const { api, folder, restart } = await newComputer();
  expect(await api.auth.getActiveSession()).toBeNull();
  expect(await api.auth.signUp("a.test", password)).toMatchObject({ code: "INVALID_EMAIL" });
  expect(await api.auth.signUp("a@b.test", "1234567")).toMatchObject({ code: "WEAK_PASSWORD" });
  expect(await api.auth.signUp(" Ana@Shop.test ", password, "Ana")).toMatchObject({
    ok: true,
    signedIn: true,
    user: { email: "ana@shop.test", display_name: "Ana", onboarding_completed_at: null },
  });

  restart();
  await api.onboarding.updateProfile({
    first_name: "Ana",
    timezone: "Europe/Madrid",
    before: {},
  });
  await api.onboarding.complete();
  expect((await api.auth.getActiveSession())?.user).toMatchObject({
    first_name: "Ana",
    timezone: "Europe/Madrid",
    billing_model: "byo",
    onboarding_completed_at: expect.stringMatching(/Z$/),
  });

  expect(await api.auth.signOut()).toEqual({ ok: true });
  expect(readdirSync(folder)).toEqual([]);
  await expect(api.onboarding.complete()).rejects.toThrow("No active session");
  expect(await api.auth.signIn("ana@shop.test", "wrong")).toMatchObject({
    ok: false,
    code: "INVALID_CREDENTIALS",
  });
  expect(await api.auth.signIn("ANA@shop.test", password)).toMatchObject({ ok: true });
  expect(await api.auth.sessionsList()).toMatchObject({
    sessions: [{ current: true, device: expect.stringMatching(/^Halvery on ./) }],
  });
});

test("a session ends at once if it is revoked on another computer", async () => {
  const { api, service, restart } = await newComputer();
  await api.auth.signUp("ana@shop.test", password);
  const revoke = () => service.service.directory.run("DELETE FROM sessions");
  revoke();
  await expect(api.deals.list()).rejects.toThrow("Session invalid or expired. Sign in again.");
  expect(loadSessionToken()).toBeNull();

  await api.auth.signIn("ana@shop.test", password);
  revoke();
  expect(await api.auth.getActiveSession()).toBeNull();
  restart();
  expect(loadSessionToken()).toBeNull();
});

test("if the service can't be reached, the session stays, and signing out still works", async () => {
  const { api, folder } = await newComputer();
  await api.auth.signUp("ana@shop.test", password);
  vi.stubEnv("HV_WORKER_API_URL", "http://127.0.0.1:1");
  expect(await api.auth.getActiveSession()).toBeNull();
  expect(await api.auth.mfaStatus()).toEqual({ enabled: null });
  expect(await api.auth.signIn("ana@shop.test", password)).toMatchObject({
    code: "NETWORK",
    message: expect.stringMatching("^Could not reach auth service"),
  });
  expect(readdirSync(folder)).toEqual(["session-v2.enc"]);

  expect(await api.auth.signOut()).toEqual({ ok: true });
  expect(readdirSync(folder)).toEqual([]);
});

test("security settings and deleting the account need the password", async () => {
  const { api } = await newComputer();
  await api.auth.signUp("ana@shop.test", password);
  expect(await api.auth.mfaStatus()).toEqual({ enabled: false });
  expect(await api.auth.mfaSetup("", "", "wrong")).toMatchObject({ ok: false });
  expect(await api.auth.mfaSetup("", "", password)).toMatchObject({
    ok: true,
    otpauth_uri: expect.stringMatching("^otpauth://totp/"),
  });
  expect(await api.auth.mfaVerify("", "000000")).toMatchObject({ ok: false });

  const next = "better battery";
  expect(await api.auth.changePassword("", password, "short")).toMatchObject({
    code: "PASSWORD_TOO_SHORT",
  });
  expect(await api.auth.changePassword("", "wrong", next)).toMatchObject({ ok: false });
  expect(await api.auth.changePassword("", password, next)).toEqual({ ok: true });
  expect(await api.auth.sessionSignOut("")).toMatchObject({ message: "Which sign-in?" });
  expect(await api.auth.sessionsSignOutOthers()).toEqual({ ok: true, signed_out: 0 });
  expect(await api.auth.deleteAccount({ password, confirm: "DELETE" })).toMatchObject({
    ok: false,
  });
  expect(await api.auth.deleteAccount({ password: next, confirm: "DELETE" })).toEqual({
    ok: true,
    left: null,
  });
  expect(await api.auth.getActiveSession()).toBeNull();
});

test("if the service doesn't offer Google sign-in, the error says so", async () => {
  const { api } = await newComputer();
  expect(await api.auth.googleSignIn()).toMatchObject({ code: "GOOGLE_UNAVAILABLE" });
  expect(await api.auth.googleReopen()).toEqual({ ok: false });
  expect(openExternal).not.toHaveBeenCalled();
});
