/** What stands on the page of a booking, and what its guest can press there. */
import { html } from "hono/html";
import type { MeetingType } from "../../../domain/api/calendar.ts";
import { type Asked, askFreely } from "../../ground/guests/ask.ts";
import type { Account } from "../../ground/store/account.ts";
import { subjectFor } from "../guests.ts";
import { placeForGuest } from "../places.ts";
import type { Answer, Booking } from "../rows.ts";
import { daysFrom, startInWords } from "../times.ts";
import { facts } from "./picker.ts";

export interface Managed {
  account: Account;
  booking: Booking;
  /** While it can be booked. */
  type: MeetingType | undefined;
  /** By whose clock it is told; the visitor's without one. */
  zone: string | undefined;
}

export const isAhead = ({ account, booking }: Managed): boolean =>
  booking.start_at !== null && booking.start_at > account.now().toISOString();

/** Others were made by their owner, who alone moves and cancels them. */
export const isBooked = ({ booking }: Managed): boolean => booking.is_booked === 1;

interface Around {
  shop: Asked;
  /** Of this page. */
  address: string;
  /** Where the same can be booked once more. */
  anew: string | undefined;
  sendsMail: boolean;
}

export function about(managed: Managed, { shop, address, anew, sendsMail }: Around) {
  const { account, booking, type, zone } = managed;
  const { due_at, start_at, location, email, rsvp_status } = booking;
  const canChange = isAhead(managed);
  const isInvited = canChange && !isBooked(managed);
  // Whoever has booked has said yes with it.
  const isAsked = canChange && (isInvited || rsvp_status !== "yes");
  const title = !start_at
    ? "This is cancelled"
    : canChange
      ? HEADINGS[rsvp_status ?? "yes"]
      : "This was booked";
  const kept =
    rsvp_status === "no" && "Your time is still kept. Cancel the meeting to free it for others. ";
  const note =
    sendsMail && email
      ? `${email} gets an email about every change.`
      : "No email was sent. Keep the address of this page: it's the way to move or cancel the meeting.";
  return html`<main class="card small told">
    <h1>${isInvited ? "You're invited" : title}</h1>
    ${due_at && html`<time datetime="${daysFrom(account, booking, due_at)?.first ?? due_at}">${startInWords(account, booking, due_at)}</time>`}
    ${facts(subjectFor(account, booking), start_at && location && placeForGuest(location), zone)}
    ${isAsked && question(address, start_at, rsvp_status)}
    ${canChange && html`<p>${isInvited ? "Who invited you sees your answer." : [kept, note]}</p>`}
    <p>${askFreely(shop, "if you have a question")}</p>
    ${!start_at && anew && html`<p class="actions"><a class="plain" href="${anew}">Book another time</a></p>`}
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

const ANSWERS: Record<Answer, string> = { yes: "Yes", maybe: "Maybe", no: "No, I can't" };
/** Of what was booked, by the last answer. */
const HEADINGS: Record<Answer, string> = {
  yes: "You're booked",
  maybe: "Maybe you'll come",
  no: "You can't come",
};

const question = (address: string, start: string | null, given: Answer | null) => html`
<form method="post" class="answers">
  <h2>Will you come?</h2>
  ${Object.entries(ANSWERS).map(
    ([answer, words]) =>
      html`<button class="plain" formaction="${address}/${answer}?start=${start}" aria-pressed="${String(answer === given)}">${words}</button>`,
  )}
</form>`;
