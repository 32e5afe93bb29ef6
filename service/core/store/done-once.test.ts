import { expect, onTestFinished, test, vi } from "vitest";
import { HOUR_MS } from "../../../domain/durations.ts";
import { REMEMBERED_SECONDS_HEADER } from "../../../domain/repeated.ts";
import { lockBriefly, testService } from "../../testing.ts";
import { refuse } from "../refusal.ts";
import type { Account } from "./account.ts";
import { runOnceAsync } from "./done-once.ts";

test("work that ends during an import is stored, and not done again", async () => {
  const { account } = await testService().signUp();
  let times = 0;
  const send = () =>
    runOnceAsync(account, "a text", {
      async run() {
        lockBriefly(account);
        return { sent: ++times };
      },
    });
  expect(await send()).toEqual({ sent: 1 });
  expect(await send()).toEqual({ sent: 1 });
});

test("a request that was refused during an import can be repeated", async () => {
  const { account } = await testService().signUp();
  const refused = runOnceAsync(account, "a text", {
    async run() {
      lockBriefly(account);
      throw refuse("NO_PHONE_NUMBER", "Get a number first.");
    },
  });
  await expect(refused).rejects.toThrow("Get a number first.");
  expect(await runOnceAsync(account, "a text", { run: async () => ({ sent: 1 }) })).toEqual({
    sent: 1,
  });
});

test("work that was done returns its reply even if the disk is full by then", async () => {
  const { account } = await testService().signUp();
  const log = vi.spyOn(console, "error").mockReturnValue();
  const run = async ({ write }: Account) => {
    write(() => {});
    vi.spyOn(account, "write").mockImplementationOnce(() => {
      throw refuse("STORAGE_FULL", "The disk is full.");
    });
    return { sent: 1 };
  };
  expect(await runOnceAsync(account, "a text", { run })).toEqual({ sent: 1 });
  expect(log).toHaveBeenCalled();
  await expect(runOnceAsync(account, "a text", { run })).rejects.toThrow("nobody knows");
  log.mockRestore();
});

test("the same id after a day is a new request", async () => {
  const tests = testService();
  const { account } = await tests.signUp();
  let times = 0;
  const send = () => runOnceAsync(account, "a text", { run: async () => ({ sent: ++times }) });
  await send();
  tests.setTime(23 * HOUR_MS);
  expect(await send()).toEqual({ sent: 1 });
  tests.setTime(2 * HOUR_MS);
  expect(await send()).toEqual({ sent: 2 });
  expect(await send()).toEqual({ sent: 2 });
});

test("desktops learn how long replies are remembered", async () => {
  const { service } = testService();
  const { headers } = await service.fetch(new Request("http://localhost/", { method: "HEAD" }));
  expect(headers.get(REMEMBERED_SECONDS_HEADER)).toBe("120");
});

test("a request that only reads writes nothing, and runs again after two minutes", async () => {
  const { account } = await testService().signUp();
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  let times = 0;
  const ask = () =>
    runOnceAsync(account, "a list", {
      run: async () => ({ asked: ++times }),
      toStored: () => null,
    });
  const { writes } = account;
  expect(await ask()).toEqual({ asked: 1 });
  expect(await ask()).toEqual({ asked: 1 });
  vi.advanceTimersByTime(120_000);
  expect(await ask()).toEqual({ asked: 2 });
  expect(account.writes).toBe(writes);
});
