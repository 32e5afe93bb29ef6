import { expect, test } from "vitest";
import type { TaskPatch } from "../../bridge/contract/tasks.ts";
import type { Task } from "../../domain/api/tasks.ts";
import { lift, openPage } from "../testing/browser.ts";

const user = {
  id: "maya",
  email: "maya@example.test",
  onboarding_completed_at: "2026-01-05",
  timezone: "America/Toronto",
};

const at = (local: string) => new Date(`${local}:00-05:00`).toISOString();
const entry = (id: string, title: string, start: string, end: string | null) =>
  ({ id, title, kind: "event", due_at: at(start), end_at: end && at(end), is_done: 0 }) as Task;

/** Opens a calendar whose changes are stored, in the week before the clocks change. */
async function openCalendar(tasks: Task[], timezoneId = "America/Toronto", locale = "en-US") {
  const stored = new Map(tasks.map((task) => [task.id, task]));
  const writes: object[] = [];
  const page = await openPage("", {
    timezoneId,
    locale,
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      meetingTypes: { list: () => ({ ok: true, items: [{ is_active: 1 }] }) },
      tasks: {
        list: () => [...stored.values()].filter((task) => !("is_virtual" in task)),
        get: (id: string) => stored.get(id),
        counts: () => ({ all: stored.size, open: stored.size, priority: 0 }),
        projectOccurrences: () => [...stored.values()].filter((task) => "is_virtual" in task),
        materializeOccurrence(root_id: string, due_at: string) {
          writes.push({ root_id, due_at });
          return [...stored.values()].find((task) => task.due_at === due_at);
        },
        overdueCount: () => 0,
        update(id: string, { before, ...fields }: TaskPatch) {
          const now = new Map(Object.entries(stored.get(id) ?? {}));
          const others = Object.entries(before ?? {}).filter(
            ([name, value]) => name in fields && (now.get(name) ?? null) !== (value || null),
          );
          if (others.length > 0) {
            const present = Object.fromEntries(others.map(([name]) => [name, now.get(name)]));
            throw Object.assign(new Error(), { code: "CHANGED", present });
          }
          writes.push({ id, ...fields });
          const task = { ...stored.get(id), ...fields } as Task;
          stored.set(id, task);
          return task;
        },
        toggle(id: string) {
          const task = { ...stored.get(id), is_done: 1 } as Task;
          stored.set(id, task);
          return task;
        },
        delete(id: string, scope?: string) {
          writes.push({ id, scope });
          stored.delete(id);
          return {};
        },
        bulkDelete: () => undefined,
        googleLink: () => ({
          ...{ linked: true, organizer_is_you: true, guest_count: 0 },
          calendars: ["microsoft"],
        }),
      },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.clock.install({ time: at("2027-03-10T08:00") });
  await page.evaluate("location.hash = '#/tasks'");
  const chip = (name: string) => page.getByRole("button", { name, exact: false });
  const slot = (key: string) => page.locator(`[data-slot="${key}"]`);
  await chip(tasks[0]?.title ?? "")
    .first()
    .waitFor();
  return { page, chip, slot, writes, stored };
}

test("an appointment can be dragged by mouse and keyboard, and made longer, while the others stay", async () => {
  const { page, chip, slot, writes } = await openCalendar([
    entry("a", "Site visit", "2027-03-10T10:15", "2027-03-10T12:15"),
    entry("b", "Veneer panels", "2027-03-10T10:30", "2027-03-10T12:00"),
  ]);
  // Grab the entry at its lower end, where the pointer is over a later hour.
  await chip("Site visit").hover({ position: { x: 30, y: 100 } });
  const [from, to, held] = await Promise.all(
    [slot("2027-03-10|10"), slot("2027-03-12|13"), chip("Site visit")].map((element) =>
      element.boundingBox(),
    ),
  );
  await page.mouse.down();
  const [x, y] = [(held?.x ?? 0) + 30, (held?.y ?? 0) + 100];
  await page.mouse.move(x + (to?.x ?? 0) - (from?.x ?? 0), y + (to?.y ?? 0) - (from?.y ?? 0) + 5, {
    steps: 5,
  });
  await page.locator('[data-slot="2027-03-12|13"][data-target]').waitFor();
  await page.mouse.up();
  await expect.poll(() => writes.length).toBe(1);
  expect(writes[0]).toEqual({
    id: "a",
    due_at: at("2027-03-12T13:15"),
    end_at: at("2027-03-12T15:15"),
  });

  await chip("Site visit").focus();
  await lift(page);
  await page.locator("[data-target]").waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await expect.poll(() => writes.length).toBe(2);
  expect(writes[1]).toEqual({
    id: "a",
    due_at: at("2027-03-13T14:15"),
    end_at: at("2027-03-13T16:15"),
  });

  await chip("Site visit").focus();
  await page.keyboard.press("Shift+ArrowDown");
  await page.keyboard.press("Shift+ArrowDown");
  await expect.poll(() => writes.length).toBe(4);
  expect(writes[3]).toMatchObject({ id: "a", end_at: at("2027-03-13T16:45") });

  expect(await chip("Veneer panels").allInnerTexts()).toEqual([
    expect.stringContaining("10:30 AM – 12:00 PM"),
  ]);
});

test("after a fast movement, an entry is dropped under the pointer, even if it wasn't drawn there yet", async () => {
  const { page, chip, writes } = await openCalendar([
    entry("a", "Site visit", "2027-03-10T10:15", "2027-03-10T11:15"),
  ]);
  await chip("Site visit").evaluate(async (chip) => {
    const centreOf = (element: Element | null) => {
      const { x, y, width } = (element as Element).getBoundingClientRect();
      return { clientX: x + width / 2, clientY: y + 10 };
    };
    const dispatch = (name: string, position: object) =>
      chip.dispatchEvent(
        new PointerEvent(name, { ...position, bubbles: true, isPrimary: true, pointerId: 1 }),
      );
    const start = centreOf(chip);
    dispatch("pointerdown", start);
    dispatch("pointermove", { ...start, clientX: start.clientX + 10 });
    await new Promise((drawn) => setTimeout(drawn, 100));
    const end = centreOf(document.querySelector('[data-slot="2027-03-12|13"]'));
    const lower = { ...end, clientY: end.clientY + 14 };
    dispatch("pointermove", lower);
    dispatch("pointerup", lower);
  });
  await expect.poll(() => writes).toMatchObject([{ id: "a", due_at: at("2027-03-12T13:15") }]);
  await page.locator("[data-target]").waitFor({ state: "detached" });
});

test("an entry of whole days is shown on each of them, and can be dragged from any", async () => {
  const { page, slot, writes } = await openCalendar([
    entry("a", "Trade fair", "2027-03-09T00:00", "2027-03-12T00:00"),
  ]);
  const fairs = page.getByRole("button", { name: "Trade fair" });
  expect(await fairs.count()).toBe(3);
  await slot("2027-03-10|allday").getByText("Trade fair").click();
  await page.getByLabel("Ends").waitFor();
  expect(await page.getByLabel("Ends").inputValue()).toBe("Mar 11, 2027");
  await page.keyboard.press("Escape");
  await fairs.nth(1).focus();
  await lift(page);
  await page.locator('[data-slot="2027-03-10|allday"][data-target]').waitFor();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => writes)
    .toEqual([{ id: "a", due_at: at("2027-03-10T00:00"), end_at: at("2027-03-13T00:00") }]);
});

test("the first date of a series can be deleted alone", async () => {
  const weekly = { recurrence: "weekly", recurrence_root: "a" } as const;
  const { page, chip, writes } = await openCalendar([
    { ...entry("a", "Market stall", "2027-03-11T09:00", null), ...weekly },
  ]);
  await chip("Market stall").click();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByRole("button", { name: "Delete instance" }).click();
  await expect.poll(() => writes).toEqual([{ id: "a", scope: "this" }]);
});

test("the day view keeps the visible hours of the week view, and shows the next day after midnight", async () => {
  const { page, slot } = await openCalendar([entry("a", "Visit", "2027-03-10T10:00", null)]);
  const seven = async () => (await slot("2027-03-10|7").boundingBox())?.y ?? 0;
  const inWeek = await seven();
  await page.getByRole("button", { name: "Day", exact: true }).click();
  await slot("2027-03-11|7").waitFor({ state: "detached" });
  expect(Math.abs((await seven()) - inWeek)).toBeLessThan(10);
  await page.clock.setFixedTime(at("2027-03-11T00:05"));
  await slot("2027-03-11|7").waitFor();
});

test.each([
  ["en-US", "Mar 7 – 13, 2027", "Mar 28 – Apr 3, 2027"],
  ["en-GB", "7 – 13 Mar 2027", "28 Mar – 3 Apr 2027"],
])("in %s, a week is called “%s”", async (locale, week, lastWeek) => {
  const visit = entry("a", "Visit", "2027-03-10T10:00", null);
  const { page } = await openCalendar([visit], "America/Toronto", locale);
  await page.getByText(week, { exact: true }).waitFor();
  for (let weeks = 0; weeks < 3; weeks++) await page.getByRole("button", { name: "Next" }).click();
  await page.getByText(lastWeek, { exact: true }).waitFor();
});

test("in another time zone, whole days keep their date, and times stay the same moment", async () => {
  const { chip, slot, writes, page } = await openCalendar(
    [
      entry("a", "Trade fair", "2027-03-11T00:00", null),
      // This is midnight in Tokyo.
      entry("b", "Call the bank", "2027-03-10T10:00", null),
      entry("c", "Measure the hall", "2027-03-10T12:00", "2027-03-10T13:00"),
    ],
    "Asia/Tokyo",
  );
  // The call is a time of day, so it is shown among the hours.
  expect(await slot("2027-03-11|allday").first().innerText()).toBe("Trade fair");
  expect(await chip("Call the bank").innerText()).toContain("12:00 AM");

  await chip("Trade fair").focus();
  await lift(page);
  await page.locator("[data-target]").waitFor();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => writes)
    .toEqual([{ id: "a", due_at: at("2027-03-12T00:00"), end_at: null }]);

  await chip("Measure the hall").click();
  await page.getByLabel("Starts").fill("3/11/2027 3:00 AM");
  await page.getByLabel("Starts").press("Tab");
  await page.getByRole("button", { name: "Save changes" }).click();
  await expect
    .poll(() => writes[1])
    .toEqual({ id: "c", due_at: at("2027-03-10T13:00"), end_at: at("2027-03-10T14:00") });
});

