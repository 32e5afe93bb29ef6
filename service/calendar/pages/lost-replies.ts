/**
 * Handles bookings whose reply never reached the guest. They may have been made, so the guest's next booking replaces them.
 */
import type { MeetingType } from "../../../domain/api/calendar.ts";
import { cleanName, foldText } from "../../../domain/text.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Tx } from "../../core/store/account.ts";
import { replyTo, runOnce } from "../../core/store/once.ts";
import { cancelBooking } from "../bookings.ts";
import { planMessages } from "../message-jobs.ts";
import { type Booking, bookingById } from "../rows.ts";
import { describeStart } from "../times.ts";

const requestKey = (request: string) => `book ${request}`;

/** The same request sent again returns the same booking. */
export function bookOnce(
  tx: Tx,
  request: string,
  lost: string[],
  run: () => { id: string },
): { id: string } {
  return runOnce(tx, requestKey(request), () => {
    const made = run();
    // If a lost request arrives after all, it books nothing more.
    for (const other of lost) runOnce(tx, requestKey(other), () => made);
    return made;
  });
}

/**
 * Cancels the lost bookings under the same name, so that their times are free. If the new booking fails, they stay, and
 * the error says so.
 */
export function replaceLost(
  tx: Tx,
  { lost, name, type }: { lost: string[]; name: string; type: MeetingType },
  assertOpen: () => void,
): void {
  const made = lost
    .flatMap((request) => upcomingBookingBy(tx, request) ?? [])
    .filter((booking) => keyOf(booking.name) === keyOf(name));
  for (const booking of made) {
    cancelBooking(tx, booking, type);
    planMessages(tx, booking.id);
  }
  try {
    assertOpen();
  } catch (error) {
    const [kept] = made;
    if (!(error instanceof Refusal) || !kept) throw error;
    const when = describeStart(tx, kept, kept.due_at);
    throw refuse(error.code, `${error.message} Until then you are booked on ${when}.`);
  }
}

const keyOf = (name: string): string => foldText(cleanName(name));

function upcomingBookingBy(tx: Tx, request: string): Booking | undefined {
  const reply = replyTo(tx, requestKey(request));
  const made = reply ? bookingById(tx, JSON.parse(reply).id) : undefined;
  return made?.start_at && made.start_at > tx.now ? made : undefined;
}
