import { afterEach, expect, test, vi } from "vitest";
import { listCache } from "./list-cache.ts";

afterEach(() => {
  listCache.clearAll();
  vi.useRealTimers();
});

test("rows are valid for 30 seconds, or as long as the reader allows", () => {
  vi.useFakeTimers();
  listCache.setCached("contacts", "all", ["Anna"]);
  vi.advanceTimersByTime(30_000);
  expect(listCache.getCached("contacts", "all")).toEqual(["Anna"]);
  vi.advanceTimersByTime(1);
  expect(listCache.getCached("contacts", "all")).toBeNull();
  expect(listCache.getCached("contacts", "all", 60_000)).toEqual(["Anna"]);
});

test("a change removes all lists of its kind and no others", () => {
  listCache.setCached("contacts", "a", [1]);
  listCache.setCached("contacts", "b", [2]);
  listCache.setCached("companies", "a", [3]);
  listCache.invalidate("contacts");
  expect(listCache.getCached("contacts", "a")).toBeNull();
  expect(listCache.getCached("contacts", "b")).toBeNull();
  expect(listCache.getCached("companies", "a")).toEqual([3]);
});

test("the oldest lists are removed if there are too many rows", () => {
  const keep = (key: string) => listCache.setCached("contacts", key, Array(50_000));
  for (const key of ["a", "b", "a", "c"]) keep(key);
  const kept = ["a", "b", "c"].filter((key) => listCache.getCached("contacts", key));
  expect(kept).toEqual(["a", "c"]);
});
