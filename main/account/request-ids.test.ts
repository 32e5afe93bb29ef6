import { expect, onTestFinished, test, vi } from "vitest";
import { DAY_MS } from "../../domain/durations.ts";
import { withRequestId } from "./request-ids.ts";
import { WorkerApiError } from "./worker-api.ts";

test("a request without a reply keeps its id when it is repeated, but not on the next day", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ids: string[] = [];
  let isAway = true;
  const press = () =>
    withRequestId({ body: "On my way" }, async (id) => {
      ids.push(id);
      if (isAway) throw new WorkerApiError(0, "NETWORK", "It broke.");
      return id;
    }).catch(() => {});
  await press();
  vi.advanceTimersByTime(60_000);
  await press();
  vi.advanceTimersByTime(DAY_MS);
  isAway = false;
  await press();
  await press();
  expect(ids[1]).toBe(ids[0]);
  expect(new Set(ids).size).toBe(3);
});
