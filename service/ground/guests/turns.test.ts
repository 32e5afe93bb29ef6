import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { inGuestsTurn } from "./turns.ts";

test("however many guests ask from wherever, their shop's owner and other shops' guests have room", async () => {
  const underWay = { joinery: 0, bakery: 0 };
  let most = 0;
  const ask = (id: keyof typeof underWay, caller: string) =>
    inGuestsTurn({ id }, caller, async () => {
      most = Math.max(most, ++underWay[id]);
      await pause(1);
      underWay[id]--;
    });
  const flood = Array.from({ length: 100 }, (_, at) => ask("joinery", `caller ${at}`));
  await ask("bakery", "maya");
  expect(underWay.joinery).toBeGreaterThan(0);
  await Promise.all(flood);
  expect(most).toBe(2);
});
