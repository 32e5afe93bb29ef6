import { expect, test } from "vitest";
import type { TasksReply } from "../../domain/api/tasks.ts";
import { shop } from "./testing.ts";

test("the note to send a link to the video meeting goes once the owner has entered a link", async () => {
  const { service, maya, book, meetings } = await shop();
  await book("2027-03-02T15:00:00.000Z");
  const id = meetings()[0]?.id ?? "";
  await maya.call("PATCH", `/tasks/${id}`, { recurrence: "weekly" });
  /** Returns which of this week's and next week's notes still ask for the link. */
  const remindersAt = async (location: string, query = "") => {
    await maya.call("PATCH", `/tasks/${id}${query}`, { location });
    await service.service.tick();
    const weeks = "/tasks?from=2027-03-01T00:00:00Z&to=2027-03-12T00:00:00Z";
    const { tasks } = (await maya.call<TasksReply>("GET", weeks)).body;
    return tasks.map(({ notes }) => notes?.includes("Send Ruth Castellan the link"));
  };
  expect(await remindersAt("Zoom")).toEqual([true, true]);
  expect(await remindersAt("https://meet.example.test/ruth")).toEqual([false, true]);
  expect(await remindersAt("https://meet.example.test/all", "?scope=future")).toEqual([
    false,
    false,
  ]);
});
