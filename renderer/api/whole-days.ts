/**
 * Pages store a day without a time as midnight on this computer, the service as midnight in the account's time zone
 * (`domain/whole-days.ts`). If the two zones differ, this module converts the times of tasks in both directions.
 */

import type { Bridge } from "../../bridge/contract/index.ts";
import type { OccurrenceWindow, TaskListOptions, TaskPatch } from "../../bridge/contract/tasks.ts";
import type { Task, TaskBefore, TaskFields } from "../../domain/api/tasks.ts";
import { changeFrom } from "../../domain/changes.ts";
import type { CountryCode } from "../../domain/countries.ts";
import { MINUTE_MS } from "../../domain/durations.ts";
import { zoneOfSeries } from "../../domain/recurrence.ts";
import { convertWholeDays, endAfterMove, postpone } from "../../domain/whole-days.ts";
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

const zoneListeners = new Set<() => void>();

/** Calls the listener when the account's time zone changes. Returns a function that removes the listener. */
export function onZoneChange(listener: () => void): () => void {
  zoneListeners.add(listener);
  return () => void zoneListeners.delete(listener);
}

/** The time zone of the business's own hours, such as those in which people may book. */
export const shopZone = (): string =>
  accountZone || Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";

interface AccountLocation {
  timezone?: string | null;
  country?: CountryCode;
}

/** Remembers the account's time zone and country. Call it whenever the account's record is loaded. */
export function rememberLocation<User extends AccountLocation>(user: User): User {
  const { timezone = accountZone, country } = user;
  if (country) setHomeCountry(country);
  if (timezone !== accountZone && (!timezone || isZone(timezone))) {
    accountZone = timezone;
    listCache.invalidate("tasks");
    for (const listener of zoneListeners) listener();
  }
  return user;
}

interface Zones {
  account: string;
  here: string;
}

/** Null if both are the same. Checked on each call, because the computer may travel. */
function differentZones(): Zones | null {
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return accountZone && accountZone !== here ? { account: accountZone, here } : null;
}

/** The account's time zone, if its clocks differ from those here at any time of the year. */
export function differingZone(): string | null {
  const zones = differentZones();
  const isApart = zones && hoursDiffer(zones.account, zones.here, Temporal.Now.instant());
  return isApart ? zones.account : null;
}

export function withWholeDays(tasks: Tasks): Tasks {
  const entries = Object.entries(tasks).map(([name, call]) => {
    const choose: Call = (...args) => {
      const zones = differentZones();
      const chosen = zones ? convertedTasks(tasks, zones)[name as keyof Tasks] : call;
      return (chosen as Call)(...args);
    };
    return [name, choose];
  });
  return Object.fromEntries(entries);
}

/** Like `withWholeDays`, for events of external calendars, which are only read. */
export function eventsWithWholeDays(events: Events): Events {
  return async (from, to) => {
    const zones = differentZones();
    if (!zones) return events(from, to);
    const found = (await events(shifted(from, -MAX_ZONE_GAP_MS), shifted(to, MAX_ZONE_GAP_MS)))
      .events;
    return {
      events: found.map((event) => {
        const times = { due_at: event.start, end_at: event.end };
        const { due_at: start, end_at: end } = convertWholeDays(times, zones.account, zones.here);
        return { ...event, start, end };
      }),
    };
  };
}

/** More than the greatest difference between two time zones. */
const MAX_ZONE_GAP_MS = 27 * 60 * MINUTE_MS;

