import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { inGuestsTurn } from "./limit-guests.ts";

test("many guests of one shop don't block its owner or guests of other shops", async () => {
  let [underWay, most, answered] = [0, 0, 0];
  const flood = Array.from({ length: 100 }, (_, at) =>
    inGuestsTurn({ id: "joinery" }, `caller ${at}`, async () => {
      most = Math.max(most, ++underWay);
      await pause(1);
      underWay--;
      answered++;
    }),
  );
  await inGuestsTurn({ id: "bakery" }, "maya", () => pause(1));
  expect(answered).toBeLessThan(50);
  await Promise.all(flood);
  expect(most).toBe(2);
});
