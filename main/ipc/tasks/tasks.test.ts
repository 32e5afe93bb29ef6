import { expect, test, vi } from "vitest";
import { HOUR_MS } from "../../../domain/durations.ts";
import { testDesktop } from "../testing.ts";
import { registerTasksHandlers } from "./index.ts";

const at = (distance: number) => new Date(Date.now() + distance).toISOString();

async function desktopWithContact() {
  const desktop = await testDesktop(registerTasksHandlers);
  desktop.service.setTime(new Date().toISOString());
  const { body } = await desktop.client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
    last_name: "Ruiz",
  });
  return { ...desktop, contact_id: body.contact.id };
}

test("a task has its linked records, in the list, by itself and after a change", async () => {
  const { api, contact_id } = await desktopWithContact();
  const task = await api.tasks.create({ title: "Call", notes: "Ask", contact_id, is_priority: 1 });
  const meeting = await api.tasks.create({
    title: "Déjeuner",
    kind: "meeting",
    due_at: at(HOUR_MS),
  });
  expect(await api.tasks.list()).toEqual([meeting, task]);
  expect(await api.tasks.list({ contactId: contact_id })).toEqual([task]);
  expect(task).toMatchObject({
    notes: "Ask",
    contact_name: "Ana Ruiz",
    is_priority: 1,
    is_done: 0,
  });
  expect("rsvp_status" in task).toBe(false);
  expect(meeting.rsvp_status).toBeNull();

  expect(await api.tasks.toggle(task.id)).toMatchObject({ is_done: 1 });
  // A colleague still saw the task as open, and ticks it, too.
  expect(await api.tasks.toggle(task.id, true)).toMatchObject({ is_done: 1 });
  expect(await api.tasks.toggle(task.id)).toMatchObject({ is_done: 0, completed_at: null });
  expect(await api.tasks.toggle("nobody")).toBeNull();
  expect(await api.tasks.search(" dejeuner ", 500)).toHaveLength(1);
});

test("former names of fields still work, and unknown fields change nothing", async () => {
  const { api } = await desktopWithContact();
  const { id } = await api.tasks.create({ title: "Call" });
  const warn = vi.spyOn(console, "warn");
  expect(await api.tasks.update(id, { status: "Done", before: {} })).toMatchObject({ is_done: 1 });
  expect(warn).toHaveBeenCalledWith('[tasks] field "status" is deprecated — use "is_done".');
  expect(await api.tasks.update(id, { status: "Done", is_done: false, before: {} })).toMatchObject({
    is_done: 0,
  });
  expect(await api.tasks.update(id, { colour: "red", before: {} } as never)).toMatchObject({
    title: "Call",
  });
});

test("counts overdue tasks, lists those due soon, and snoozes them", async () => {
  const { api } = await desktopWithContact();
  const midnight = new Date().setHours(0, 0, 0, 0);
  await api.tasks.create({ title: "All day", due_at: new Date(midnight).toISOString() });
  const late = await api.tasks.create({ title: "Late", due_at: at(-60_000) });
  const soon = await api.tasks.create({ title: "Soon", due_at: at(HOUR_MS / 2) });
  expect(await api.tasks.overdueCount()).toBe(1);

  await api.tasks.markNotified(late.id);
  await api.tasks.markNotified(soon.id);
  expect((await api.tasks.dueSoon(60)).map((task) => task.title)).toEqual(["All day"]);
  // An overdue task is postponed from the present time, another one from its due time. Both get a new reminder.
  const [first, second] = [
    await api.tasks.snooze(late.id, 10),
    await api.tasks.snooze(soon.id, 10),
  ];
  expect(Date.parse(first?.due_at ?? "") - Date.now()).toBeCloseTo(600_000, -4);
  expect(second?.due_at).toBe(new Date(Date.parse(soon.due_at ?? "") + 600_000).toISOString());
  expect((await api.tasks.dueSoon(60)).map((task) => task.title)).toEqual([
    "All day",
    "Late",
    "Soon",
  ]);
});

