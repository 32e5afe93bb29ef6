import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openSecrets } from "./secrets.ts";

test("a secret can be decrypted after a restart, but only for its owner", () => {
  const dir = mkdtempSync(join(tmpdir(), "halvery-secrets-"));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  const sealed = openSecrets(dir).seal("päss", "a");
  expect(Buffer.from(sealed).includes("päss")).toBe(false);
  expect(openSecrets(dir).open(sealed, "a")).toBe("päss");
  expect(() => openSecrets(dir).open(sealed, "b")).toThrow();
  if (process.platform !== "win32") {
    expect(statSync(join(dir, "secret.key")).mode & 0o777).toBe(0o600);
  }
});
