import { expect, test } from "vitest";
import type { ProjectedOccurrence, Task, TaskFields, TaskReply } from "../../domain/api/tasks.ts";
import { type Client, testService } from "../testing.ts";

const toronto = (date: string, time = "09:00") =>
  Temporal.PlainDateTime.from(`${date}T${time}`).toZonedDateTime("America/Toronto").toInstant();

async function createClient(): Promise<Client> {
  const client = await testService().signUp();
  await client.call("PATCH", "/me", { timezone: "America/Toronto" });
  return client;
}

async function create(client: Client, fields: TaskFields): Promise<Task> {
  const { body } = await client.call<TaskReply>("POST", "/tasks", { title: "Call", ...fields });
  return body.task;
}

/** Lists what a calendar shows between two days, in Toronto time. Dates that aren't stored are in brackets. */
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
  const client = await createClient();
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
  const client = await createClient();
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

const TIMES = { due_at: `${toronto("2027-03-01")}`, end_at: `${toronto("2027-03-01", "10:00")}` };

/** Creates a weekly event on Mondays, and opens its third date, 15 March. */
async function weekly(client: Client): Promise<{ root: string; third: string }> {
  const root = await create(client, { kind: "event", recurrence: "weekly", ...TIMES });
  return { root: root.id, third: (await open(client, root.id, "2027-03-15")).id };
}

test.each<[string, TaskFields, string[]]>([
  [
    "a new title",
    { title: "Visit" },
    ["03-01T09:00", "(03-08T09:00)", "03-15T09:00 Visit", "03-22T09:00 Visit", "03-30T12:00 Visit"],
  ],
  [
    "a new time",
    { due_at: `${toronto("2027-03-15", "14:00")}` },
    ["03-01T09:00", "(03-08T09:00)", "03-15T14:00", "03-22T14:00", "03-30T12:00"],
  ],
  [
    "a new weekday",
    { due_at: `${toronto("2027-03-17")}` },
    ["03-01T09:00", "(03-08T09:00)", "03-17T09:00", "03-24T09:00", "03-30T12:00"],
  ],
  [
    "an earlier day",
    { due_at: `${toronto("2027-03-12")}` },
    ["03-01T09:00", "(03-08T09:00)", "03-12T09:00", "03-19T09:00", "03-30T12:00"],
  ],
  [
    "an end",
    { recurrence_end_date: "2027-03-20" },
    ["03-01T09:00", "(03-08T09:00)", "03-15T09:00"],
  ],
  [
    "no repeat",
    { recurrence: null },
    ["03-01T09:00", "(03-08T09:00)", "03-15T09:00", "03-30T12:00"],
  ],
])("this and all later dates get %s", async (_, patch, expected) => {
  const client = await createClient();
  const { root, third } = await weekly(client);
  // Later dates: one without changes, one that was moved to a Tuesday, and a deleted one.
  await open(client, root, "2027-03-22");
  const moved = await open(client, root, "2027-03-29");
  await client.call("PATCH", `/tasks/${moved.id}`, { due_at: `${toronto("2027-03-30", "12:00")}` });
  const gone = await open(client, root, "2027-04-05");
  await client.call("DELETE", `/tasks/${gone.id}?scope=occurrence`);

  const change = () => client.call("PATCH", `/tasks/${third}?scope=future`, patch);
  expect((await change()).status).toBe(200);
  expect(await calendar(client, "2027-03-01", "2027-04-08")).toEqual(expected);
  // The reply was lost, so the request is repeated.
  expect((await change()).status).toBe(200);
  expect(await calendar(client, "2027-03-01", "2027-04-08")).toEqual(expected);
});

