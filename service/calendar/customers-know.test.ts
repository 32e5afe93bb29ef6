import { expect, test } from "vitest";
import type { Task, TaskReply } from "../../domain/api/tasks.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { addEvent, HOURS, mailServer, shop } from "./testing.ts";

const ZONE = HOURS.timezone;
/** The test compares the dates until then. Messages name later ones, too. */
const HORIZON = "2027-06-01T00:00:00.000Z";
const iso = (time: Temporal.ZonedDateTime) => new Date(time.epochMilliseconds).toISOString();

/** A customer who writes down what each email says, and who knows nothing else. */
function customer() {
  const dates = new Set<string>();
  /** The former times of dates that have moved, because these say which series a date belongs to. */
  const movedFrom = new Map<string, string>();
  const follows = (date: string, rule: string) =>
    [date, movedFrom.get(date) ?? date].some((time) => isOn(time, rule));
  const forget = (isOver: (date: string) => boolean) => {
    for (const date of [...dates].filter(isOver)) dates.delete(date);
  };
  const repeat = (first: Temporal.ZonedDateTime, often: string, until = "2199") => {
    const step = often === "every day" ? { days: 1 } : { days: 7 };
    for (let date = first; iso(date) < HORIZON; date = date.add(step)) {
      if (date.toPlainDate().toString() <= until) dates.add(iso(date));
    }
  };
  function read(text: string): void {
    const lines = text.split(/\n+/);
    for (const [i, line] of lines.entries()) {
      const next = timeIn(lines[i + 1] ?? "");
      const on = timeIn(line);
      if (/ is planned\./.test(line) && next) {
        const [, often, until] =
          /^It repeats (every \w+)(?: until (.*))?\.$/.exec(lines[i + 2] ?? "") ?? [];
        if (often) repeat(next, often, until && dayIn(until));
        else dates.add(iso(next));
      } else if (/ is cancelled\.$/.test(line) && on) {
        dates.delete(iso(on));
        const [, count, rule] =
          /^So it is with (\d+|all) later dates(?: \((.*)\))?\.$/.exec(lines[i + 1] ?? "") ?? [];
        const kept = lines.filter((other) => / takes place\.$/.test(other)).map(isoIn);
        const isLater = (date: string) => date > iso(on) && !(rule && !follows(date, rule));
        if (count) forget((date) => isLater(date) && !kept.includes(date));
      } else if (/ has moved\./.test(line) && on && next) {
        dates.delete(iso(on));
        dates.add(iso(next));
        movedFrom.set(iso(next), movedFrom.get(iso(on)) ?? iso(on));
      } else if (/ takes place\.$/.test(line) && on) {
        dates.add(iso(on));
      } else if (line.startsWith("From ")) {
        const [, day = "", often = "", clock = "", until] =
          /^From (.*?): (every \w+) at (.*? [AP]M), Eastern Time(?:, until (.*))?$/.exec(line) ??
          [];
        const first = timeIn(`${day}, 2027 at ${clock}`) as Temporal.ZonedDateTime;
        // Other appointments of this customer stay.
        const after = lines.slice(i + 1).find((other) => !other.startsWith("From ")) ?? "";
        const isNext = !lines[i - 1]?.startsWith("From ");
        const [, former = ""] = (isNext && /^This replaces (.*)\.$/.exec(after)) || [];
        const [rule = "", end] = former.split(" until ");
        const isReplaced = (date: string) =>
          date >= iso(first) &&
          follows(date, rule) &&
          !(end && iso(timeIn(`${end} at 11:59 PM`) ?? first) < date);
        forget(isReplaced);
        repeat(first, often, until && dayIn(until));
      }
    }
  }
  return { dates, read };
}
const isoIn = (text: string): string => iso(timeIn(text) as Temporal.ZonedDateTime);

/** Whether a date follows a rule such as "every Monday at 5:00 PM". */
function isOn(date: string, rule: string): boolean {
  const local = Temporal.Instant.from(date).toZonedDateTimeISO(ZONE).toPlainDateTime();
  const weekday = local.toLocaleString("en", { weekday: "long" });
  const clock = local.toLocaleString("en", { timeStyle: "short" }).replace(/\s/g, " ");
  return [weekday, "day"].some((day) => rule === `every ${day} at ${clock}`);
}

const dayIn = (text: string) => new Date(`${text} UTC`).toISOString().slice(0, 10);

/** Reads "Tuesday, March 2, 2027 at 10:00 AM". */
function timeIn(text: string): Temporal.ZonedDateTime | undefined {
  const [found] = /\w+ \d+, \d{4} at \d+:\d\d [AP]M/.exec(text) ?? [];
  if (!found) return undefined;
  const local = new Date(`${found.replace(" at ", " ")} UTC`).toISOString().slice(0, 16);
  return Temporal.PlainDateTime.from(local).toZonedDateTime(ZONE);
}

interface Turn {
  due: number;
  patch(fields: object, scope?: "future"): Promise<unknown>;
  remove(scope: string): Promise<unknown>;
  /** Takes back the last deletion. */
  restore(): Promise<unknown>;
  readMails(): Promise<unknown>;
  other: string | null;
}

