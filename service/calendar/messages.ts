/** Words the messages to guests about their bookings. */

import { asSentence } from "../../domain/text.ts";
import { shopOf } from "../billing/shop.ts";
import { reachOf } from "../core/http/public-address.ts";
import { beforeLink, type SystemEmail } from "../core/mail/mail.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { changeLines, HAS_MOVED, HAS_NEW_LOCATION, keptLines } from "./changed-dates.ts";
import type { MovedDate } from "./compare-dates.ts";
import { subjectFor } from "./guests.ts";
import { toldLocation } from "./known-dates.ts";
import { bookingAddress, manageAddress } from "./manage-address.ts";
import type { News } from "./news.ts";
import { linkKindOf, locationForGuest } from "./places.ts";
import { partInWords, repeatSentence } from "./repeat-rule.ts";
import type { Booking } from "./rows.ts";
import { describeStart, describeTimes } from "./times.ts";

export interface Message {
  mail: SystemEmail;
  /** The same as a text message. */
  text: string;
}

/** Says what has changed since the last message. `booking` has the date that the message is about. */
export function newsMessage(
  service: Service,
  account: Account,
  booking: Booking,
  news: News,
): Message {
  if (news.kind === "dates") return datesMessage(service, account, booking, news.moved);
  if (news.kind === "repeat") return repeatMessage(service, account, booking, news);
  const { start_at, due_at } = booking;
  if (!start_at) {
    const when = describeStart(account, booking, due_at);
    return message(service, account, booking, "Cancelled", (what) => [
      `${what} on ${when} is cancelled.`,
    ]);
  }
  const [next, ...later] = news.parts;
  // Otherwise the next date was moved, and the rule names another day.
  const isRegular = next?.first === due_at;
  return message(service, account, booking, titleFor(booking), (what) => [
    firstLine(account, booking, what),
    ...details(account, booking),
    ...(isRegular && next?.repeats ? [repeatSentence(account, next)] : []),
    ...(isRegular ? later : news.parts).map((part) =>
      partInWords(account, part, account.now().toISOString()),
    ),
    ...changeLines(account, booking, what, news.moved),
  ]);
}

const isKnown = ({ told }: Booking): boolean => told !== null && told !== "cancelled";

function titleFor(booking: Booking): string {
  if (!isKnown(booking)) return booking.is_booked ? "Confirmed" : "Invitation";
  if (booking.told !== booking.start_at) return "New time";
  return hasLinkNow(booking) ? "Link" : "New place";
}

function firstLine(account: Account, booking: Booking, what: string): string {
  if (!isKnown(booking)) return `${what} is ${booking.is_booked ? "booked" : "planned"}.`;
  if (booking.told === booking.start_at) {
    return `${what} ${hasLinkNow(booking) ? "has its link now." : HAS_NEW_LOCATION}`;
  }
  const former = describeStart(account, booking, booking.told ?? "");
  return `${what} on ${former} ${HAS_MOVED}`;
}

/** Suits all guests, also those whom the shop visits. */
export const QUESTION = "Does this time suit you?";

/** The guest was told that the link follows, and now there is one. */
const hasLinkNow = (booking: Booking): boolean =>
  linkKindOf(toldLocation(booking, booking.told)) !== undefined &&
  /^https?:/.test(booking.location ?? "");

/** Says what has changed about single dates of a series. */
function datesMessage(
  service: Service,
  account: Account,
  booking: Booking,
  moved: MovedDate[],
): Message {
  const title = moved.every(({ to }) => !to)
    ? "Cancelled"
    : moved.every(({ from, to }) => from === to)
      ? "New place"
      : "New time";
  return message(service, account, booking, title, (what) =>
    changeLines(account, booking, what, moved),
  );
}

/** Says by which rule a series goes on, instead of naming all dates. */
function repeatMessage(
  service: Service,
  account: Account,
  booking: Booking,
  { parts, former, moved }: News & { kind: "repeat" },
): Message {
  const [{ first, stretch }] = parts;
  return message(service, account, booking, "New time", (what) => [
    `${what} has new dates.`,
    ...parts.map((part) => partInWords(account, part, account.now().toISOString())),
    ...(former ? [`This replaces ${former}.`] : []),
    ...(stretch.location ? [`Where: ${locationForGuest(stretch.location)}`] : []),
    ...changeLines(account, booking, what, moved),
    ...(former ? keptLines(account, booking, what, first) : []),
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
  const link = linkFor(service, account, booking);
  const lines = linesOn(what);
  return {
    mail: {
      to: booking.email ?? "",
      subject: `${title}: ${what}`,
      text: [...lines, asSentence(`Reply to this mail to reach ${shop.name}`)],
      link,
    },
    text: [...lines, ...(link ? [`${beforeLink(link.label)} ${link.url}`] : [])].join("\n"),
  };
}

const details = (account: Account, booking: Booking): string[] => [
  describeTimes(account, booking, booking.due_at),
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
  const label = is_booked ? "Move or cancel it" : QUESTION;
  return { label, url: manageAddress(service, account.id, booking.id) };
}