test("a new repeat counts from the date where it was chosen", async () => {
  const client = await createClient();
  const { root, third } = await weekly(client);
  await open(client, root, "2027-03-22");
  await client.call("PATCH", `/tasks/${third}`, { due_at: `${toronto("2027-03-16", "15:00")}` });
  const changed = await client.call<TaskReply>("PATCH", `/tasks/${third}`, {
    recurrence: "monthly",
  });
  expect(changed.body.task.recurrence).toBe("monthly");
  expect(await calendar(client, "2027-03-01", "2027-05-16")).toEqual([
    "03-01T09:00",
    "(03-08T09:00)",
    "03-16T15:00",
    "(04-16T15:00)",
    "(05-16T15:00)",
  ]);
});

test("working days that were moved to a Saturday move on like the others", async () => {
  const client = await createClient();
  const root = await create(client, { recurrence: "weekdays", due_at: `${toronto("2027-03-01")}` });
  for (const [day, moved] of [
    ["2027-03-03", "2027-03-06"],
    ["2027-03-02", "2027-03-03"],
  ] as const) {
    const { id } = await open(client, root.id, day);
    await client.call("PATCH", `/tasks/${id}?scope=future`, { due_at: `${toronto(moved)}` });
  }
  expect(await calendar(client, "2027-03-01", "2027-03-08")).toEqual([
    "03-01T09:00",
    "03-03T09:00",
    "03-04T09:00",
    "(03-05T09:00)",
    "(03-08T09:00)",
  ]);
});

test("later dates don't run into those that repeat in another way", async () => {
  const client = await createClient();
  const root = await create(client, { recurrence: "daily", due_at: `${toronto("2027-03-01")}` });
  const other = await open(client, root.id, "2027-03-05");
  await client.call("PATCH", `/tasks/${other.id}`, { recurrence: "weekly" });
  const { id } = await open(client, root.id, "2027-03-03");
  const before = await calendar(client, "2027-03-01", "2027-03-31");
  const moved = await client.call("PATCH", `/tasks/${id}?scope=future`, {
    due_at: `${toronto("2027-03-04")}`,
  });
  expect(moved).toMatchObject({ status: 409, body: { error: "CONFLICT" } });
  expect(await calendar(client, "2027-03-01", "2027-03-31")).toEqual(before);
});

test("a completed task brings its next date once, and only once", async () => {
  const client = await createClient();
  const root = await create(client, { recurrence: "monthly", due_at: `${toronto("2027-01-31")}` });
  for (const is_done of [true, true, false, true]) {
    await client.call("PATCH", `/tasks/${root.id}`, { is_done });
  }
  const shown = await calendar(client, "2027-01-01", "2027-03-31");
  expect(shown).toEqual(["01-31T09:00 done", "02-28T09:00", "(03-31T09:00)"]);
});

test("the id of a series stays valid when its first date is deleted", async () => {
  const client = await createClient();
  const { root, third } = await weekly(client);
  await client.call("PATCH", `/tasks/${third}`, { title: "Visit" });
  const path = `/tasks/${root}?scope=occurrence&date=`;

  // The second request repeats the first. It must not delete another date.
  for (const date of ["2027-03-01", "2027-03-01"]) await client.call("DELETE", path + date);
  expect(await calendar(client, "2027-03-01", "2027-03-22")).toEqual([
    "03-08T09:00",
    "03-15T09:00 Visit",
    "(03-22T09:00)",
  ]);
  // The next date is stored as a task already. It takes over the id of the series.
  await client.call("DELETE", `${path}2027-03-08`);
  const patched = await client.call<TaskReply>("PATCH", `/tasks/${root}`, { is_priority: 1 });
  expect(patched.body.task).toMatchObject({ title: "Visit", recurrence_root: root });
  expect((await client.call("DELETE", `${path}2027-01-01`)).status).toBe(409);

  const several = { ids: [root], request_id: "one" };
  const replies = [several, several].map((body) => client.call("DELETE", "/tasks", body));
  const [first, again] = await Promise.all(replies);
  expect(again).toEqual(first);
  expect(await calendar(client, "2027-03-01", "2027-03-22")).toEqual(["03-22T09:00"]);
});

