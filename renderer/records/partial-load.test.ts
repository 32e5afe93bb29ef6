import { expect, test, vi } from "vitest";
import { joinLabels, loadOrFallback } from "./partial-load.ts";

test.each([
  [[], ""],
  [["notes"], "notes"],
  [["notes", "notes", "tasks"], "notes and tasks"],
  [["notes", "tasks", "calls"], "notes, tasks and calls"],
])("%j reads as %j", (labels, text) => expect(joinLabels(labels)).toBe(text));

test("a failed side load gives its fallback and names itself", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const failed: string[] = [];
  const failure = new Error("offline");
  expect(await loadOrFallback(Promise.resolve([1]), [], "notes", failed)).toEqual([1]);
  expect(await loadOrFallback(Promise.reject(failure), [], "tasks", failed)).toEqual([]);
  expect(failed).toEqual(["tasks"]);
  expect(warn).toHaveBeenCalledWith("[load] tasks failed:", failure);
});
