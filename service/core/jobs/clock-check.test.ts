import { expect, test } from "vitest";
import { DAY_MS } from "../../../domain/durations.ts";
import { watchClock } from "./clock-check.ts";

const SECOND_MS = 1_000;

test("a clock that jumps ahead is trusted after a minute, or at once when it jumps back", () => {
  let ahead = 0;
  let elapsed = 0;
  const isSteady = watchClock(
    () => elapsed + ahead,
    () => elapsed,
  );
  const after = (seconds: number) => {
    for (let i = 0; i < seconds; i++) {
      elapsed += SECOND_MS;
      if (i < seconds - 1) isSteady();
    }
    return isSteady();
  };
  expect(after(5)).toBe(true);
  ahead = 40 * DAY_MS;
  expect(after(1)).toBe(false);
  ahead = 0;
  expect(after(1)).toBe(true);
  ahead = DAY_MS;
  expect(after(60)).toBe(false);
  expect(after(1)).toBe(true);
});
