/** Booked video meetings get a link of their own, which moves and goes with them. */
import type { MeetingLocation } from "../../../domain/api/calendar.ts";
import { MEETING_LOCATIONS } from "../../../domain/meetings.ts";
import { listen } from "../../ground/jobs/events.ts";
import { tokenFor } from "../../ground/providers/calendars.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { taskById } from "../../tasks/rows.ts";
import { updateTask } from "../../tasks/tasks.ts";
import { note } from "../bookings.ts";
import { linkToSend, setLink } from "../places.ts";
import type { Booking } from "../rows.ts";
import { connectionTo, openCalendar, type Provider } from "./connections.ts";
import { entryName } from "./entries.ts";
import { syncCalendar } from "./sync.ts";
import { askZoom, connectedZoom } from "./zoom.ts";

type Kind = Extract<MeetingLocation, "zoom" | "google-meet" | "teams">;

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

/**
 * To be called before a guest is told of a booking. What can't be made now fails, and is made with the next try. After
 * the last one, the owner is asked to send a link: rather a message without it than none at all.
 */
export async function makeLink(
  service: Service,
  account: Account,
  booking: Booking,
  isLastTry: boolean,
): Promise<void> {
  const links = linksOf(account, booking.task_id);
  const dead = links.find(({ is_over, url }) => is_over && url === booking.location);
  const kind = dead?.kind ?? kindOf(booking);
  if (!kind || !booking.start_at || links.some(({ is_over }) => !is_over)) return;
  const making =
    kind === "zoom"
      ? zoomMeeting(service, account, booking)
      : calendarVideo(service, account, booking, CALENDARS[kind] as Provider);
  const made = await making.catch((failure: unknown) => {
    if (!isLastTry) throw failure;
    return null;
  });
  const { start_at } = booking;
  // Another try would make one more.
  await writeUnlocked(account, (tx) => {
    if (!made) {
      if (dead) updateTask(tx, booking.task_id, { location: MEETING_LOCATIONS[kind].label });
      return note(tx, booking, linkToSend(booking.name));
    }
    const { id: meeting_id, url } = made;
    insert(tx, "booking_links", { booking_id: booking.id, kind, meeting_id, url, start_at });
    setLink(tx, booking.task_id, booking.name, made.url);
  });
}

/** Until it has its link, the place is called as its kind; another one was typed by the owner. */
const kindOf = ({ location }: Booking): Kind | undefined =>
  (["zoom", "google-meet", "teams"] as const).find(
    (kind) => MEETING_LOCATIONS[kind].label === location,
  );

async function zoomMeeting(
  service: Service,
  account: Account,
  booking: Booking,
): Promise<Made | null> {
  const zoom = connectedZoom(service, account);
  return zoom && askZoom(account, () => zoom.makeMeeting(meetingOf(account, booking)));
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
): Promise<Made | null> {
  const connection = connectionTo(account, provider);
  if (!connection) return null;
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
  if (!copy) return null;
  const calendar = openCalendar(service, account, connection);
  const url = await calendar.addVideo(copy.event_id, tokenFor(account.id, `video ${copy.id}`));
  return url ? { id: copy.event_id, url } : null;
}

export const followingLinks = listen(
  ["task.updated", "task.deleted"],
  ({ entity_id }, { service, account }) => followMeeting(service, account, entity_id),
  { wants: ({ entity_id }, db) => linkOf(db, entity_id) },
);

export async function followMeeting(service: Service, account: Account, id: string): Promise<void> {
  const link = linkOf(account, id);
  if (link) await follow(service, account, id, link);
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
  if (zoom) {
    await askZoom(account, () =>
      zoom.changeMeeting(meeting_id, meetingOf(account, { task_id: taskId, start_at: due_at })),
    );
  }
  account.write((tx) => update(tx, "booking_links", id, { start_at: due_at }));
}
