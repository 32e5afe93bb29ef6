/** The page of a booking, where its guest can reply, move it or cancel it. */
import { html } from "hono/html";
import type { MeetingType } from "../../../domain/api/calendar.ts";
import { contactLineIfAny, type ShopContact } from "../../core/guests/shop-contact.ts";
import type { Account } from "../../core/store/account.ts";
import { subjectFor } from "../guests.ts";
import { QUESTION } from "../messages.ts";
import { locationForGuest } from "../places.ts";
import type { Booking, RsvpStatus } from "../rows.ts";
import { describeTimes, endOnLaterDay, wholeDaysFrom } from "../times.ts";
import { facts } from "./picker.ts";

export interface ManagedBooking {
  account: Account;
  booking: Booking;
  /** Undefined if it can no longer be booked. */
  type: MeetingType | undefined;
  /** The time zone of the place. Otherwise the page uses the visitor's. */
  zone: string | undefined;
}

export const isUpcoming = ({ account, booking }: ManagedBooking): boolean =>
  booking.start_at !== null && booking.start_at > account.now().toISOString();

/** Other meetings were made by their owner, who alone moves and cancels them. */
export const isBooked = ({ booking }: ManagedBooking): boolean => booking.is_booked === 1;

interface PageDetails {
  shop: ShopContact;
  /** The address of this page. */
  address: string;
  /** The page on which the same can be booked again. */
  bookAgain: string | undefined;
  sendsMail: boolean;
}

export function bookingDetails(
  managed: ManagedBooking,
  { shop, address, bookAgain, sendsMail }: PageDetails,
) {
  const { account, booking, type, zone } = managed;
  const { due_at, start_at, location, email, rsvp_status } = booking;
  const canChange = isUpcoming(managed);
  const isInvited = canChange && !isBooked(managed);
  // Booking a meeting counts as a yes.
  const showsQuestion = canChange && (isInvited || rsvp_status !== "yes");
  const title = !start_at
    ? "This is cancelled"
    : canChange
      ? HEADINGS[rsvp_status ?? "yes"]
      : "This was booked";
  const keptNote =
    rsvp_status === "no" && "Your time is still kept. Cancel the meeting to free it for others. ";
  const note =
    sendsMail && email
      ? `${email} gets an email about every change.`
      : "No email was sent. Keep the address of this page: it's the way to move or cancel the meeting.";
  return html`<main class="card small told">
    <h1>${isInvited ? "You're invited" : title}</h1>
    ${due_at && html`<time datetime="${wholeDaysFrom(account, booking, due_at)?.first ?? due_at}" data-end="${endOnLaterDay(account, booking, due_at)}">${describeTimes(account, booking, due_at)}</time>`}
    ${facts(subjectFor(account, booking), start_at && location && locationForGuest(location), zone)}
    ${showsQuestion && question(address, start_at, rsvp_status)}
    ${canChange && html`<p>${isInvited ? "Who invited you sees your answer." : [keptNote, note]}</p>`}
    <p>${contactLineIfAny(shop, "if you have a question")}</p>
    ${!start_at && bookAgain && html`<p class="actions"><a class="plain" href="${bookAgain}">Book another time</a></p>`}
    ${
      canChange &&
      !isInvited &&
      html`<div class="actions">
        ${type && html`<a class="plain" href="?move">Pick another time</a>`}
        <details>
          <summary class="plain">Cancel it…</summary>
          <form method="post" action="${address}/cancel">
            <span>The time becomes free for others.</span>
            <button class="main">Cancel the meeting</button>
          </form>
        </details>
      </div>`
    }
  </main>`;
}

const ANSWERS: Record<RsvpStatus, string> = { yes: "Yes", maybe: "Maybe", no: "No, I can't" };
/** The heading of a booked meeting, by the guest's last reply. */
const HEADINGS: Record<RsvpStatus, string> = {
  yes: "You're booked",
  maybe: "Maybe you'll come",
  no: "You can't come",
};

const question = (address: string, start: string | null, given: RsvpStatus | null) => html`
<form method="post" class="answers">
  <h2>${QUESTION}</h2>
  ${Object.entries(ANSWERS).map(
    ([answer, words]) =>
      html`<button class="plain" formaction="${address}/${answer}?start=${start}" aria-pressed="${String(answer === given)}">${words}</button>`,
  )}
</form>`;