test("a date of a series can become a task, and each scope deletes the right dates", async () => {
  const { api } = await desktopWithContact();
  const day = (n: number) => `2027-03-0${n}T09:00:00.000Z`;
  const root = await api.tasks.create({ title: "Call", recurrence: "daily", due_at: day(1) });
  const window = { from: day(1), to: day(5) };
  const projected = async () =>
    (await api.tasks.projectOccurrences(window)).map((task) => task.due_at);
  expect(await projected()).toEqual([day(2), day(3), day(4), day(5)]);
  expect(await api.tasks.projectOccurrences({ from: day(5), to: day(1) })).toEqual([]);

  const third = await api.tasks.materializeOccurrence(root.id, day(3));
  expect(await api.tasks.get(third.id)).toEqual({ ...third, rule: "FREQ=DAILY" });
  await expect(api.tasks.materializeOccurrence(root.id, "soon")).rejects.toThrow(
    "Invalid occurrence time.",
  );

  expect(await api.tasks.delete(third.id, "this")).toEqual({});
  expect(await projected()).toEqual([day(2), day(4), day(5)]);
  const fourth = await api.tasks.materializeOccurrence(root.id, day(4));
  await api.tasks.delete(fourth.id, "future");
  expect(await projected()).toEqual([day(2)]);
  await api.tasks.delete(root.id, "this");
  expect(await api.tasks.get(root.id)).toMatchObject({ due_at: day(2) });
  await api.tasks.delete(root.id, "all");
  expect(await api.tasks.list()).toEqual([]);
  expect(await api.tasks.delete(root.id)).toEqual({});
});

test("notes must have a text and belong to a record", async () => {
  const { api, contact_id } = await desktopWithContact();
  const note = await api.notes.create({ body: "Hello", contact_id });
  await api.notes.update(note.id, "Hello again", "Hello");
  // A colleague has started from the same text.
  await expect(api.notes.update(note.id, "Hello, Ada", "Hello")).rejects.toMatchObject({
    code: "CHANGED",
    present: { body: "Hello again" },
  });
  expect(await api.notes.list({ contact_id, dealId: "any" })).toMatchObject([
    { body: "Hello again" },
  ]);
  await expect(api.notes.create({ body: " ", contact_id })).rejects.toThrow(
    "Note body is required",
  );
  await expect(api.notes.create({ body: "Hello" })).rejects.toThrow(
    "A note must belong to a contact, company, or deal",
  );
  await api.notes.delete(note.id);
  expect(await api.notes.list()).toEqual([]);
});

test("tasks can be listed for a period, and the counts include all tasks", async () => {
  const { api } = await testDesktop(registerTasksHandlers);
  const day = (date: string) => `2027-03-${date}T05:00:00.000Z`;
  await api.tasks.create({ title: "Before", due_at: "2027-03-08T04:59:59.000Z" });
  await api.tasks.create({ title: "First", due_at: day("08"), is_priority: 1 });
  await api.tasks.create({ title: "Done", due_at: day("09"), is_done: 1, is_priority: 1 });
  await api.tasks.create({ title: "Some day" });

  const listed = await api.tasks.list({ from: day("08"), to: day("10") });
  expect(listed.map(({ title }) => title)).toEqual(["First", "Done"]);
  expect(await api.tasks.list({ open: true })).toHaveLength(3);
  expect(await api.tasks.counts()).toEqual({ all: 4, open: 3, priority: 1 });
});

test("an appointment counts as open until the end of its day, and is never overdue", async () => {
  const { api } = await testDesktop(registerTasksHandlers);
  const today = new Date().setHours(0, 0, 0, 0);
  const at = (hours: number) => new Date(today + hours * HOUR_MS).toISOString();
  const add = (title: string, start: number, end?: number) =>
    api.tasks.create({
      title,
      kind: "event",
      due_at: at(start),
      end_at: end === undefined ? null : at(end),
    });
  await add("Yesterday", -30);
  await add("Until midnight", -2, 0);
  await add("Through the night", -2, 6);
  await add("All day", 0);
  await api.tasks.create({ title: "Some day", kind: "event" });
  await api.tasks.create({ title: "Late", due_at: at(-30) });

  const titles = (tasks: { title: string }[]) => tasks.map(({ title }) => title);
  const late = ["Late", "Through the night"];
  expect(titles(await api.tasks.list({ open: true }))).toEqual([...late, "All day", "Some day"]);
  expect(titles(await api.tasks.list({ openDueBefore: at(0) }))).toEqual(late);
  expect(await api.tasks.counts()).toEqual({ all: 6, open: 4, priority: 0 });
  expect(await api.tasks.overdueCount()).toBe(1);
});
