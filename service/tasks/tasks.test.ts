import { expect, test } from "vitest";
import type { Task, TaskFields, TaskReply } from "../../domain/api/tasks.ts";
import { testService } from "../testing.ts";

const EVENT: TaskFields = {
  title: "Visit",
  kind: "event",
  due_at: "2027-03-01T09:00:00Z",
  end_at: "2027-03-01T10:00:00Z",
};

test.each<[string, object]>([
  ["title", { title: "  " }],
  ["title", { title: "x".repeat(1_000_000) }],
  ["due_at", { due_at: "2027-02-30T09:00:00Z" }],
  ["due_at", { due_at: "tomorrow" }],
  ["due_at", { due_at: null, recurrence: "daily" }],
  ["end_at", { end_at: "2027-03-01T08:59:00Z" }],
  ["kind", { kind: "party" }],
  ["color_id", { color_id: "12" }],
  ["contact_id", { contact_id: "somebody else's" }],
  ["recurrence", { recurrence: "hourly" }],
  ["recurrence_end_date", { recurrence: "daily", recurrence_end_date: "2027-02-29" }],
  ["recurrence_end_date", { recurrence: "daily", recurrence_end_date: "2027-02-28" }],
  ["recurrence_root", { recurrence_root: "another" }],
])("a wrong %s is refused by its name, and nothing is stored (%#)", async (field, wrong) => {
  const client = await testService().signUp();
  const made = await client.call("POST", "/tasks", { ...EVENT, ...wrong });
  expect(made).toMatchObject({ status: 400, body: { error: "INVALID_BODY", field } });

  const { body } = await client.call<TaskReply>("POST", "/tasks", EVENT);
  const changed = await client.call("PATCH", `/tasks/${body.task.id}`, wrong);
  expect(changed).toMatchObject({ status: 400, body: { field } });
  const tasks = client.account.all("SELECT title, due_at, recurrence, recurrence_root FROM tasks");
  expect(tasks).toEqual([
    { title: "Visit", due_at: "2027-03-01T09:00:00.000Z", recurrence: null, recurrence_root: null },
  ]);
});

test("a moved event keeps its length, and a task has no end", async () => {
  const client = await testService().signUp();
  const made = await client.call<TaskReply>("POST", "/tasks", EVENT);
  const patch = async (fields: TaskFields) =>
    (await client.call<TaskReply>("PATCH", `/tasks/${made.body.task.id}`, fields)).body.task;
  await patch({ notified_at: "2027-03-01T08:55:00Z" });
  expect(await patch({ due_at: "2027-03-02T15:00:00+01:00" })).toMatchObject({
    due_at: "2027-03-02T14:00:00.000Z",
    end_at: "2027-03-02T15:00:00.000Z",
    notified_at: null,
  });
  expect(await patch({ kind: "task" })).toMatchObject({ kind: "task", end_at: null });
});

test("a text that somebody else has changed meanwhile is returned, and not overwritten", async () => {
  const client = await testService().signUp();
  const { body } = await client.call<TaskReply>("POST", "/tasks", {
    ...EVENT,
    notes: "Bring tape",
  });
  const patch = (fields: object) => client.call("PATCH", `/tasks/${body.task.id}`, fields);
  const before = { notes: "Bring tape" };
  await patch({ notes: "Bring tape and a lamp", before });
  expect(await patch({ notes: "Bring tape and a lamp", before })).toMatchObject({ status: 200 });
  expect(await patch({ title: "Measure", notes: "Bring keys", before })).toMatchObject({
    status: 409,
    body: { error: "CHANGED", present: { notes: "Bring tape and a lamp" } },
  });
  expect(client.account.all("SELECT title FROM tasks")).toEqual([{ title: "Visit" }]);
});

test("a task that somebody else has moved meanwhile isn't moved again", async () => {
  const client = await testService().signUp();
  const { body } = await client.call<TaskReply>("POST", "/tasks", EVENT);
  const { id, due_at, end_at } = body.task;
  const move = (due: string) =>
    client.call("PATCH", `/tasks/${id}`, { due_at: due, before: { due_at, end_at } });
  const later = "2027-03-02T09:00:00.000Z";
  expect(await move(later)).toMatchObject({ status: 200 });
  expect(await move(later)).toMatchObject({ status: 200 });
  expect(await move("2027-03-03T09:00:00.000Z")).toMatchObject({
    status: 409,
    body: { error: "CHANGED", present: { due_at: later } },
  });
});

test("repeated requests give only one event and one line in the activity log", async () => {
  const client = await testService().signUp();
  const { body } = await client.call<TaskReply>("POST", "/tasks", EVENT);
  const path = `/tasks/${body.task.id}`;
  for (let n = 0; n < 2; n++) await client.call("PATCH", path, { title: "Call", is_priority: 1 });
  for (let n = 0; n < 2; n++) await client.call("PATCH", path, { is_done: true });
  for (let n = 0; n < 2; n++) expect((await client.call("DELETE", path)).status).toBe(200);
  const names = (sql: string) => client.account.all<{ name: string }>(sql).map(({ name }) => name);
  expect(names("SELECT name FROM events ORDER BY rowid")).toEqual([
    "task.created",
    "task.updated",
    "task.completed",
    "task.deleted",
  ]);
  expect(names("SELECT action AS name FROM activity ORDER BY rowid")).toEqual([
    "created",
    "completed",
    "deleted",
  ]);
});

test("tasks of today and overdue tasks follow the account's time zone", async () => {
  const service = testService();
  const client = await service.signUp();
  await client.call("PATCH", "/me", { timezone: "America/Toronto" });
  // The evening of 2 March in Toronto.
  service.setTime("2027-03-03T02:00:00Z");
  for (const [title, due_at] of Object.entries({
    yesterday: "2027-03-02T04:59:00Z",
    "all day": "2027-03-02T05:00:00Z",
    noon: "2027-03-02T17:00:00Z",
    night: "2027-03-03T04:00:00Z",
    tomorrow: "2027-03-03T05:00:00Z",
  })) {
    await client.call("POST", "/tasks", { title, due_at });
  }
  const repeating = { title: "daily", recurrence: "daily", due_at: "2027-02-27T15:00:00Z" };
  await client.call("POST", "/tasks", repeating);
  const titles = async (due: string) => {
    const { body } = await client.call<{ tasks: Task[] }>("GET", `/tasks?status=open&due=${due}`);
    return body.tasks.map((task) => task.title);
  };
  expect(await titles("today")).toEqual(["all day", "daily", "noon", "night"]);
  expect(await titles("overdue")).toEqual(["daily", "yesterday", "noon"]);
});

test("a search shows coming events before past ones", async () => {
  const client = await testService().signUp();
  for (const due_at of ["2027-02-01T09:00:00Z", "2027-03-05T09:00:00Z"]) {
    await client.call("POST", "/tasks", { ...EVENT, due_at, end_at: null });
  }
  const { body } = await client.call<{ tasks: Task[] }>("GET", "/tasks?search=visit&limit=5");
  expect(body.tasks.map(({ due_at }) => due_at?.slice(0, 7))).toEqual(["2027-03", "2027-02"]);
});
