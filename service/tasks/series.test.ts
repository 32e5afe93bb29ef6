import { expect, test } from "vitest";
import type { ProjectedOccurrence, Task, TaskFields, TaskReply } from "../../domain/api/tasks.ts";
import { type Client, testService } from "../testing.ts";

const toronto = (date: string, time = "09:00") =>
  Temporal.PlainDateTime.from(`${date}T${time}`).toZonedDateTime("America/Toronto").toInstant();

async function person(): Promise<Client> {
  const client = await testService().signUp();
  await client.call("PATCH", "/me", { timezone: "America/Toronto" });
  return client;
}

async function create(client: Client, fields: TaskFields): Promise<Task> {
  const { body } = await client.call<TaskReply>("POST", "/tasks", { title: "Call", ...fields });
  return body.task;
}

/** What a calendar shows between two days, in Toronto's wall time; projected dates in brackets. */
async function calendar(client: Client, from: string, to: string): Promise<string[]> {
  const window = `from=${toronto(from, "00:00")}&to=${toronto(to, "23:59")}`;
  const { body } = await client.call<{ tasks: (Task | ProjectedOccurrence)[] }>(
    "GET",
    `/tasks?${window}`,
  );
  return body.tasks.map((task) => {
    const wall = Temporal.Instant.from(task.due_at ?? "")
      .toZonedDateTimeISO("America/Toronto")
      .toPlainDateTime()
      .toString({ smallestUnit: "minute" })
      .slice(5);
    const text = `${wall}${task.is_done ? " done" : ""}${task.title === "Call" ? "" : ` ${task.title}`}`;
    return "is_virtual" in task ? `(${text})` : text;
  });
}

async function open(client: Client, root: string, date: string, time?: string): Promise<Task> {
  const { body } = await client.call<TaskReply>("POST", `/tasks/${root}/materialize`, {
    due_at: toronto(date, time).toString(),
  });
  return body.task;
}

test("a series keeps its time of day through both clock changes", async () => {
  const client = await person();
  await create(client, {
    kind: "event",
    recurrence: "weekly",
    due_at: toronto("2026-03-01").toString(),
    end_at: toronto("2026-03-01", "10:30").toString(),
  });
  expect(await calendar(client, "2026-03-01", "2026-03-15")).toEqual([
    "03-01T09:00",
    "(03-08T09:00)",
    "(03-15T09:00)",
  ]);
  expect(await calendar(client, "2026-10-24", "2026-11-08")).toEqual([
    "(10-25T09:00)",
    "(11-01T09:00)",
    "(11-08T09:00)",
  ]);
});

test("moving, finishing or deleting one date leaves the others alone", async () => {
  const client = await person();
  const root = await create(client, { recurrence: "weekly", due_at: `${toronto("2027-03-01")}` });
  const moved = await open(client, root.id, "2027-03-08");
  await client.call("PATCH", `/tasks/${moved.id}`, { due_at: `${toronto("2027-03-10", "15:00")}` });
  const done = await open(client, root.id, "2027-03-15");
  await client.call("PATCH", `/tasks/${done.id}`, { is_done: true });
  const gone = await open(client, root.id, "2027-03-29");
  await client.call("DELETE", `/tasks/${gone.id}?scope=occurrence`);
  // The first date moves like any other.
  await client.call("PATCH", `/tasks/${root.id}`, { due_at: `${toronto("2027-03-02")}` });

  const expected = [
    "03-02T09:00",
    "03-10T15:00",
    "03-15T09:00 done",
    "03-22T09:00",
    "(04-05T09:00)",
  ];
  expect(await calendar(client, "2027-03-01", "2027-04-05")).toEqual(expected);
  // Opened again, a date is the same task; a deleted one stays deleted.
  expect((await open(client, root.id, "2027-03-08")).id).toBe(moved.id);
  const again = await client.call("POST", `/tasks/${root.id}/materialize`, {
    due_at: `${toronto("2027-03-29")}`,
  });
  expect(again).toMatchObject({ status: 404, body: { error: "NOT_FOUND" } });
  expect(await calendar(client, "2027-03-01", "2027-04-05")).toEqual(expected);
});
