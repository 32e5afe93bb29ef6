/** The locations of booked meetings. */
import type { MeetingLocation, MeetingType } from "../../domain/api/calendar.ts";
import { createsLink, MEETING_LOCATIONS } from "../../domain/meetings.ts";
import { type Listener, listen } from "../core/jobs/events.ts";
import type { Tx } from "../core/store/account.ts";
import { loadSeries, saveSeries } from "../tasks/dates.ts";
import { replaceFromNowOn } from "../tasks/replacing.ts";
import { findTask, taskById } from "../tasks/rows.ts";
import type { Content } from "../tasks/series.ts";
import { updateTask } from "../tasks/tasks.ts";
import { upcomingMeetings } from "./titles.ts";

type LocationFields = Pick<MeetingType, "location_type" | "location">;

/** "Phone call", "31 Wentworth St N" */
export function locationOf({ location_type, location }: LocationFields): string {
  const { label } = MEETING_LOCATIONS[location_type ?? "video"];
  if (!location || createsLink(location_type)) return label;
  return location_type === "phone" ? `${label}: ${location}` : location;
}

/** Meetings that get a link of their own. */
export type LinkKind = Extract<MeetingLocation, "zoom" | "google-meet" | "teams">;

/** Until a meeting has its link, its location is the name of its kind, such as "Zoom". */
export const linkKindOf = (location: string | null): LinkKind | undefined =>
  (["zoom", "google-meet", "teams"] as const).find(
    (kind) => MEETING_LOCATIONS[kind].label === location,
  );

export const locationForGuest = (place: string): string =>
  linkKindOf(place) ? `${place} (the link follows)` : place;

/** This line stays in the notes until there is a link. */
export const sendLinkNote = (name: string): string => `Send ${name} the link to the video meeting.`;
const SEND_LINK_NOTE = /^Send .+ the link to the video meeting\.$/m;

export const lacksLink = ({ location_type, location }: LocationFields): boolean =>
  (location_type ?? "video") === "video" && !location;

/** Stores the meeting's own link as its location. */
export function setLink(tx: Tx, taskId: string, link: string): void {
  const { location, description } = taskById(tx, taskId);
  updateTask(tx, taskId, { location: link, notes: withoutLinkNote(description) });
  replaceFromNowOn(tx, taskId, "location", location, link);
}

const withoutLinkNote = (notes: string | null): string | null =>
  notes?.replace(SEND_LINK_NOTE, "").trim() || null;

/** Removes the reminder to send a link once the owner has entered one, which may be for all later dates. */
export const onLinkEntered: Listener = listen(
  ["task.updated"],
  (tx, { entity_id }) => {
    const task = findTask(tx, entity_id);
    if (!task) return;
    const { recurrence_root: root } = task;
    if (hasNeedlessNote(task)) {
      updateTask(tx, entity_id, { notes: withoutLinkNote(task.description) });
    }
    const series = root ? loadSeries(tx, root) : [];
    if (!root || !series.some(hasNeedlessNote)) return;
    const cleaned = series.map((stretch) =>
      hasNeedlessNote(stretch)
        ? { ...stretch, description: withoutLinkNote(stretch.description) }
        : stretch,
    );
    saveSeries(tx, root, cleaned);
  },
  { wants: ({ payload: { kind, location } }) => kind === "meeting" && hasOwnPlace(location) },
);

const hasNeedlessNote = ({ location, description }: Content): boolean =>
  hasOwnPlace(location) && SEND_LINK_NOTE.test(description ?? "");

const hasOwnPlace = (location: string | null): boolean =>
  location !== null && location !== MEETING_LOCATIONS.video.label && !linkKindOf(location);

/** Returns the links that were made for a meeting of this type. */
const linksFor = (tx: Tx, taskId: string, { location_type }: LocationFields): string[] =>
  tx
    .all<{ url: string }>(
      `SELECT url FROM booking_links l JOIN bookings b ON b.id = l.booking_id
       WHERE b.task_id = ? AND l.kind = ? AND url IS NOT NULL`,
      taskId,
      location_type,
    )
    .map(({ url }) => url);

/** Gives coming meetings the new location of their type. A location that the owner has entered stays. */
export function updateBookedLocations(tx: Tx, before: MeetingType, after: MeetingType): void {
  const [from, to] = [locationOf(before), locationOf(after)];
  if (from === to) return;
  for (const { id, guest } of upcomingMeetings(tx, after.id)) {
    for (const place of [from, ...linksFor(tx, id, before)]) {
      replaceFromNowOn(tx, id, "location", place, to);
    }
    const { location, description } = taskById(tx, id);
    if (location !== to) continue;
    const notes = [lacksLink(after) && sendLinkNote(guest), withoutLinkNote(description)];
    updateTask(tx, id, { notes: notes.filter(Boolean).join("\n\n") || null });
  }
}
