/**
 * Work over many rows, done between the frames so that the page never freezes. Work is a generator that yields now
 * and then; what is quickly done is there at once, and until slow work is, the result before it stays.
 */
import { type DependencyList, useEffect, useMemo, useRef, useState } from "react";

export type Work<Result> = Generator<void, Result>;

const SLICE_MS = 12;
const ROWS_A_LOOK = 100;

export function useSliced<Result>(
  start: () => Work<Result>,
  dependencies: DependencyList,
  first: Result,
): Result {
  const run = useMemo(() => {
    const work = start();
    return { work, done: advance(work) };
  }, dependencies);
  const [late, setLate] = useState<{ run: object; result: Result } | null>(null);
  const shown = useRef(first);

  useEffect(() => {
    if (run.done) return;
    let wanted = true;
    void finish(run.work, () => wanted).then((result) => {
      if (wanted) setLate({ run, result });
    });
    return () => {
      wanted = false;
    };
  }, [run]);

  if (run.done) shown.current = run.done.value;
  else if (late?.run === run) shown.current = late.result;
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

/** For work whose result isn't drawn. It never answers once nobody wants the result. */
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
    if (index % ROWS_A_LOOK === 0) yield;
  }
  return found;
}

/** Stable. Each row's key is worked out once. */
export function* sortRows<Row, Key>(
  rows: readonly Row[],
  keyOf: (row: Row) => Key,
  compare: (a: Key, b: Key) => number,
): Work<Row[]> {
  type Keyed = { row: Row; key: Key };
  let runs: Keyed[][] = [];
  for (let at = 0; at < rows.length; at += ROWS_A_LOOK) {
    const part = rows.slice(at, at + ROWS_A_LOOK).map((row) => ({ row, key: keyOf(row) }));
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
    const [one, other] = [left[l], right[r]];
    const fromLeft = one && (!other || compare(one.key, other.key) <= 0);
    merged.push((fromLeft ? one : other) as Item);
    if (fromLeft) l++;
    else r++;
    if (merged.length % (10 * ROWS_A_LOOK) === 0) yield;
  }
  return merged;
}