test("deleting this and the later dates keeps the earlier ones, deleting the series keeps none", async () => {
  const client = await createClient();
  const { root, third } = await weekly(client);
  const early = await open(client, root, "2027-03-08");
  // This date now comes after the third one, so it is deleted with it.
  await client.call("PATCH", `/tasks/${early.id}`, { due_at: `${toronto("2027-03-16")}` });
  for (let n = 0; n < 2; n++) await client.call("DELETE", `/tasks/${third}?scope=future`);
  expect(await calendar(client, "2027-03-01", "2027-05-01")).toEqual(["03-01T09:00"]);

  await client.call("PATCH", `/tasks/${root}`, { recurrence_end_date: null });
  const last = await open(client, root, "2027-04-05");
  await client.call("PATCH", `/tasks/${last.id}?scope=future`, { title: "Visit" });
  await client.call("DELETE", `/tasks/${last.id}?scope=series`);
  expect(await calendar(client, "2027-03-01", "2027-12-31")).toEqual([]);
});

test("a date that was taken out of its series doesn't appear twice when the series goes on again", async () => {
  const client = await createClient();
  const { root, third } = await weekly(client);
  await client.call("PATCH", `/tasks/${third}`, { recurrence: null });
  await client.call("PATCH", `/tasks/${root}`, { recurrence_end_date: null });
  expect(await calendar(client, "2027-03-01", "2027-03-22")).toEqual([
    "03-01T09:00",
    "(03-08T09:00)",
    "03-15T09:00",
    "(03-22T09:00)",
  ]);
});

test("a series is deleted and restored with its contact", async () => {
  const client = await createClient();
  const made = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
  });
  const { id } = made.body.contact;
  await create(client, {
    contact_id: id,
    recurrence: "weekly",
    due_at: `${toronto("2027-03-01")}`,
  });
  await client.call("DELETE", `/contacts/${id}`);
  expect(await calendar(client, "2027-03-01", "2027-03-08")).toEqual([]);
  await client.call("POST", "/contacts/restore", { ids: [id] });
  expect(await calendar(client, "2027-03-01", "2027-03-08")).toEqual([
    "03-01T09:00",
    "(03-08T09:00)",
  ]);
});

test("a date that was deleted with its contact comes back only with that contact", async () => {
  const service = testService();
  const client = await service.signUp();
  await client.call("PATCH", "/me", { timezone: "America/Toronto" });
  const made = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
  });
  const { id } = made.body.contact;
  const root = await create(client, { recurrence: "weekly", due_at: `${toronto("2027-03-01")}` });
  const second = await open(client, root.id, "2027-03-08");
  await client.call("PATCH", `/tasks/${second.id}`, { contact_id: id });
  const without = ["03-01T09:00", "(03-15T09:00)"];
  const shown = () => calendar(client, "2027-03-01", "2027-03-15");

  await client.call("DELETE", `/contacts/${id}`);
  expect(await shown()).toEqual(without);
  await client.call("POST", "/contacts/restore", { ids: [id] });
  expect(await shown()).toEqual(["03-01T09:00", "03-08T09:00", "(03-15T09:00)"]);
  // The next date is stored already, so completing the first date adds none.
  await client.call("PATCH", `/tasks/${root.id}`, { is_done: true });
  expect((await shown()).at(-1)).toBe("(03-15T09:00)");
  await client.call("PATCH", `/tasks/${root.id}`, { is_done: false });

  await client.call("DELETE", `/contacts/${id}`);
  const { body: data } = await client.call("GET", "/backup/export");
  await service.passDays(31);
  expect(client.account.get("SELECT id FROM tasks WHERE id = ?", second.id)).toBeUndefined();
  expect(await shown()).toEqual(without);
  const password = "correct horse";
  const restored = await client.call("POST", "/backup/restore", {
    data,
    mode: "replace",
    password,
  });
  expect(restored.status).toBe(200);
  expect(await shown()).toEqual(without);
});
