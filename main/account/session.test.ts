import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  clearSessionToken,
  loadKnownComputer,
  loadSessionToken,
  resolveUserId,
  saveKnownComputer,
  saveSessionToken,
  setSessionFolder,
} from "./session.ts";

const credentials = {
  available: true,
  encrypt: (text: string) => Buffer.from(text).reverse(),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
};
const locked = { ...credentials, available: false };

let folder: string;
const inFolder = (name: string) => join(folder, name);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "halvery-session-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

function token(claims: object): string {
  return `h.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.s`;
}

test("the service still knows the computer after signing out, if the computer has a credential store", () => {
  setSessionFolder(folder, credentials);
  expect(loadKnownComputer()).toBeUndefined();
  saveKnownComputer("abc");
  clearSessionToken();
  setSessionFolder(folder, credentials);
  expect(loadKnownComputer()).toBe("abc");
  setSessionFolder(folder, locked);
  expect(loadKnownComputer()).toBeUndefined();
});

test("a session is stored encrypted, and only its owner can read the file", () => {
  setSessionFolder(folder, credentials);
  saveSessionToken("abc");
  setSessionFolder(folder, credentials);
  expect(loadSessionToken()).toBe("abc");
  expect(readFileSync(inFolder("session-v2.enc"), "utf8")).not.toContain("abc");
  if (process.platform !== "win32") {
    expect(statSync(inFolder("session-v2.enc")).mode & 0o777).toBe(0o600);
  }

  clearSessionToken();
  writeFileSync(inFolder("session-v2.enc"), "cba");
  expect(loadSessionToken()).toBeNull();
});

test("without a credential store, the session isn't stored and ends with the program", () => {
  setSessionFolder(folder, locked);
  saveSessionToken("abc");
  expect(loadSessionToken()).toBe("abc");
  setSessionFolder(folder, locked);
  expect(loadSessionToken()).toBeNull();
});

test("a token that an older version stored in plain text still works, and is encrypted when possible", () => {
  const plain = inFolder("session-v2.tok");
  writeFileSync(plain, " abc\n");
  setSessionFolder(folder, locked);
  expect(loadSessionToken()).toBe("abc");
  expect(existsSync(plain)).toBe(true);

  setSessionFolder(folder, credentials);
  expect(loadSessionToken()).toBe("abc");
  expect(existsSync(plain)).toBe(false);
  expect(readFileSync(inFolder("session-v2.enc"), "utf8")).toContain("cba");
});

test("a session is used only for its own service", () => {
  setSessionFolder(folder, credentials);
  saveSessionToken("abc");
  for (const [address, token] of [
    ["https://crm.shop.test/", null],
    ["", "abc"],
  ] as const) {
    vi.stubEnv("HV_WORKER_API_URL", address);
    setSessionFolder(folder, credentials);
    expect(loadSessionToken()).toBe(token);
  }
  vi.unstubAllEnvs();
});

test("errors while storing or reading the token don't stop the program", () => {
  setSessionFolder(folder, {
    ...credentials,
    encrypt: () => {
      throw new Error("locked");
    },
  });
  saveSessionToken("abc");
  expect(loadSessionToken()).toBe("abc");

  writeFileSync(inFolder("session-v2.enc"), "cba");
  let failing = true;
  setSessionFolder(folder, {
    ...credentials,
    decrypt: (bytes) => {
      if (failing) throw new Error("not yours");
      return credentials.decrypt(bytes);
    },
  });
  expect(loadSessionToken()).toBeNull();
  failing = false;
  expect(loadSessionToken()).toBe("abc");
});

test.each([
  [token({ userId: "u1", sub: "u2" }), "u1"],
  [token({ userId: null, sub: "ü2" }), "ü2"],
  [token({ userId: 7 }), "JWT missing user_id claim"],
  ["h.e30", "JWT missing user_id claim"],
  ["h.?.s", "JWT missing user_id claim"],
  ["", "No active session — cannot resolve current user"],
])("%s belongs to %s", async (given, result) => {
  setSessionFolder(folder, locked);
  saveSessionToken(given);
  expect(await resolveUserId().catch((error) => error.message)).toBe(result);
});