const ACTIONS: Record<string, (turn: Turn) => Promise<unknown>> = {
  move: ({ due, patch }) => patch({ due_at: new Date(due + 26 * HOUR_MS).toISOString() }),
  moveLater: ({ due, patch }) =>
    patch({ due_at: new Date(due + DAY_MS + HOUR_MS).toISOString() }, "future"),
  delete: ({ remove }) => remove("occurrence"),
  async deleteAndUndo({ remove, restore }) {
    await remove("occurrence");
    await restore();
  },
  async deleteAndRestore({ remove, readMails, restore }) {
    await remove("occurrence");
    await readMails();
    await restore();
  },
  deleteLater: ({ remove }) => remove("future"),
  give: ({ other, patch }) => patch({ contact_id: other }),
  giveLater: ({ other, patch }) => patch({ contact_id: other }, "future"),
  stop: ({ patch }) => patch({ recurrence: null }),
  stopAndMove: ({ due, patch }) =>
    patch({ recurrence: null, due_at: new Date(due + 3 * HOUR_MS).toISOString() }),
  repeat: ({ patch }) => patch({ recurrence: "weekly" }),
  repeatDaily: ({ patch }) => patch({ recurrence: "daily" }),
  end: ({ due, patch }) =>
    patch({ recurrence_end_date: new Date(due + 20 * DAY_MS).toISOString().slice(0, 10) }),
  goOn: ({ patch }) => patch({ recurrence_end_date: null }),
  giveAndMoveLater: ({ due, other, patch }) =>
    patch({ contact_id: other, due_at: new Date(due + DAY_MS).toISOString() }, "future"),
};

/** Two customers read their emails after each change in the calendar. Both must expect what the calendar shows. */
test.each(Array.from({ length: 12 }, (_, i) => i + 1))(
  "customers know their dates from the emails, whatever the owner changes (%i)",
  async (seed) => {
    const mails = await mailServer();
    const { maya, service } = await shop({}, { HALVERY_SMTP_URL: mails.url });
    const people = new Map<string, ReturnType<typeof customer>>();
    for (const first_name of ["ana", "ben"]) {
      const fields = { first_name, email: `${first_name}@b.test` };
      const made = await maya.call<{ contact: { id: string } }>("POST", "/contacts", fields);
      people.set(made.body.contact.id, customer());
    }
    const [ana = "", ben = ""] = people.keys();
    const readers = { "ana@b.test": people.get(ana), "ben@b.test": people.get(ben) };
    let read = 0;
    const log: string[] = [];
    const readMails = async () => {
      for (let minute = 0; minute < 3; minute++) {
        await service.service.tick();
        service.setTime(60_000);
      }
      await service.service.tick();
      for (const mail of mails.all().slice(read)) {
        const to = /^To: (.*)$/m.exec(mail)?.[1] as keyof typeof readers;
        const text = /text\/plain[\s\S]*?\n\n([\s\S]*?)\n--/.exec(mail)?.[1] ?? "";
        log.push(`${to}: ${text}`);
        readers[to]?.read(text);
      }
      read = mails.all().length;
    };
    const calendar = async () => {
      const now = maya.account.now().toISOString();
      const path = `/tasks?from=${now}&to=${HORIZON}`;
      return (await maya.call<{ tasks: Task[] }>("GET", path)).body.tasks;
    };
    let random = seed;
    const pick = <T>(list: T[]): T => {
      random = (random * 1_103_515_245 + 12_345) % 2_147_483_648;
      return list[Math.floor(random / 256) % list.length] as T;
    };

    await addEvent(maya, {
      ...{ title: "Talk", kind: "meeting", contact_id: ana, reminder_sms_hours: [1] },
      ...{ due_at: "2027-03-02T15:00:00.000Z", recurrence: "weekly" },
    });
    await readMails();
    for (let n = 0; n < 8; n++) {
      const tasks = await calendar();
      const task = pick(tasks.slice(0, 8));
      if (!task) break;
      const [name, act] = pick(Object.entries(ACTIONS));
      log.push(`— ${name} ${task.due_at} ${task.contact_id === ana ? "ana" : "ben"}`);
      const due_at = task.due_at as string;
      const id =
        "is_virtual" in task
          ? (
              await maya.call<TaskReply>("POST", `/tasks/${task.recurrence_root}/materialize`, {
                due_at,
              })
            ).body.task.id
          : task.id;
      await act({
        due: Date.parse(due_at),
        patch: (fields, scope) =>
          maya.call("PATCH", `/tasks/${id}${scope ? `?scope=${scope}` : ""}`, fields),
        remove: (scope) => maya.call("DELETE", `/tasks/${id}?scope=${scope}`),
        restore: () => {
          const deleted =
            "SELECT id FROM tasks WHERE deleted_at IS NOT NULL ORDER BY deleted_at DESC";
          const ids = [maya.account.get<{ id: string }>(deleted)?.id];
          return maya.call("POST", "/undo", { kind: "tasks", ids });
        },
        readMails,
        other: pick([null, ana, ben]),
      });
      // The owner may change more before the customers are told.
      if (pick([false, false, true]) && n < 7) {
        await service.service.tick();
        continue;
      }
      await readMails();
      const now = maya.account.now().toISOString();
      const shown = await calendar();
      for (const [contact, { dates }] of people) {
        const expected = shown.filter(({ contact_id }) => contact_id === contact);
        const knows = [...dates].filter((date) => date > now).sort();
        const who = contact === ana ? "ana" : "ben";
        expect(knows, `${log.join("\n")}\n${who}`).toEqual(
          [...new Set(expected.map(({ due_at }) => due_at))].sort(),
        );
      }
    }
  },
);
