import { expect, test } from "vitest";
import { testService } from "../testing.ts";
import { createOwnerTask, updateOwnerTask } from "./owner-tasks.ts";

test("of two equal tasks, a refund completes the open one, and a failed refund opens the last done one", async () => {
  const on = testService();
  const { account } = await on.signUp();
  const refund = { title: "Give CAD 100.00 back", notes: "" };
  const overpay = () => account.write((tx) => createOwnerTask(tx, {}, refund));
  const setNeeded = (isNeeded: boolean) =>
    account.write((tx) => updateOwnerTask(tx, {}, refund, isNeeded));
  const openTasks = () =>
    account
      .all<{ day: string }>(
        "SELECT substr(created_at, 6, 5) AS day FROM tasks WHERE completed_at IS NULL ORDER BY 1",
      )
      .map(({ day }) => day);

  on.setTime("2027-03-01T09:00:00Z");
  overpay();
  setNeeded(false);
  on.setTime("2027-06-01T09:00:00Z");
  overpay();
  setNeeded(false);
  expect(openTasks()).toEqual([]);

  on.setTime("2027-06-02T09:00:00Z");
  setNeeded(true);
  expect(openTasks()).toEqual(["06-01"]);
  on.setTime("2027-07-01T09:00:00Z");
  overpay();
  setNeeded(true);
  expect(openTasks()).toEqual(["03-01", "06-01", "07-01"]);
});
