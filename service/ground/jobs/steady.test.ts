import { expect, test } from "vitest";
import { watchClock } from "./steady.ts";

const SECOND = 1_000;
const DAY = 86_400 * SECOND;

test("a clock that jumps ahead is believed after a minute, and at once when it jumps back", () => {
  let ahead = 0;
  let elapsed = 0;
  const isSteady = watchClock(
    () => elapsed + ahead,
    () => elapsed,
  );
  const after = (seconds: number) => {
    for (let i = 0; i < seconds; i++) {
      elapsed += SECOND;
      if (i < seconds - 1) isSteady();
    }
    return isSteady();
  };
  expect(after(5)).toBe(true);
  ahead = 40 * DAY;
  expect(after(1)).toBe(false);
  ahead = 0;
  expect(after(1)).toBe(true);
  ahead = DAY;
  expect(after(60)).toBe(false);
  expect(after(1)).toBe(true);
});