test("of several dates of a series, the first is deleted last, because the next one takes over its id", async () => {
  const weekly = { recurrence: "weekly", recurrence_root: "a" } as const;
  const next = entry("b", "Market stall", "2027-03-18T09:00", null);
  const projected = { ...next, ...weekly, is_virtual: true, root_id: "a" };
  const { page, writes } = await openCalendar([
    { ...entry("a", "Market stall", "2027-03-11T09:00", null), ...weekly },
    projected,
  ]);
  await page.getByRole("button", { name: "Agenda" }).click();
  const dates = page.getByRole("group", { name: "Market stall" });
  await dates.first().click();
  await dates.last().click();
  const remove = page.getByRole("button", { name: "Delete", exact: true });
  // After "Cancel" nothing is stored, and both are still selected.
  await remove.click();
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(writes).toEqual([]);
  await remove.click();
  await page.getByRole("button", { name: "Delete selected" }).click();
  await expect
    .poll(() => writes)
    .toEqual([
      { root_id: "a", due_at: next.due_at },
      { id: "b", scope: "this" },
      { id: "a", scope: "this" },
    ]);
});

test("Shift selects all rows between two clicks in the agenda, also on the checkboxes", async () => {
  const { page } = await openCalendar(
    ["Site visit", "Veneer panels", "Delivery"].map((title, n) =>
      entry(title, title, `2027-03-10T1${n}:00`, null),
    ),
  );
  await page.getByRole("button", { name: "Agenda" }).click();
  await page.getByLabel("Select Site visit").click();
  await page.getByLabel("Select Delivery").click({ modifiers: ["Shift"] });
  await page.getByLabel("Deselect Veneer panels").waitFor();
});

