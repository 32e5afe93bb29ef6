/** Booked video meetings get a link of their own, which moves and goes with them. */
import type { MeetingLocation } from "../../../domain/api/calendar.ts";
import { listenAsync } from "../../ground/jobs/events.ts";
import { tokenFor } from "../../ground/providers/calendars.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { taskById } from "../../tasks/rows.ts";
import { type LinkKind as Kind, linkKindOf, setLink } from "../places.ts";
import type { Booking } from "../rows.ts";
import { connectionTo, openCalendar, type Provider } from "./connections.ts";
import { entryName } from "./entries.ts";
import { syncCalendar } from "./sync.ts";
import { askZoom, connectedZoom } from "./zoom.ts";

interface Link {
  id: string;
  kind: Kind;
  meeting_id: string;
  url: string | null;
  start_at: string;
  /** It was taken down with its meeting, which may come back. */
  is_over: 0 | 1;
}

interface Made {
  id: string;
  url: string;
}

const CALENDARS: Partial<Record<MeetingLocation, Provider>> = {
  "google-meet": "google",
  teams: "microsoft",
};

/** They stay with the meeting, whoever comes to it. */
const linksOf = (db: Db, taskId: string): Link[] =>
  db.all(
    "SELECT l.* FROM booking_links l JOIN bookings b ON b.id = l.booking_id WHERE b.task_id = ?",
    taskId,
  );

const linkOf = (db: Db, taskId: string): Link | undefined =>
  linksOf(db, taskId).find(({ is_over }) => !is_over);

/** Which link a booking still needs; a dead one was taken down, or deleted at Zoom. */
export function lackingLink(db: Db, booking: Booking): { kind: Kind; isDead: boolean } | undefined {
  const links = linksOf(db, booking.task_id);
  const dead = links.find(({ is_over, url }) => is_over && url === booking.location);
  const kind = dead?.kind ?? linkKindOf(booking.location);
  if (!kind || !booking.start_at || links.some(({ is_over }) => !is_over)) return undefined;
  return { kind, isDead: dead !== undefined };
}

/** To be called before a guest is told of a booking. Fails while the link that it needs can't be made. */
export async function makeLink(
  service: Service,
  account: Account,
  booking: Booking,
): Promise<void> {
  const lacking = lackingLink(account, booking);
  if (!lacking) return;
  const { kind } = lacking;
  const made =
    kind === "zoom"
      ? await zoomMeeting(service, account, booking)
      : await calendarVideo(service, account, booking, CALENDARS[kind] as Provider);
  const { id: meeting_id, url } = made;
  const { start_at } = booking;
  // Another try would make one more.
  await writeUnlocked(account, (tx) => {
    insert(tx, "booking_links", { booking_id: booking.id, kind, meeting_id, url, start_at });
    setLink(tx, booking.task_id, booking.name, url);
  });
}

async function zoomMeeting(service: Service, account: Account, booking: Booking): Promise<Made> {
  const zoom = connectedZoom(service, account);
  if (!zoom) throw refuse("NOT_FOUND", "Zoom isn't connected.");
  return askZoom(account, () => zoom.makeMeeting(meetingOf(account, booking)));
}

function meetingOf(account: Account, { task_id, start_at }: Pick<Booking, "task_id" | "start_at">) {
  const { title, end_at } = taskById(account, task_id);
  const start = start_at as string;
  const minutes = end_at ? Math.round((Date.parse(end_at) - Date.parse(start)) / 60_000) : 60;
  return { topic: title, start, minutes };
}

/** It belongs to the meeting's copy there, which may still have to be made. */
async function calendarVideo(
  service: Service,
  account: Account,
  { task_id }: Booking,
  provider: Provider,
): Promise<Made> {
  const connection = connectionTo(account, provider);
  if (!connection) throw refuse("NOT_FOUND", "The calendar isn't connected.");
  const name = entryName(taskById(account, task_id));
  const copyThere = () =>
    account.get<{ id: string; event_id: string }>(
      "SELECT id, event_id FROM outside_events WHERE provider = ? AND entry = ? AND agreed IS NOT NULL",
      provider,
      name,
    );
  let copy = copyThere();
  // The first time may be one that was under way, and had passed it by.
  for (let times = 0; !copy && times < 2; times++) {
    await syncCalendar(service, account, provider);
    copy = copyThere();
  }
  if (!copy) throw refuse("NOT_FOUND", "This meeting isn't in the calendar yet.");
  const calendar = openCalendar(service, account, connection);
  const url = await calendar.addVideo(copy.event_id, tokenFor(account.id, `video ${copy.id}`));
  if (!url) throw refuse("NOT_FOUND", "This calendar makes no video meetings.", { final: true });
  return { id: copy.event_id, url };
}

export const followingLinks = listenAsync(
  ["task.updated", "task.deleted"],
  ({ entity_id }, { service, account }) => followMeeting(service, account, entity_id),
  { wants: ({ entity_id }, db) => linkOf(db, entity_id) },
);

export async function followMeeting(service: Service, account: Account, id: string): Promise<void> {
  const link = linkOf(account, id);
  if (link) await follow(service, account, id, link);
}

/** Somebody may have deleted the meeting at Zoom. Its link counts as dead from then on, and `makeLink` makes another one. */
export async function noteIfDeleted(
  service: Service,
  account: Account,
  taskId: string,
): Promise<void> {
  const link = linkOf(account, taskId);
  const zoom = link?.kind === "zoom" ? connectedZoom(service, account) : null;
  if (!link || !zoom || (await zoom.hasMeeting(link.meeting_id))) return;
  account.write((tx) => update(tx, "booking_links", link.id, { is_over: 1 }));
}

/** Links of calendars move and go with the copies of their meetings. */
async function follow(
  service: Service,
  account: Account,
  taskId: string,
  { id, kind, meeting_id, url, start_at }: Link,
): Promise<void> {
  // Where another place was typed in since, nobody comes to it any more. Of a series, other dates may.
  const meeting = account.get<{ due_at: string | null }>(
    `SELECT due_at FROM tasks WHERE id = ? AND deleted_at IS NULL
       AND (recurrence_root IS NOT NULL OR instr(location, ?) > 0)`,
    taskId,
    url ?? "",
  );
  if (meeting?.due_at === start_at) return;
  const zoom = kind === "zoom" ? connectedZoom(service, account) : null;
  if (!meeting?.due_at) {
    if (zoom) await askZoom(account, () => zoom.removeMeeting(meeting_id));
    account.write((tx) => update(tx, "booking_links", id, { is_over: 1 }));
    return;
  }
  const { due_at } = meeting;
  const isThere =
    !zoom ||
    (await askZoom(account, () =>
      zoom.changeMeeting(meeting_id, meetingOf(account, { task_id: taskId, start_at: due_at })),
    ));
  // One that was deleted at Zoom is made anew before the guest hears of the new time.
  const change = isThere ? { start_at: due_at } : { is_over: 1 };
  account.write((tx) => update(tx, "booking_links", id, change));
}
