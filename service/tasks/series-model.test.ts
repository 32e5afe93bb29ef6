import { expect, test } from "vitest";
import type { Task, TaskReply } from "../../domain/api/tasks.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { type Client, testService } from "../testing.ts";

const START = Date.parse("2027-03-01T09:00:00Z");
const END = START + 200 * DAY_MS;
const iso = (time: number) => new Date(time).toISOString();

/** One date of a series, as a person would note it on paper. */
interface Day {
  /** The time that the series gives it. */
  slot: number;
  due: number;
  title: string;
  done: boolean;
  gone: boolean;
}

interface Turn {
  earlier: Day | undefined;
  day: Day;
  later: Day[];
  /** Time between two dates. */
  step: number;
  /** A number that differs each time. */
  n: number;
  patch(fields: object, scope?: "future"): Promise<unknown>;
  remove(scope: string): Promise<unknown>;
}

/** Moves the later dates to their new times, except those that were moved or completed by themselves. */
function moveAll(later: Day[], slotOf: (day: Day, i: number) => number): void {
  later.forEach((day, i) => {
    const follows = day.due === day.slot && !day.done;
    day.slot = slotOf(day, i);
    if (follows) day.due = day.slot;
  });
}

const ACTIONS: Record<string, (turn: Turn) => Promise<void>> = {
  async move({ day, n, patch }) {
    day.due += ((n % 4) - 1) * DAY_MS + n * 60_000;
    await patch({ due_at: iso(day.due) });
  },
  async finish({ day, patch }) {
    day.done = true;
    await patch({ is_done: true });
  },
  async rename({ day, n, patch }) {
    day.title = `Own ${n}`;
    await patch({ title: day.title });
  },
  async delete({ day, remove }) {
    day.gone = true;
    await remove("occurrence");
  },
  async renameLater({ day, later, n, patch }) {
    for (const date of [day, ...later.filter((other) => !other.done)]) date.title = `All ${n}`;
    await patch({ title: day.title }, "future");
  },
  async retimeLater({ day, later, n, patch }) {
    const time = (10 + (n % 12)) * HOUR_MS;
    const at = (moment: number) => Math.floor(moment / DAY_MS) * DAY_MS + time;
    [day.slot, day.due] = [at(day.slot), at(day.due)];
    moveAll(later, ({ slot }) => at(slot));
    await patch({ due_at: iso(day.due) }, "future");
  },
  async moveLater({ earlier, day, later, step, patch }) {
    day.due += DAY_MS;
    let first = Math.floor(day.due / DAY_MS) * DAY_MS;
    while (earlier && earlier.slot > first) first += step;
    day.slot = first + (day.slot % DAY_MS);
    moveAll(later, ({ slot }, i) => first + (i + 1) * step + (slot % DAY_MS));
    await patch({ due_at: iso(day.due) }, "future");
  },
};

/** Makes the same changes to a stored series and to a plain list of dates. Both must show the same calendar. */
test.each([1, 7])("a series of every %i days behaves like a list of dates", async (interval) => {
  const client = await testService().signUp();
  for (let seed = 1; seed <= 12; seed++) await compare(client, interval * DAY_MS, seed);
});

async function compare(client: Client, step: number, seed: number): Promise<void> {
  const recurrence = step === DAY_MS ? "daily" : "weekly";
  const made = await client.call<TaskReply>("POST", "/tasks", {
    title: "Call",
    kind: "event",
    recurrence,
    due_at: iso(START),
  });
  const root = made.body.task.id;
  const days: Day[] = Array.from({ length: 220 }, (_, i) => {
    const slot = START + i * step;
    return { slot, due: slot, title: "Call", done: false, gone: false };
  });
  const log: string[] = [];
  let random = seed;
  const pick = <T>(list: T[]): T => {
    random = (random * 1_103_515_245 + 12_345) % 2_147_483_648;
    return list[Math.floor(random / 256) % list.length] as T;
  };

  for (let n = 1; n <= 12; n++) {
    const day = pick(days.filter((date) => !date.gone).slice(0, 12));
    const [name, act] = pick(Object.entries(ACTIONS));
    log.push(`${name} ${iso(day.due)}`);
    const alike = (await calendar(client, day.due, day.due)).filter(
      (task) => text(task) === text(shownAs(day)),
    );
    const [task] = alike;
    expect(task, log.join("\n")).toBeDefined();
    // Several dates look the same, so the test can't tell which one it has changed.
    if (!task || alike.length > 1) continue;
    const id = "is_virtual" in task ? await open(client, root, day.due) : task.id;
    await act({
      earlier: days[days.indexOf(day) - 1],
      day,
      later: days.slice(days.indexOf(day) + 1),
      step,
      n,
      patch: (fields, scope) =>
        client.call("PATCH", `/tasks/${id}${scope ? `?scope=${scope}` : ""}`, fields),
      remove: (scope) => client.call("DELETE", `/tasks/${id}?scope=${scope}`),
    });
    const expected = days.filter((date) => !date.gone && date.due <= END).map(shownAs);
    const actual = await calendar(client, START - 30 * DAY_MS, END);
    expect(actual.map(text).sort(), log.join("\n")).toEqual(expected.map(text).sort());
  }
  await client.call("DELETE", `/tasks/${root}?scope=series`);
}

const shownAs = ({ due, title, done }: Day): Shown => ({
  due_at: iso(due),
  title,
  is_done: done ? 1 : 0,
});

type Shown = Pick<Task, "due_at" | "title" | "is_done">;
const text = ({ due_at, title, is_done }: Shown) => `${due_at} ${title}${is_done ? ", done" : ""}`;

async function calendar(client: Client, from: number, to: number): Promise<Task[]> {
  const { body } = await client.call<{ tasks: Task[] }>(
    "GET",
    `/tasks?from=${iso(from)}&to=${iso(to)}`,
  );
  return body.tasks;
}

async function open(client: Client, root: string, due: number): Promise<string> {
  const path = `/tasks/${root}/materialize`;
  const { body } = await client.call<TaskReply>("POST", path, { due_at: iso(due) });
  return body.task.id;
}
