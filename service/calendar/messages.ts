/** What guests are told of their bookings, by mail and by text, in their own time. */

import { asSentence } from "../../domain/text.ts";
import { shopOf } from "../billing/shop.ts";
import { reachOf } from "../ground/http/public-address.ts";
import type { OwnMail } from "../ground/mail/mail.ts";
import type { Service } from "../ground/service.ts";
import type { Account } from "../ground/store/account.ts";
import { subjectFor } from "./guests.ts";
import { bookingAddress, manageAddress } from "./manage-address.ts";
import { linkKindOf, placeForGuest } from "./places.ts";
import type { Booking } from "./rows.ts";
import { type MovedDate, toldPlace } from "./series-dates.ts";
import { startInWords } from "./times.ts";

export interface Message {
  mail: OwnMail;
  /** The same for a phone. */
  text: string;
}

/** What has changed since the last one. */
export function newsMessage(service: Service, account: Account, booking: Booking): Message {
  const { start_at, due_at, told } = booking;
  if (!start_at) {
    const when = startInWords(account, booking, due_at);
    return message(service, account, booking, "Cancelled", (what) => [
      `${what} on ${when} is cancelled.`,
    ]);
  }
  const [title, words] =
    told && told !== "cancelled"
      ? told === start_at
        ? hasLinkNow(booking)
          ? ["Link", "has its link now."]
          : ["New place", HAS_NEW_PLACE]
        : ["New time", "has moved. The new time is:"]
      : booking.is_booked
        ? ["Confirmed", "is booked."]
        : ["Invitation", "is planned. Will you come?"];
  return message(service, account, booking, title, (what) => [
    `${what} ${words}`,
    ...details(account, booking),
  ]);
}

/** The guest was told that the link follows. */
const hasLinkNow = (booking: Booking): boolean =>
  linkKindOf(toldPlace(booking, booking.told)) !== undefined &&
  /^https?:/.test(booking.location ?? "");

const HAS_NEW_PLACE = "has a new place.";
const MOST_DATES = 3;

/** Of a meeting that repeats: what became of single dates. */
export function datesMessage(
  service: Service,
  account: Account,
  booking: Booking,
  moved: MovedDate[],
): Message {
  const when = (time: string) => startInWords(account, booking, time);
  const title = moved.every(({ to }) => !to)
    ? "Cancelled"
    : moved.every(({ from, to }) => from === to)
      ? "New place"
      : "New time";
  const further = moved.length - MOST_DATES;
  return message(service, account, booking, title, (what) => [
    ...moved.slice(0, MOST_DATES).flatMap(({ from, to, place }) => {
      const on = `${what} on ${when(from)}`;
      if (!to) return [`${on} is cancelled.`];
      const where = place ? [`Where: ${placeForGuest(place)}`] : [];
      if (to === from) return [`${on} ${HAS_NEW_PLACE}`, ...where];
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
  startInWords(account, booking, booking.due_at),
  ...(booking.location ? [`Where: ${placeForGuest(booking.location)}`] : []),
];

/** Of a series, the page would show the first date. */
function linkFor(service: Service, account: Account, booking: Booking): OwnMail["link"] {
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
