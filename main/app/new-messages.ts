/** Writes the notifications about new texts, emails, calls and bookings. */
import type { NewMessages } from "../../domain/api/settings.ts";

export interface Notice {
  title: string;
  body: string;
  /** The page's hash route that a click opens. If it is empty, the page stays. */
  route: string;
}

const BOOKING_TITLES = {
  booked: "New booking",
  booking_rescheduled: "Booking moved",
  booking_cancelled: "Booking cancelled",
};
const MAX_SINGLE_NOTICES = 3;

export function noticesFor(
  { sms, email, calls = [], bookings = [], answered = [] }: Omit<NewMessages, "cursor">,
  isOff: (kind: string) => boolean,
): Notice[] {
  const texts = sms.map(({ from, preview, thread_key }) => ({
    title: `Text from ${from || "unknown"}`,
    body: preview || "(picture or empty text)",
    route: thread_key ? `#/sms?thread=${encodeURIComponent(thread_key)}` : "#/sms",
  }));
  const emails = email.map(({ from, subject }) => ({
    title: `Email from ${from || "unknown"}`,
    body: subject || "(no subject)",
    route: "#/inbox",
  }));
  const missed = calls.map(({ from, left_message }) => ({
    title: left_message ? "New voicemail" : "Missed call",
    body: from || "Unknown caller",
    route: "#/phone",
  }));
  const booked = bookings.map(({ action, name }) => ({
    title: BOOKING_TITLES[action],
    body: name,
    route: "#/tasks",
  }));
  const summaries = answered.map(({ from, summary }) => ({
    title: `Ilvy took a call from ${from || "an unknown caller"}`,
    body: summary || "Open Frontdesk to read what was said.",
    route: "#/frontdesk",
  }));
  return [
    ...(isOff("bookings") ? [] : summarize(booked, "Bookings", "changes", "#/tasks")),
    ...(isOff("ilvy") ? [] : summarize(summaries, "Ilvy", "calls answered", "#/frontdesk")),
    ...(isOff("calls") ? [] : summarize(missed, "Missed calls", "missed calls", "#/phone")),
    ...(isOff("texts") ? [] : summarize(texts, "New texts", "new texts", "#/sms")),
    ...(isOff("emails") ? [] : summarize(emails, "New email", "new emails", "#/inbox")),
  ];
}

/**
 * Returns what is announced even to somebody who works in Halvery, or has just started it: calls, and changes by guests.
 * The pages show the rest.
 */
export const withoutMessages = (news: NewMessages): NewMessages => ({
  ...news,
  sms: [],
  email: [],
  bookings: news.bookings?.filter(({ action }) => action !== "booked"),
});

function summarize(notices: Notice[], title: string, what: string, route: string): Notice[] {
  if (notices.length <= MAX_SINGLE_NOTICES) return notices;
  return [{ title, body: `${notices.length} ${what}`, route }];
}
