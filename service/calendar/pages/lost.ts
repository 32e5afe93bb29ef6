/** Bookings whose answers were lost on the way to their guest. They may have been made, so the next one takes their place. */
import type { MeetingType } from "../../../domain/api/calendar.ts";
import { foldText, plainName } from "../../../domain/text.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Tx } from "../../ground/store/account.ts";
import { once, replyTo } from "../../ground/store/once.ts";
import { cancelBooking } from "../bookings.ts";
import { planNotices } from "../notices.ts";
import { type Booking, bookingById } from "../rows.ts";
import { startInWords } from "../times.ts";

const named = (request: string) => `book ${request}`;

/** The same request sent again is the same booking. */
export function bookOnce(
  tx: Tx,
  request: string,
  lost: string[],
  run: () => { id: string },
): { id: string } {
  return once(tx, named(request), () => {
    const made = run();
    // One that is still on its way comes to nothing.
    for (const other of lost) once(tx, named(other), () => made);
    return made;
  });
}

/**
 * Cancels the lost bookings under the same name, so that their times are free for the new one. Whoever books for somebody
 * else keeps their own, while an address may have been corrected. Where the new one can't be made, the lost ones stand, and
 * the refusal says so.
 */
export function inPlaceOf(
  tx: Tx,
  { lost, name, type }: { lost: string[]; name: string; type: MeetingType },
  assertOpen: () => void,
): void {
  const made = lost
    .flatMap((request) => aheadBy(tx, request) ?? [])
    .filter((booking) => keyOf(booking.name) === keyOf(name));
  for (const booking of made) {
    cancelBooking(tx, booking, type);
    planNotices(tx, booking.id);
  }
  try {
    assertOpen();
  } catch (error) {
    const [standing] = made;
    if (!(error instanceof Refusal) || !standing) throw error;
    const when = startInWords(tx, standing, standing.due_at);
    throw refuse(error.code, `${error.message} Until then you are booked on ${when}.`);
  }
}

const keyOf = (name: string): string => foldText(plainName(name));

function aheadBy(tx: Tx, request: string): Booking | undefined {
  const reply = replyTo(tx, named(request));
  const made = reply ? bookingById(tx, JSON.parse(reply).id) : undefined;
  return made?.start_at && made.start_at > tx.now ? made : undefined;
}
