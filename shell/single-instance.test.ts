import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { claimInstance } from "./single-instance.ts";

test("a start that can't write its key, as on a full disk, still goes on and can tell its user so", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), "halvery-instance-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, "instance-key"));
  expect(await claimInstance(folder, [])).toMatchObject({ first: true });
});
