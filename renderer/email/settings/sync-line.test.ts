import { expect, test } from "vitest";
import { syncAge } from "./sync-line.tsx";

test.each([
  [1, "just now", false],
  [59.6, "60 min ago", false],
  [60, "1 hr ago", false],
  [61, "1 hr ago", true],
  [1_500, "1 days ago", true],
])("%d minutes are shown as %j", (minutes, label, isLate) => {
  expect(syncAge(minutes)).toEqual({ label, isLate });
});
