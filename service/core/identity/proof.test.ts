import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { codeAt } from "./codes.ts";
import { dropTwoFactor } from "./commands.ts";

const email = "maya@shop.test";
const password = "correct horse";

test("if the service's key is lost, two-factor sign-in says so, and recovery codes still work", async () => {
  const tests = testService();
  const { call, account } = await tests.signUp(email);
  await call("POST", "/me/mfa/setup", { password });
  const { directory, secrets, now, dataDir } = tests.service;
  const sealed = directory.get<{ mfa_secret: Uint8Array }>("SELECT mfa_secret FROM identities");
  const secret = Buffer.from(secrets.open(sealed?.mfa_secret ?? Buffer.of(), account.id), "hex");
  const code = () => codeAt(secret, Math.floor(now().getTime() / 30_000));
  const { body } = await call<{ recovery_codes: string[] }>("POST", "/me/mfa/verify", {
    code: code(),
  });
  // How older versions stored recovery codes.
  const older = secrets.hash(`${account.id}:OLDCODE2`);
  directory.run("INSERT INTO recovery_codes VALUES (?, ?)", account.id, older);
  const signIn = async (second: object) => {
    const reply = await tests.call("POST", "/login", { email, password, ...second });
    return reply.body.error ?? reply.status;
  };
  expect(await signIn({ recovery_code: "oldc-ode2" })).toBe(200);

  rmSync(join(dataDir, "secret.key"));
  tests.restart();
  tests.setTime(30_000);
  expect(await signIn({ mfa_code: code() })).toBe("KEY_LOST");
  expect(await signIn({ recovery_code: "OLDC-ODE3" })).toBe("KEY_LOST");
  expect(await signIn({ recovery_code: body.recovery_codes[0] })).toBe(200);
  expect(await signIn({ recovery_code: body.recovery_codes[0] })).toBe("KEY_LOST");

  expect(await signIn({})).toBe("MFA_REQUIRED");
  expect(dropTwoFactor(dataDir, email)).toContain("signs in with the password alone");
  expect(await signIn({})).toBe(200);
});