test("after completing a task by keyboard, the next one has the focus", async () => {
  const names = ["Call the bank", "Order oak", "Sweep"];
  const { page } = await openCalendar(
    names.map((name) => ({ ...entry(name, name, "2027-03-10T10:00", null), kind: "task" })),
  );
  await page.getByRole("button", { name: "Agenda" }).click();
  await page.getByRole("group", { name: "Order oak" }).focus();
  for (const key of ["Tab", "Tab", "Space"]) await page.keyboard.press(key);
  await expect
    .poll(() => page.evaluate("document.activeElement.getAttribute('aria-label')"))
    .toBe("Sweep");
});

test("an entry that begins at a time also ends at one, even on a later day or at midnight", async () => {
  const { page, chip, writes } = await openCalendar([
    entry("a", "Course", "2027-03-10T09:00", "2027-03-10T17:00"),
  ]);
  const ends = page.getByLabel("Ends");
  for (const [typed, shown, end] of [
    ["4:30 pm", "Mar 10, 2027 · 4:30 PM", "2027-03-10T16:30"],
    ["Mar 12", "Mar 12, 2027 · 4:30 PM", "2027-03-12T16:30"],
    ["Mar 11 12am", "Mar 11, 2027 · 12:00 AM", "2027-03-11T00:00"],
    ["Mar 10 5pm", "Mar 10, 2027 · 5:00 PM", "2027-03-10T17:00"],
    ["2 am", "Mar 11, 2027 · 2:00 AM", "2027-03-11T02:00"],
    ["6 pm", "Mar 10, 2027 · 6:00 PM", "2027-03-10T18:00"],
  ] as const) {
    await chip("Course").first().click();
    await ends.fill(typed);
    await ends.press("Enter");
    expect((await ends.inputValue()).replace(/\s/g, " ")).toBe(shown);
    await page.getByRole("button", { name: "Save changes" }).click();
    await expect.poll(() => writes.at(-1)).toEqual({ id: "a", end_at: at(end) });
  }
});

