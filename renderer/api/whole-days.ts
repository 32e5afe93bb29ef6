/**
 * Pages take the midnight of this computer for a day without a time; the account has its own (`domain/whole-days.ts`).
 * Where the two are in different zones, tasks are told by the one on their way here, and by the other on their way back.
 */

import type { Bridge } from "../../bridge/contract/index.ts";
import type { OccurrenceWindow, TaskListOptions, TaskPatch } from "../../bridge/contract/tasks.ts";
import type { Task, TaskBefore, TaskFields } from "../../domain/api/tasks.ts";
import { changeFrom } from "../../domain/changes.ts";
import type { CountryCode } from "../../domain/countries.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { zoneOfSeries } from "../../domain/recurrence.ts";
import { endAfterMove, putOff, timesIn } from "../../domain/whole-days.ts";
import { hoursDiffer, isZone } from "../../domain/zones.ts";
import { setHomeCountry } from "../ui/country.ts";
import { listCache } from "./list-cache.ts";
import { whenSessionEnds } from "./this-session.ts";

type Tasks = Bridge["tasks"];
type Events = Bridge["googleCalendar"]["events"];
type Call = (...args: unknown[]) => unknown;

let accountZone: string | null = null;
whenSessionEnds(() => {
  accountZone = null;
});

const hearing = new Set<() => void>();

/** Whenever the account has another zone. Answers how to end it. */
export function hearOfZone(hear: () => void): () => void {
  hearing.add(hear);
  return () => void hearing.delete(hear);
}

/** Where the shop's own hours count, such as those in which people may book. */
export const shopZone = (): string =>
  accountZone || Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";

interface Whereabouts {
  timezone?: string | null;
  country?: CountryCode;
}

/** Where the account is; to be told whenever its record comes in. */
export function keepWhereabouts<User extends Whereabouts>(user: User): User {
  const { timezone = accountZone, country } = user;
  if (country) setHomeCountry(country);
  if (timezone !== accountZone && (!timezone || isZone(timezone))) {
    accountZone = timezone;
    listCache.invalidate("tasks");
    for (const hear of hearing) hear();
  }
  return user;
}

interface Zones {
  account: string;
  here: string;
}

/** Null where both are the same. Asked at each call, since a computer may travel while the program runs. */
function differentZones(): Zones | null {
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return accountZone && accountZone !== here ? { account: accountZone, here } : null;
}

/** The account's zone, where its clocks show other hours than those here, be it only in summer. */
export function zoneApart(): string | null {
  const zones = differentZones();
  const isApart = zones && hoursDiffer(zones.account, zones.here, Temporal.Now.instant());
  return isApart ? zones.account : null;
}

export function withWholeDays(tasks: Tasks): Tasks {
  const entries = Object.entries(tasks).map(([name, call]) => {
    const choose: Call = (...args) => {
      const zones = differentZones();
      const chosen = zones ? tasksFrom(tasks, zones)[name as keyof Tasks] : call;
      return (chosen as Call)(...args);
    };
    return [name, choose];
  });
  return Object.fromEntries(entries);
}

/** The same for events of calendars elsewhere, which are only read. */
export function eventsWithWholeDays(events: Events): Events {
  return async (from, to) => {
    const zones = differentZones();
    if (!zones) return events(from, to);
    const found = (await events(moved(from, -APART), moved(to, APART))).events;
    return {
      events: found.map((event) => {
        const times = { due_at: event.start, end_at: event.end };
        const { due_at: start, end_at: end } = timesIn(times, zones.account, zones.here);
        return { ...event, start, end };
      }),
    };
  };
}

/** More than any two zones are apart. */
const APART = 27 * 60 * MINUTE_MS;

