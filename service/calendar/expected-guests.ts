/** Checks whether a guest is still expected: when a reminder is written, and again right before it is sent. */
import { typedPhone } from "../core/settings/country.ts";
import type { Messages } from "../core/store/messages.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { withPresentContact } from "./guests.ts";
import { type Booking, bookingById } from "./rows.ts";
import { type MeetingDate, nextDate } from "./series-dates.ts";

/** Returns the date that begins at `start`, unless its guest has said no. */
export function expectedAt(db: Db, booking: Booking, start: string): MeetingDate | undefined {
  const date = nextDate(db, booking, timeAfter(start, -1));
  return date?.start === start && date.rsvp_status !== "no" ? date : undefined;
}

export const bookingMessages: Messages = {
  recheck(tx, { id, as: start = "" }, to) {
    const booking = bookingById(tx, id);
    if (!booking || !expectedAt(tx, booking, start)) {
      return { leftOut: "Left out: the guest isn't expected at this time any more." };
    }
    const { email, phone } = withPresentContact(tx, booking);
    const present = to.includes("@") ? email : phone && (typedPhone(tx, phone) || to);
    return present
      ? { to: present }
      : { leftOut: "Left out: the guest has no such address or number any more." };
  },
};
