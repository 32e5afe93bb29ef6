import { expect, test } from "vitest";
import { loadTask } from "../tasks/rows.ts";
import { shop } from "./testing.ts";

test("the note to send a link to the video meeting goes once the owner has entered a link", async () => {
  const { service, maya, book, meetings } = await shop();
  await book("2027-03-02T15:00:00.000Z");
  const id = meetings()[0]?.id ?? "";
  const notesAt = async (location: string) => {
    await maya.call("PATCH", `/tasks/${id}`, { location });
    await service.service.tick();
    return loadTask(maya.account, id).notes;
  };
  expect(await notesAt("Zoom")).toContain("Send Ruth Castellan the link");
  expect(await notesAt("https://meet.example.test/ruth")).not.toContain("Send");
});
