import { readdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { newDataDir, startProgram } from "./testing.ts";

test("if the file with the records is missing, the program says so, and continues when it is back", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  const page = await first.page();
  await page.getByText("Sign in").first().waitFor();
  const reply = await page.evaluate("api.auth.signUp('maya@shop.test', 'correct horse', 'Maya')");
  expect(reply).toMatchObject({ ok: true });
  first.process.kill("SIGTERM");
  await first.ended;

  const folder = join(dataDir, "service/accounts");
  const name = readdirSync(folder).find((file) => file.endsWith(".db")) ?? "";
  renameSync(join(folder, name), join(dataDir, name));
  const again = await startProgram(dataDir).page();
  await again.getByText(`The file with your records is missing: ${join(folder, name)}`).waitFor();
  expect(readdirSync(folder).filter((file) => file.endsWith(".db"))).toEqual([]);

  renameSync(join(dataDir, name), join(folder, name));
  await again.getByRole("button", { name: "Try again" }).click();
  await again.getByRole("heading", { name: "Welcome to Halvery" }).waitFor();
});
