import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findOwnMail } from "./own-mail.ts";

test("the newest mail to an address is found, and nobody else's", async () => {
  const folder = mkdtempSync(join(tmpdir(), "halvery-outbox-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, "outbox"));
  const mails = { "1-a": "maya@shop.test", "2-b": "maya@shop.test", "3-c": "amaya@shop.test" };
  for (const [name, to] of Object.entries(mails)) {
    writeFileSync(join(folder, "outbox", `${name}.eml`), `From: x\r\nTo: ${to}\r\n\r\nHello`);
  }
  expect(await findOwnMail(folder, "Maya@shop.test")).toBe(join(folder, "outbox/2-b.eml"));
  expect(await findOwnMail(folder, "a@shop.test")).toBeUndefined();
});
