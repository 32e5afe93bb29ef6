/** Booked video meetings get a link of their own, which is moved and deleted with them. */
import type { MeetingLocation } from "../../../domain/api/calendar.ts";
import { listenAsync } from "../../core/jobs/events.ts";
import { tokenFor } from "../../core/providers/calendars.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { taskById } from "../../tasks/rows.ts";
import { type LinkKind as Kind, linkKindOf, setLink } from "../places.ts";
import type { Booking } from "../rows.ts";
import { connectionTo, openCalendar, type Provider } from "./connections.ts";
import { entryName } from "./entries.ts";
import { syncCalendar } from "./sync.ts";
import { callZoom, connectedZoom } from "./zoom.ts";

interface Link {
  id: string;
  kind: Kind;
  meeting_id: string;
  url: string | null;
  start_at: string;
  /** The video meeting was deleted with its meeting, which may come back. */
  is_over: 0 | 1;
}

interface NewLink {
  id: string;
  url: string;
}

const CALENDARS: Partial<Record<MeetingLocation, Provider>> = {
  "google-meet": "google",
  teams: "microsoft",
};

/** Links belong to the meeting, whoever its guest is. */
const linksFor = (db: Db, taskId: string): Link[] =>
  db.all(
    "SELECT l.* FROM booking_links l JOIN bookings b ON b.id = l.booking_id WHERE b.task_id = ?",
    taskId,
  );

const linkFor = (db: Db, taskId: string): Link | undefined =>
  linksFor(db, taskId).find(({ is_over }) => !is_over);

/**
 * Returns which link a booking still needs. A dead link was deleted, here or at Zoom. It may be that of a series to which the
 * meeting once belonged.
 */
export function missingLink(db: Db, booking: Booking): { kind: Kind; isDead: boolean } | undefined {
  const links = linksFor(db, booking.task_id);
  const dead = db.get<{ kind: Kind }>(
    "SELECT kind FROM booking_links WHERE url = ? AND is_over = 1",
    booking.location,
  );
  const kind = dead?.kind ?? linkKindOf(booking.location);
  if (!kind || !booking.start_at || links.some(({ is_over }) => !is_over)) return undefined;
  return { kind, isDead: dead !== undefined };
}

/** Call this before a guest is told of a booking. Throws if the missing link can't be made. */
export async function makeLink(
  service: Service,
  account: Account,
  booking: Booking,
): Promise<void> {
  const missing = missingLink(account, booking);
  if (!missing) return;
  const { kind } = missing;
  const made =
    kind === "zoom"
      ? await createZoomMeeting(service, account, booking)
      : await createCalendarVideo(service, account, booking, CALENDARS[kind] as Provider);
  const { id: meeting_id, url } = made;
  const { start_at } = booking;
  // The link is made, so it must be stored: another try would make one more.
  await writeWhenFree(account, (tx) => {
    insert(tx, "booking_links", { booking_id: booking.id, kind, meeting_id, url, start_at });
    setLink(tx, booking.task_id, url);
  });
}

async function createZoomMeeting(
  service: Service,
  account: Account,
  booking: Booking,
): Promise<NewLink> {
  const zoom = connectedZoom(service, account);
  if (!zoom) throw refuse("NOT_FOUND", "Zoom isn't connected.");
  return callZoom(account, () => zoom.makeMeeting(zoomDetails(account, booking)));
}

function zoomDetails(
  account: Account,
  { task_id, start_at }: Pick<Booking, "task_id" | "start_at">,
) {
  const { title, end_at } = taskById(account, task_id);
  const start = start_at as string;
  const minutes = end_at ? Math.round((Date.parse(end_at) - Date.parse(start)) / 60_000) : 60;
  return { topic: title, start, minutes };
}

/** The link belongs to the meeting's copy in that calendar, which may have to be made first. */
async function createCalendarVideo(
  service: Service,
  account: Account,
  { task_id }: Booking,
  provider: Provider,
): Promise<NewLink> {
  const connection = connectionTo(account, provider);
  if (!connection) throw refuse("NOT_FOUND", "The calendar isn't connected.");
  const name = entryName(taskById(account, task_id));
  const findCopy = () =>
    account.get<{ id: string; event_id: string }>(
      "SELECT id, event_id FROM outside_events WHERE provider = ? AND entry = ? AND agreed IS NOT NULL",
      provider,
      name,
    );
  let copy = findCopy();
  // The first sync may have begun before the meeting was booked.
  for (let times = 0; !copy && times < 2; times++) {
    await syncCalendar(service, account, provider);
    copy = findCopy();
  }
  if (!copy) throw refuse("NOT_FOUND", "This meeting isn't in the calendar yet.");
  const calendar = openCalendar(service, account, connection);
  const url = await calendar.addVideo(copy.event_id, tokenFor(account.id, `video ${copy.id}`));
  if (!url) throw refuse("NOT_FOUND", "This calendar makes no video meetings.", { final: true });
  return { id: copy.event_id, url };
}

export const onLinkedMeetingChanged = listenAsync(
  ["task.updated", "task.deleted"],
  ({ entity_id }, { service, account }) => updateLink(service, account, entity_id),
  { wants: ({ entity_id }, db) => linkFor(db, entity_id) },
);

export async function updateLink(service: Service, account: Account, id: string): Promise<void> {
  const link = linkFor(account, id);
  if (link) await updateZoom(service, account, id, link);
}

/** If the meeting was deleted at Zoom, marks its link as dead, so that `makeLink` makes a new one. */
export async function noteIfDeleted(
  service: Service,
  account: Account,
  taskId: string,
): Promise<void> {
  const link = linkFor(account, taskId);
  const zoom = link?.kind === "zoom" ? connectedZoom(service, account) : null;
  if (!link || !zoom || (await zoom.hasMeeting(link.meeting_id))) return;
  account.write((tx) => update(tx, "booking_links", link.id, { is_over: 1 }));
}

/** Links of calendars are moved and deleted with the copies of their meetings. */
async function updateZoom(
  service: Service,
  account: Account,
  taskId: string,
  { id, kind, meeting_id, url, start_at }: Link,
): Promise<void> {
  // If the owner has entered another location, nobody uses the link any more, except for other dates of a series.
  const meeting = account.get<{ due_at: string | null }>(
    `SELECT due_at FROM tasks WHERE id = ? AND deleted_at IS NULL
       AND (recurrence_root IS NOT NULL OR instr(location, ?) > 0)`,
    taskId,
    url ?? "",
  );
  if (meeting?.due_at === start_at) return;
  const zoom = kind === "zoom" ? connectedZoom(service, account) : null;
  if (!meeting?.due_at) {
    if (zoom) await callZoom(account, () => zoom.removeMeeting(meeting_id));
    account.write((tx) => update(tx, "booking_links", id, { is_over: 1 }));
    return;
  }
  const { due_at } = meeting;
  const stillExists =
    !zoom ||
    (await callZoom(account, () =>
      zoom.changeMeeting(meeting_id, zoomDetails(account, { task_id: taskId, start_at: due_at })),
    ));
  // A meeting that was deleted at Zoom gets a new link before the guest is told of the new time.
  const change = stillExists ? { start_at: due_at } : { is_over: 1 };
  account.write((tx) => update(tx, "booking_links", id, change));
}
