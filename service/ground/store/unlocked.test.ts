import { expect, test, vi } from "vitest";
import { testService, writeBeside } from "../../testing.ts";
import { unlocked, whileAtWork } from "./unlocked.ts";

test("a helper of the service is waited for to its end, and nobody else for good", async () => {
  const { account } = await testService().signUp();
  let hours = 0;
  vi.spyOn(performance, "now").mockImplementation(() => ++hours * 3_600_000);
  writeBeside(account);
  await unlocked(account);
  expect(account.connection.isLocked()).toBe(true);
  await whileAtWork(account.id, unlocked(account));
  expect(account.connection.isLocked()).toBe(false);
  vi.restoreAllMocks();
});
