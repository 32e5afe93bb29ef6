/**
 * Long work on many rows, done in slices so that the page never freezes. The work is a generator that yields regularly.
 * Short work returns its result at once. While long work runs, the last result stays.
 */
import { type DependencyList, useEffect, useMemo, useRef, useState } from "react";

export type Work<Result> = Generator<void, Result>;

const SLICE_MS = 12;
const ROWS_PER_CHECK = 100;

export function useSliced<Result>(
  start: () => Work<Result>,
  dependencies: DependencyList,
  first: Result,
): Result {
  const run = useMemo(() => {
    const work = start();
    return { work, done: advance(work) };
  }, dependencies);
  const [lateResult, setLate] = useState<{ run: object; result: Result } | null>(null);
  const shown = useRef(first);

  useEffect(() => {
    if (run.done) return;
    let isCurrent = true;
    void finish(run.work, () => isCurrent).then((result) => {
      if (isCurrent) setLate({ run, result });
    });
    return () => {
      isCurrent = false;
    };
  }, [run]);

  if (run.done) shown.current = run.done.value;
  else if (lateResult?.run === run) shown.current = lateResult.result;
  return shown.current;
}

function advance<Result>(work: Work<Result>): { value: Result } | null {
  const end = performance.now() + SLICE_MS;
  do {
    const step = work.next();
    if (step.done) return { value: step.value };
  } while (performance.now() < end);
  return null;
}

/** For work whose result isn't rendered. The promise stays pending if the result isn't wanted any more. */
export async function finish<Result>(work: Work<Result>, isWanted = () => true): Promise<Result> {
  while (isWanted()) {
    await new Promise((next) => setTimeout(next));
    const done = advance(work);
    if (done) return done.value;
  }
  return new Promise(() => {});
}

export function* filterRows<Row>(
  rows: readonly Row[],
  matches: (row: Row) => boolean,
): Work<Row[]> {
  const found: Row[] = [];
  for (const [index, row] of rows.entries()) {
    if (matches(row)) found.push(row);
    if (index % ROWS_PER_CHECK === 0) yield;
  }
  return found;
}

/** A stable sort, which computes each row's key once. */
export function* sortRows<Row, Key>(
  rows: readonly Row[],
  keyOf: (row: Row) => Key,
  compare: (a: Key, b: Key) => number,
): Work<Row[]> {
  type Keyed = { row: Row; key: Key };
  let runs: Keyed[][] = [];
  for (let at = 0; at < rows.length; at += ROWS_PER_CHECK) {
    const part = rows.slice(at, at + ROWS_PER_CHECK).map((row) => ({ row, key: keyOf(row) }));
    runs.push(part.sort((a, b) => compare(a.key, b.key)));
    yield;
  }
  while (runs.length > 1) {
    const merged: Keyed[][] = [];
    for (let at = 0; at < runs.length; at += 2) {
      merged.push(yield* merge(runs[at] ?? [], runs[at + 1] ?? [], compare));
    }
    runs = merged;
  }
  return (runs[0] ?? []).map(({ row }) => row);
}

function* merge<Item extends { key: Key }, Key>(
  left: Item[],
  right: Item[],
  compare: (a: Key, b: Key) => number,
): Work<Item[]> {
  const merged: Item[] = [];
  let [l, r] = [0, 0];
  while (l < left.length || r < right.length) {
    const [leftItem, rightItem] = [left[l], right[r]];
    const fromLeft = leftItem && (!rightItem || compare(leftItem.key, rightItem.key) <= 0);
    merged.push((fromLeft ? leftItem : rightItem) as Item);
    if (fromLeft) l++;
    else r++;
    if (merged.length % (10 * ROWS_PER_CHECK) === 0) yield;
  }
  return merged;
}
