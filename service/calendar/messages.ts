/** Words the messages to guests about their bookings. */

import { asSentence } from "../../domain/text.ts";
import { shopOf } from "../billing/shop.ts";
import { reachOf } from "../core/http/public-address.ts";
import type { SystemEmail } from "../core/mail/mail.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { subjectFor } from "./guests.ts";
import { bookingAddress, manageAddress } from "./manage-address.ts";
import { linkKindOf, locationForGuest } from "./places.ts";
import type { Booking } from "./rows.ts";
import { type MovedDate, toldLocation } from "./series-dates.ts";
import { describeStart } from "./times.ts";

export interface Message {
  mail: SystemEmail;
  /** The same as a text message. */
  text: string;
}

/** Says what has changed since the last message. */
export function newsMessage(service: Service, account: Account, booking: Booking): Message {
  const { start_at, due_at, told } = booking;
  if (!start_at) {
    const when = describeStart(account, booking, due_at);
    return message(service, account, booking, "Cancelled", (what) => [
      `${what} on ${when} is cancelled.`,
    ]);
  }
  const [title, words] =
    told && told !== "cancelled"
      ? told === start_at
        ? hasLinkNow(booking)
          ? ["Link", "has its link now."]
          : ["New place", HAS_NEW_LOCATION]
        : ["New time", "has moved. The new time is:"]
      : booking.is_booked
        ? ["Confirmed", "is booked."]
        : ["Invitation", "is planned. Will you come?"];
  return message(service, account, booking, title, (what) => [
    `${what} ${words}`,
    ...details(account, booking),
  ]);
}

/** The guest was told that the link follows, and now there is one. */
const hasLinkNow = (booking: Booking): boolean =>
  linkKindOf(toldLocation(booking, booking.told)) !== undefined &&
  /^https?:/.test(booking.location ?? "");

const HAS_NEW_LOCATION = "has a new place.";
const MAX_DATES = 3;

/** Says what has changed about single dates of a series. */
export function datesMessage(
  service: Service,
  account: Account,
  booking: Booking,
  moved: MovedDate[],
): Message {
  const when = (time: string) => describeStart(account, booking, time);
  const title = moved.every(({ to }) => !to)
    ? "Cancelled"
    : moved.every(({ from, to }) => from === to)
      ? "New place"
      : "New time";
  const further = moved.length - MAX_DATES;
  return message(service, account, booking, title, (what) => [
    ...moved.slice(0, MAX_DATES).flatMap(({ from, to, place }) => {
      const on = `${what} on ${when(from)}`;
      if (!to) return [`${on} is cancelled.`];
      const where = place ? [`Where: ${locationForGuest(place)}`] : [];
      if (to === from) return [`${on} ${HAS_NEW_LOCATION}`, ...where];
      return [`${on} has moved. The new time is:`, when(to), ...where];
    }),
    ...(further > 0 ? [`So it is with ${further} later ${further === 1 ? "date" : "dates"}.`] : []),
  ]);
}

export const reminderMessage = (service: Service, account: Account, booking: Booking): Message =>
  message(service, account, booking, "Reminder", (what) => [
    `${what} is coming up.`,
    ...details(account, booking),
  ]);

function message(
  service: Service,
  account: Account,
  booking: Booking,
  title: string,
  linesOn: (what: string) => string[],
): Message {
  const shop = shopOf(service, account);
  const what = `${subjectFor(account, booking)} with ${shop.name}`;
  const lines = linesOn(what);
  const link = linkFor(service, account, booking);
  return {
    mail: {
      to: booking.email ?? "",
      subject: `${title}: ${what}`,
      text: [...lines, asSentence(`Reply to this mail to reach ${shop.name}`)],
      link,
    },
    text: [...lines, ...(link ? [`${link.label}: ${link.url}`] : [])].join("\n"),
  };
}

const details = (account: Account, booking: Booking): string[] => [
  describeStart(account, booking, booking.due_at),
  ...(booking.location ? [`Where: ${locationForGuest(booking.location)}`] : []),
];

/** A series has no link, because the page would show its first date. */
function linkFor(service: Service, account: Account, booking: Booking): SystemEmail["link"] {
  const { start_at, is_booked, repeats } = booking;
  if (repeats || reachOf(service) === "this computer") return undefined;
  if (!start_at) {
    const url = bookingAddress(service, account, booking);
    return url ? { label: "Book another time", url } : undefined;
  }
  if (start_at <= account.now().toISOString()) return undefined;
  const label = is_booked ? "Move or cancel it" : "Say whether you'll come";
  return { label, url: manageAddress(service, account.id, booking.id) };
}
