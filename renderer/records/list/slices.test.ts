import { expect, test } from "vitest";
import { filterRows, sortRows, type Work } from "./slices.ts";

test("sorting in slices gives the same result as sorting at once, also for equal rows", () => {
  const rows = Array.from({ length: 1234 }, (_, id) => ({ id, size: (id * 7919) % 50 }));
  const sorted = run(
    sortRows(
      rows,
      ({ size }) => size,
      (a, b) => a - b,
    ),
  );
  expect(sorted).toEqual(rows.toSorted((a, b) => a.size - b.size));
  expect(run(filterRows(sorted, ({ size }) => size === 3)).map(({ size }) => size)).toEqual(
    rows.filter(({ size }) => size === 3).map(() => 3),
  );
});

function run<Result>(work: Work<Result>): Result {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}