test("before a task is deleted, the user can choose to delete its copy in Outlook, too", async () => {
  const { page, chip, writes } = await openCalendar([
    entry("a", "Course", "2027-03-10T09:00", "2027-03-10T17:00"),
  ]);
  await chip("Course").first().click();
  await page.getByRole("button", { name: "Delete" }).click();
  await page.getByLabel("Also remove it from your Outlook calendar").waitFor();
  await page.getByRole("button", { name: "Delete" }).last().click();
  await expect.poll(() => writes).toEqual([{ id: "a" }]);
});

test("when an entry loses its date, a message says where to find it", async () => {
  const { page, chip } = await openCalendar([
    entry("a", "Course", "2027-03-10T09:00", "2027-03-10T17:00"),
  ]);
  await chip("Course").first().click();
  await page.getByLabel("Starts").fill("");
  await page.getByLabel("Starts").press("Enter");
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.getByText("Without a date it stands in the agenda, under “No date”.").waitFor();
});

test("a date that can't be read keeps the form from being saved", async () => {
  const { page, chip, writes } = await openCalendar([
    entry("a", "Course", "2027-03-10T09:00", "2027-03-10T17:00"),
  ]);
  await chip("Course").first().click();
  const starts = page.getByLabel("Starts");
  await starts.fill("tomorow");
  await page.getByRole("button", { name: "Save changes" }).click();
  await expect.poll(() => starts.getAttribute("aria-invalid")).toBe("true");
  await starts.fill("");
  await starts.press("Enter");
  // One click must be enough, even though the form becomes lower when the date is read.
  await starts.click();
  await page.keyboard.type("Mar 10 8am");
  await page.getByRole("button", { name: "Save changes" }).click({ delay: 100 });
  await expect.poll(() => writes).toMatchObject([{ id: "a", due_at: at("2027-03-10T08:00") }]);
});

