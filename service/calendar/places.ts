/** Where booked meetings take place, as calendars and guests read it. */
import type { MeetingLocation, MeetingType } from "../../domain/api/calendar.ts";
import { MEETING_LOCATIONS, makesOwnLink } from "../../domain/meetings.ts";
import type { Tx } from "../ground/store/account.ts";
import { replaceFromNowOn } from "../tasks/replacing.ts";
import { taskById } from "../tasks/rows.ts";
import { updateTask } from "../tasks/tasks.ts";
import { bookedAhead } from "./titles.ts";

type Place = Pick<MeetingType, "location_type" | "location">;

/** "Phone call", "31 Wentworth St N" */
export function placeOf({ location_type, location }: Place): string {
  const { label } = MEETING_LOCATIONS[location_type ?? "video"];
  if (!location || makesOwnLink(location_type)) return label;
  return location_type === "phone" ? `${label}: ${location}` : location;
}

/** Of meetings that get a link of their own. */
export type LinkKind = Extract<MeetingLocation, "zoom" | "google-meet" | "teams">;

/** Until a meeting has its link, its place is called as its kind. Another one was typed by the owner. */
export const linkKindOf = (place: string | null): LinkKind | undefined =>
  (["zoom", "google-meet", "teams"] as const).find(
    (kind) => MEETING_LOCATIONS[kind].label === place,
  );

/** As guests read it. */
export const placeForGuest = (place: string): string =>
  linkKindOf(place) ? `${place} (the link follows)` : place;

/** Stands in the notes as long as there is no link. */
export const linkToSend = (name: string): string => `Send ${name} the link to the video meeting.`;

export const lacksLink = ({ location_type, location }: Place): boolean =>
  (location_type ?? "video") === "video" && !location;

/** From now on it has a link of its own. */
export function setLink(tx: Tx, taskId: string, guest: string, link: string): void {
  const { location, description } = taskById(tx, taskId);
  updateTask(tx, taskId, { location: link, notes: withoutLinkToSend(description, guest) });
  replaceFromNowOn(tx, taskId, "location", location, link);
}

const withoutLinkToSend = (notes: string | null, guest: string): string | null =>
  notes?.replace(linkToSend(guest), "").trim() || null;

/** Those that were made for a meeting because its type asks for them. */
const linksFor = (tx: Tx, taskId: string, { location_type }: Place): string[] =>
  tx
    .all<{ url: string }>(
      `SELECT url FROM booking_links l JOIN bookings b ON b.id = l.booking_id
       WHERE b.task_id = ? AND l.kind = ? AND url IS NOT NULL`,
      taskId,
      location_type,
    )
    .map(({ url }) => url);

/** The shop has moved, or its video room. What the owner has typed at one of the meetings stays. */
export function moveBooked(tx: Tx, before: MeetingType, after: MeetingType): void {
  const [from, to] = [placeOf(before), placeOf(after)];
  if (from === to) return;
  for (const { id, guest } of bookedAhead(tx, after.id)) {
    for (const place of [from, ...linksFor(tx, id, before)]) {
      replaceFromNowOn(tx, id, "location", place, to);
    }
    const { location, description } = taskById(tx, id);
    if (location !== to) continue;
    const notes = [lacksLink(after) && linkToSend(guest), withoutLinkToSend(description, guest)];
    updateTask(tx, id, { notes: notes.filter(Boolean).join("\n\n") || null });
  }
}
