import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { limitPerCaller, onePerEventLoopRound } from "./limit-per-caller.ts";

test("a thousand requests of one caller don't block other callers, and a slow one doesn't block the rest", async () => {
  const inTurn = limitPerCaller();
  const order: string[] = [];
  const send = (caller: string, takes = 1) =>
    inTurn(caller, () => pause(takes)).then(() => order.push(caller));
  const flood = Array.from({ length: 1_000 }, () => send("flood"));
  await send("maya");
  expect(order.length).toBeLessThan(100);
  await Promise.all(flood);

  const slow = Array.from({ length: 10 }, () => send("slow", 3_000));
  await send("slow");
  expect(order.filter((caller) => caller === "slow")).toHaveLength(1);
  await Promise.all(slow);
});

test("most of ten thousand simultaneous requests of one caller are refused, but not those of others", async () => {
  const inTurn = limitPerCaller();
  const send = (caller: string) => inTurn(caller, () => pause(0));
  const flood = Array.from({ length: 10_000 }, () => send("flood"));
  const refused = Promise.allSettled(flood).then(
    (all) => all.filter(({ status }) => status === "rejected").length,
  );
  await send("maya");
  expect(await refused).toBeGreaterThan(7_000);
  await send("flood");
});

test("other callers get their turn between requests that never wait", async () => {
  const inTurn = limitPerCaller();
  let answered = 0;
  const flood = Array.from({ length: 100 }, () =>
    inTurn("flood", async () => {
      answered++;
    }),
  );
  await new Promise(setImmediate);
  expect(answered).toBeLessThan(20);
  await Promise.all(flood);
  expect(answered).toBe(100);
});

test("other work runs between the requests of a thousand callers", async () => {
  const begin = onePerEventLoopRound();
  let begun = 0;
  const endless = () => {
    begun++;
    return new Promise<void>(() => {});
  };
  for (let i = 0; i < 1_000; i++) void begin(endless);
  await pause(1);
  await new Promise(setImmediate);
  const before = begun;
  await new Promise(setImmediate);
  expect(begun - before).toBeLessThan(3);
  expect(await begin(async () => "answered")).toBe("answered");
});