test("an appointment that a colleague has moved in the meantime is only moved after saving again", async () => {
  const visit = entry("a", "Site visit", "2027-03-10T10:15", "2027-03-10T12:15");
  const { page, chip, writes, stored } = await openCalendar([visit]);
  await chip("Site visit").click();
  await page.getByLabel("Starts").fill("3/11/2027 9:00 AM");
  await page.getByLabel("Starts").press("Tab");
  stored.set("a", { ...visit, due_at: at("2027-03-12T14:00") });
  const save = page.getByRole("button", { name: "Save changes" });
  await save.click();
  await page.getByText("Somebody else has changed this to “Mar 12, 2027, 2:00").waitFor();
  expect(writes).toEqual([]);
  await save.click();
  await expect.poll(() => writes).toMatchObject([{ id: "a", due_at: at("2027-03-11T09:00") }]);
});

test("a task that a colleague has moved in the meantime can be snoozed from its new time", async () => {
  const visit = entry("a", "Site visit", "2027-03-10T10:15", null);
  const { page, writes, stored } = await openCalendar([visit]);
  await page.getByRole("button", { name: "Agenda" }).click();
  const row = page.getByRole("group", { name: "Site visit" });
  await row.waitFor();
  const snooze = async () => {
    await row.hover();
    await page.getByRole("button", { name: "Snooze" }).click();
    await page.getByRole("button", { name: "Custom…" }).click();
    await page.getByRole("button", { name: /March 12/ }).click();
    await page.getByRole("button", { name: "Snooze until" }).click();
  };
  stored.set("a", { ...visit, due_at: at("2027-03-10T14:00") });
  await snooze();
  await page.getByText('Somebody else has moved "Site visit" in the meantime.').waitFor();
  expect(writes).toEqual([]);
  await snooze();
  await expect.poll(() => writes).toHaveLength(1);
});

test("notes that a colleague has written in the meantime are shown before they are replaced", async () => {
  const visit = entry("a", "Site visit", "2027-03-10T10:15", "2027-03-10T12:15");
  const { page, chip, writes, stored } = await openCalendar([visit]);
  await chip("Site visit").click();
  await page.getByLabel("Notes").fill("Bring the drawings");
  stored.set("a", { ...visit, notes: "Ring twice" });
  const save = page.getByRole("button", { name: "Save changes" });
  await save.click();
  await page.getByText("Somebody else has changed this to “Ring twice”.").waitFor();
  expect(writes).toEqual([]);
  await save.click();
  await expect.poll(() => writes).toEqual([{ id: "a", notes: "Bring the drawings" }]);
});

test("changes by colleagues are shown within 30 seconds, but not while something is being dragged", async () => {
  const own = entry("a", "Site visit", "2027-03-10T10:15", "2027-03-10T12:15");
  const { page, chip, stored } = await openCalendar([own]);
  const moveTo = (start: string) => stored.set("a", { ...own, due_at: at(start), end_at: null });
  moveTo("2027-03-11T14:00");
  await page.clock.fastForward("00:31");
  await page.getByText("2:00 PM").waitFor();

  await chip("Site visit").hover();
  await page.mouse.down();
  moveTo("2027-03-11T15:00");
  await page.clock.fastForward("00:31");
  await page.mouse.up();
  await page.getByText("2:00 PM").waitFor();
  await page.clock.fastForward("00:31");
  await page.getByText("3:00 PM").waitFor();
});

test("a new event says that it closes the booking pages", async () => {
  const { page } = await openCalendar([entry("a", "Site visit", "2027-03-10T10:15", null)]);
  const note = page.getByText("Nobody can book online then.");
  await page.getByRole("button", { name: "Event", exact: true }).click();
  await note.waitFor();
  await page.getByRole("dialog").getByText("Task", { exact: true }).click();
  await note.waitFor({ state: "detached" });
});
