/**
 * Makes links to online meetings that couldn't be made before the guest got a message. Halvery goes on trying, and asks
 * the owner to send a link. Once there is one, the guest gets it like any new location.
 */
import type { StoppedConnection } from "../../../domain/api/dashboard.ts";
import { MEETING_LOCATIONS } from "../../../domain/meetings.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { updateTask } from "../../tasks/tasks.ts";
import { addNote } from "../bookings.ts";
import { type LinkKind, sendLinkNote } from "../places.ts";
import { type Booking, bookingById } from "../rows.ts";
import { nextDate } from "../series-dates.ts";
import { connectionTo } from "./connections.ts";
import { makeLink, missingLink } from "./links.ts";
import { zoomFault } from "./zoom.ts";

export const LINK_JOB = "calendar.link";
const RETRY_MS = 3 * 60_000;

/** Jobs of one booking never run side by side, so that only one makes a link. */
export const bookingLane = ({ id }: Booking) => `booking ${id}`;

/**
 * Makes a missing link before the guest gets a message. If that fails, the message waits if it may. Otherwise it says
 * that the link follows.
 */
export async function makeLinkInTime(
  service: Service,
  account: Account,
  booking: Booking,
  mayWait: boolean,
): Promise<void> {
  if (!isUpcoming(account, booking)) return;
  await makeLink(service, account, booking).catch((failure: unknown) => {
    const isImpossible = failure instanceof Refusal && failure.code === "NOT_FOUND";
    if (mayWait && !isImpossible) throw failure;
    return startWaiting(account, booking);
  });
}

async function startWaiting(account: Account, booking: Booking): Promise<void> {
  const missing = missingLink(account, booking);
  if (!missing) return;
  const { id, task_id, name } = booking;
  const lane = bookingLane(booking);
  await writeWhenFree(account, (tx) => {
    const { label } = MEETING_LOCATIONS[missing.kind];
    if (missing.isDead) updateTask(tx, task_id, { location: label });
    addNote(tx, booking, sendLinkNote(name));
    schedule(tx, { kind: LINK_JOB, key: id, dueAt: RETRY_MS, payload: { id }, lane });
  });
}

export const waitsForLink = (db: Db, { id }: Booking): boolean =>
  db.get("SELECT 1 FROM jobs WHERE kind = ? AND key = ?", LINK_JOB, id) !== undefined;

export const linkJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id } }) {
    const booking = bookingById(account, id);
    const missing = booking && isUpcoming(account, booking) && missingLink(account, booking);
    if (!missing) return;
    await makeLink(service, account, booking).catch((failure: unknown) => {
      if (!(failure instanceof Refusal) || Object(failure.details).final) throw failure;
      // Only one of the waiting jobs tries again every few minutes.
      throw refuse(failure.code, failure.message, { unreached: missing.kind });
    });
  },
};

const isUpcoming = (account: Account, booking: Booking): boolean =>
  nextDate(account, booking, account.now().toISOString()) !== undefined;

/** Lists guests who wait for a link, for the home screen. */
export function findMissingLinks(account: Account): StoppedConnection[] {
  const waiting = account
    .all<{ key: string }>("SELECT key FROM jobs WHERE kind = ?", LINK_JOB)
    .flatMap(({ key }) => bookingById(account, key) ?? [])
    .filter((booking) => isUpcoming(account, booking));
  const kinds = Map.groupBy(waiting, (booking) => missingLink(account, booking)?.kind);
  return [...kinds].flatMap(([kind, bookings]) => {
    if (!kind) return [];
    const [first, ...others] = bookings;
    const who = others.length > 0 ? `${bookings.length} guests wait` : `${first?.name} waits`;
    const what = `${who} for the link to a ${MEETING_LOCATIONS[kind].label} meeting`;
    const { fault, section } = faultOf(account, kind);
    return [
      { what, why: `${fault} Or enter a link at the appointment: its guest gets it.`, section },
    ];
  });
}

function faultOf(db: Db, kind: LinkKind): { fault: string; section: string } {
  if (kind === "zoom") return { fault: zoomFault(db), section: "booking" };
  const [provider, name] =
    kind === "teams" ? (["microsoft", "Microsoft"] as const) : (["google", "Google"] as const);
  const connection = connectionTo(db, provider);
  const fault = connection
    ? (connection.last_sync_error ?? `Your ${name} calendar makes none.`)
    : `Connect your ${name} calendar.`;
  return { fault, section: "googleCalendar" };
}
