import { expect, test } from "vitest";
import { preloadable } from "./preloadable.ts";
import { endThisSession } from "./this-session.ts";

test("an early reply is used once, and never for the next user", async () => {
  let asked = 0;
  const answer = preloadable(async () => ++asked);
  answer.preload();
  expect(await Promise.all([answer.load(), answer.load()])).toEqual([1, 2]);
  answer.preload();
  endThisSession();
  expect(await answer.load()).toBe(4);
});
