import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { claimInstance } from "./single-instance.ts";

test("a start that can't write its key, as on a full disk, still works", async () => {
  const folder = mkdtempSync(join(tmpdir(), "halvery-instance-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, "instance-key"));
  expect(await claimInstance(folder, async () => [])).toMatchObject({ first: true });
});

test("a second start without an answer asks again, until the first one is ready", async () => {
  const folder = mkdtempSync(join(tmpdir(), "halvery-instance-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const first = await claimInstance(folder, async () => []);
  if (!first.first) throw new Error("Somebody else holds a new folder.");
  const heard: string[][] = [];
  first.onSecondStart(async (args) => {
    heard.push(args);
    if (heard.length === 1) return null;
    if (heard.length === 2) throw new Error("The window has just been closed.");
    return "Here.";
  });
  expect(await claimInstance(folder, async () => ["a link"])).toEqual({
    first: false,
    answer: "Here.",
  });
  expect(heard).toEqual([["a link"], ["a link"], ["a link"]]);
});