function tasksFrom(tasks: Tasks, { account, here }: Zones): Tasks {
  const shown = <T extends Task>(task: T): T => ({ ...task, ...timesIn(task, account, here) });

  async function get(id: string) {
    const task = await tasks.get(id);
    return task && shown(task);
  }

  async function list(options: TaskListOptions = {}): Promise<Task[]> {
    const { from, to, openDueBefore, open } = options;
    const [found, more] = await Promise.all([
      tasks.list({
        ...options,
        ...(from && to && { from: moved(from, -APART), to: moved(to, APART) }),
        ...(openDueBefore && { openDueBefore: moved(openDueBefore, APART) }),
      }),
      open || openDueBefore ? todaysAppointments(options) : [],
    ]);
    const ids = new Set(found.map(({ id }) => id));
    const isOver = ({ kind, end_at }: Task) => kind !== "task" && end_at && end_at <= midnight();
    return [...found.map(shown), ...more.filter(({ id }) => !ids.has(id))].filter(
      (task) =>
        (!from || !to || isWithin(task, from, to)) &&
        (!openDueBefore || (task.due_at && task.due_at < openDueBefore)) &&
        !((open || openDueBefore) && isOver(task)),
    );
  }

  /** Those without a time that began before midnight here, and so count as over. */
  async function todaysAppointments(options: TaskListOptions = {}): Promise<Task[]> {
    const today = midnight();
    const { contactId, companyId, dealId } = options;
    const window = { from: moved(today, -APART), to: moved(today, -1) };
    const found = await tasks.list({ contactId, companyId, dealId, ...window });
    return found
      .filter(({ kind, is_done, end_at }) => kind !== "task" && !is_done && !end_at)
      .map(shown)
      .filter(({ due_at }) => due_at && due_at >= today);
  }

  /** What is to be written, of a new task or of one that is there. */
  async function stored<Fields extends TaskFields>(fields: Fields, id?: string): Promise<Fields> {
    const isTimed = "due_at" in fields || "end_at" in fields || "kind" in fields;
    if (!isTimed && !fields.recurrence) return fields;
    const before = id ? await get(id) : null;
    const { kind, due_at, end_at } = { ...before, ...fields };
    if (!due_at) return fields;
    const hasEnd = end_at && kind && kind !== "task";
    const isMoved = before && !("end_at" in fields);
    const end = isMoved ? endAfterMove(before, due_at, here) : end_at;
    const times = timesIn({ due_at, end_at: hasEnd ? end : null }, here, account);
    const timezone = fields.recurrence ? zoneOfSeries(times, account, here) : account;
    return {
      ...fields,
      ...(isTimed && (hasEnd ? times : { due_at: times.due_at })),
      // Services from before this field refuse it, so it is sent only where it makes a difference.
      ...(timezone !== account && { timezone }),
    };
  }

  async function update(id: string, { before, ...patch }: TaskPatch, scope?: "this" | "future") {
    const began = withTimesIn(before, here, account);
    const fields = { ...(await stored(patch, id)), before: began };
    const task = await tasks.update(id, fields, scope).catch((failure) => {
      const { present } = Object(failure);
      // What somebody else has made of it meanwhile is told here, too.
      if (present) failure.present = withTimesIn(present, account, here);
      throw failure;
    });
    return task && shown(task);
  }

  async function projectOccurrences({ from, to, contactId }: OccurrenceWindow) {
    const window = { from: moved(from, -APART), to: moved(to, APART), contactId };
    const dates = (await tasks.projectOccurrences(window)).map(shown);
    return dates.filter((date) => isWithin(date, from, to));
  }

  return {
    ...tasks,
    get,
    list,
    update,
    projectOccurrences,
    async counts() {
      const [counts, more] = await Promise.all([tasks.counts(), todaysAppointments()]);
      const priority = more.filter(({ is_priority }) => is_priority).length;
      return {
        ...counts,
        open: counts.open + more.length,
        priority: counts.priority + priority,
      };
    },
    search: async (...search) => (await tasks.search(...search)).map(shown),
    dueSoon: async (minutes) => (await tasks.dueSoon(minutes)).map(shown),
    create: async (fields) => shown(await tasks.create(await stored(fields))),
    async toggle(...tick) {
      const task = await tasks.toggle(...tick);
      return task && shown(task);
    },
    async snooze(id, minutes) {
      const task = await get(id);
      return (
        task &&
        update(id, changeFrom(task, { due_at: putOff(task.due_at, minutes, Date.now(), here) }))
      );
    },
    async overdueCount() {
      const today = midnight();
      const late = await list({ openDueBefore: new Date().toISOString() });
      return late.filter(({ kind, due_at }) => kind === "task" && due_at !== today).length;
    },
    async materializeOccurrence(root, due) {
      // Only the date itself tells whether its midnight is that of a day or the start of an appointment.
      const window = { from: moved(due, -APART), to: moved(due, APART) };
      const dates = await tasks.projectOccurrences(window);
      const date = dates.find((one) => one.root_id === root && shown(one).due_at === due);
      return shown(await tasks.materializeOccurrence(root, date?.due_at ?? due));
    },
  };
}

/** Only those that are told: a start alone says nothing of the end. */
function withTimesIn(fields: TaskBefore, from: string, to: string): TaskBefore {
  const { due_at, end_at } = timesIn(fields, from, to);
  return {
    ...fields,
    ...("due_at" in fields && { due_at }),
    ...("end_at" in fields && { end_at }),
  };
}

const midnight = () => new Date(new Date().setHours(0, 0, 0, 0)).toISOString();
const moved = (time: string, by: number) => new Date(Date.parse(time) + by).toISOString();
/** Whether it is due, or takes place, from one time to the other. */
const isWithin = ({ due_at, end_at }: Task, from: string, to: string) =>
  due_at !== null &&
  Date.parse(due_at) <= Date.parse(to) &&
  (Date.parse(due_at) >= Date.parse(from) || Date.parse(end_at ?? "") > Date.parse(from));