function convertedTasks(tasks: Tasks, { account, here }: Zones): Tasks {
  const toShown = <T extends Task>(task: T): T => ({
    ...task,
    ...convertWholeDays(task, account, here),
  });

  async function get(id: string) {
    const task = await tasks.get(id);
    return task && toShown(task);
  }

  async function list(options: TaskListOptions = {}): Promise<Task[]> {
    const { from, to, openDueBefore, open } = options;
    const [found, more] = await Promise.all([
      tasks.list({
        ...options,
        ...(from &&
          to && { from: shifted(from, -MAX_ZONE_GAP_MS), to: shifted(to, MAX_ZONE_GAP_MS) }),
        ...(openDueBefore && { openDueBefore: shifted(openDueBefore, MAX_ZONE_GAP_MS) }),
      }),
      open || openDueBefore ? todaysAppointments(options) : [],
    ]);
    const ids = new Set(found.map(({ id }) => id));
    const isOver = ({ kind, end_at }: Task) => kind !== "task" && end_at && end_at <= midnight();
    return [...found.map(toShown), ...more.filter(({ id }) => !ids.has(id))].filter(
      (task) =>
        (!from || !to || isWithin(task, from, to)) &&
        (!openDueBefore || (task.due_at && task.due_at < openDueBefore)) &&
        !((open || openDueBefore) && isOver(task)),
    );
  }

  /**
   * Today's appointments without an end. The service may count them as over, because they began before midnight in its
   * zone.
   */
  async function todaysAppointments(options: TaskListOptions = {}): Promise<Task[]> {
    const today = midnight();
    const { contactId, companyId, dealId } = options;
    const window = { from: shifted(today, -MAX_ZONE_GAP_MS), to: shifted(today, -1) };
    const found = await tasks.list({ contactId, companyId, dealId, ...window });
    return found
      .filter(({ kind, is_done, end_at }) => kind !== "task" && !is_done && !end_at)
      .map(toShown)
      .filter(({ due_at }) => due_at && due_at >= today);
  }

  /** Converts the fields to store, for a new task or for the one with this id. */
  async function toStored<Fields extends TaskFields>(fields: Fields, id?: string): Promise<Fields> {
    const isTimed = "due_at" in fields || "end_at" in fields || "kind" in fields;
    if (!isTimed && !fields.recurrence) return fields;
    const before = id ? await get(id) : null;
    const { kind, due_at, end_at } = { ...before, ...fields };
    if (!due_at) return fields;
    const hasEnd = end_at && kind && kind !== "task";
    const isMoved = before && !("end_at" in fields);
    const end = isMoved ? endAfterMove(before, due_at, here) : end_at;
    const times = convertWholeDays({ due_at, end_at: hasEnd ? end : null }, here, account);
    const timezone = fields.recurrence ? zoneOfSeries(times, account, here) : account;
    return {
      ...fields,
      ...(isTimed && (hasEnd ? times : { due_at: times.due_at })),
      // Older services refuse this field, so send it only if it makes a difference.
      ...(timezone !== account && { timezone }),
    };
  }

  async function update(id: string, { before, ...patch }: TaskPatch, scope?: "this" | "future") {
    const began = withTimesIn(before, here, account);
    const fields = { ...(await toStored(patch, id)), before: began };
    const task = await tasks.update(id, fields, scope).catch((failure) => {
      const { present } = Object(failure);
      // Converts the values that somebody else has saved meanwhile, too.
      if (present) failure.present = withTimesIn(present, account, here);
      throw failure;
    });
    return task && toShown(task);
  }

  async function projectOccurrences({ from, to, contactId }: OccurrenceWindow) {
    const window = {
      from: shifted(from, -MAX_ZONE_GAP_MS),
      to: shifted(to, MAX_ZONE_GAP_MS),
      contactId,
    };
    const dates = (await tasks.projectOccurrences(window)).map(toShown);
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
    search: async (...search) => (await tasks.search(...search)).map(toShown),
    dueSoon: async (minutes) => (await tasks.dueSoon(minutes)).map(toShown),
    create: async (fields) => toShown(await tasks.create(await toStored(fields))),
    async toggle(...tick) {
      const task = await tasks.toggle(...tick);
      return task && toShown(task);
    },
    async snooze(id, minutes) {
      const task = await get(id);
      return (
        task &&
        update(id, changeFrom(task, { due_at: postpone(task.due_at, minutes, Date.now(), here) }))
      );
    },
    async overdueCount() {
      const today = midnight();
      const late = await list({ openDueBefore: new Date().toISOString() });
      return late.filter(({ kind, due_at }) => kind === "task" && due_at !== today).length;
    },
    async materializeOccurrence(root, due) {
      // Load the date, because only the service knows whether its midnight means a whole day or the start of an
      // appointment.
      const window = { from: shifted(due, -MAX_ZONE_GAP_MS), to: shifted(due, MAX_ZONE_GAP_MS) };
      const dates = await tasks.projectOccurrences(window);
      const date = dates.find((other) => other.root_id === root && toShown(other).due_at === due);
      return toShown(await tasks.materializeOccurrence(root, date?.due_at ?? due));
    },
  };
}

/** Converts only the given times, because a start alone says nothing about the end. */
function withTimesIn(fields: TaskBefore, from: string, to: string): TaskBefore {
  const { due_at, end_at } = convertWholeDays(fields, from, to);
  return {
    ...fields,
    ...("due_at" in fields && { due_at }),
    ...("end_at" in fields && { end_at }),
  };
}

const midnight = () => new Date(new Date().setHours(0, 0, 0, 0)).toISOString();
const shifted = (time: string, by: number) => new Date(Date.parse(time) + by).toISOString();
/** Whether the task is due, or takes place, in this period. */
const isWithin = ({ due_at, end_at }: Task, from: string, to: string) =>
  due_at !== null &&
  Date.parse(due_at) <= Date.parse(to) &&
  (Date.parse(due_at) >= Date.parse(from) || Date.parse(end_at ?? "") > Date.parse(from));
