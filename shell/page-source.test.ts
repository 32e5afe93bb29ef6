import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { filesFrom } from "./page-source.ts";

test("serves only files within the folder", async () => {
  const root = mkdtempSync(join(tmpdir(), "halvery-files-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  mkdirSync(join(root, "page"));
  mkdirSync(join(root, "page-2"));
  writeFileSync(join(root, "page/index.html"), '<!doctype html><html lang="en"><head><title>');
  writeFileSync(join(root, "page-2/secret.txt"), "secret");
  const source = filesFrom(join(root, "page"));
  const get = async (path: string) => (await source(new URL(`http://localhost${path}`)))?.text();

  expect(await get("/?query")).toBe(
    '<!doctype html><html data-host="desktop" lang="en"><head><script src="/shell/page.js"></script><script async src="/shell/late.js"></script><title>',
  );
  expect(await get("/missing.js")).toBeUndefined();
  expect(await get("/..%2fpage-2%2fsecret.txt")).toBeUndefined();
  expect(await get("/%2e%2e/page-2/secret.txt")).toBeUndefined();
});
