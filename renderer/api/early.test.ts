import { expect, test } from "vitest";
import { readEarly } from "./early.ts";
import { endThisSession } from "./this-session.ts";

test("what was asked for early is taken over once, and never by the next user", async () => {
  let asked = 0;
  const answer = readEarly(async () => ++asked);
  answer.begin();
  expect(await Promise.all([answer.next(), answer.next()])).toEqual([1, 2]);
  answer.begin();
  endThisSession();
  expect(await answer.next()).toBe(4);
});
