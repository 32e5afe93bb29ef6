import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { storeBody } from "./store-body.ts";

vi.mock("node:fs/promises", async (original) => ({
  ...(await original<typeof import("node:fs/promises")>()),
  statfs: async () => ({ bavail: 2 ** 18, bsize: 2 ** 12 }),
}));

test("if the disk is nearly full, only small requests are accepted", async () => {
  const folder = mkdtempSync(join(tmpdir(), "halvery-received-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const megabyte = new Uint8Array(2 ** 20);
  const sent = (megabytes: number) => new Response(new Blob(Array(megabytes).fill(megabyte))).body;
  const take = async (megabytes: number) => {
    const body = await storeBody(sent(megabytes) as ReadableStream<Uint8Array>, folder);
    return (await new Response(body).bytes()).length;
  };
  expect(await take(3)).toBe(3 * 2 ** 20);
  await expect(take(65)).rejects.toMatchObject({ code: "STORAGE_FULL" });
  expect(readdirSync(folder)).toEqual([]);
});
