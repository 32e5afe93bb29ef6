/** The days and times to choose from, for new bookings and for those that are moved. */
import { html } from "hono/html";
import type { IntakeQuestion, MeetingType } from "../../../domain/api/calendar.ts";
import { MEETING_LOCATIONS } from "../../../domain/meetings.ts";
import { contactLine, type ShopContact } from "../../core/guests/shop-contact.ts";
import { locationOf } from "../places.ts";

interface Picker {
  type: MeetingType;
  shop: ShopContact;
  /** In minutes since 1970. */
  openTimes: number[];
  /** The text of the button before day and time, such as "Book". */
  verb: string;
  /** Its text while the request is sent, such as "Booking…". */
  doing: string;
  fields?: unknown;
  hint: unknown;
}

export const MAX_ANSWER_LENGTH = 5_000;

export const picker = ({ type, shop, openTimes, verb, doing, fields, hint }: Picker) => html`
<main><form class="card" data-open-times="${JSON.stringify(openTimes)}"><fieldset data-part="all">
  <div class="choosing">
    <section class="about">
      <h1>${type.name}</h1>
      ${type.description && html`<p>${type.description}</p>`}
      ${facts(`${type.duration_min} min`, publicLocation(type), zoneOfPlace(type))}
    </section>
    <section aria-label="Day">
      <div class="months">
        <h2 data-part="months"></h2>
        <button type="button" class="turn" data-part="earlier" aria-label="Earlier">‹</button>
        <button type="button" class="turn" data-part="later" aria-label="Later">›</button>
      </div>
      <div class="weekdays" aria-hidden="true">${["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"].map((day) => html`<span>${day}</span>`)}</div>
      <div class="days" data-part="days"></div>
    </section>
    <section class="when" aria-label="Time">
      <h2 data-part="day" aria-live="polite">Open times need JavaScript.</h2>
      <p data-part="ask">${contactLine(shop, "for a time")}</p>
      <div class="times" data-part="times"></div>
    </section>
  </div>
  ${fields}
  <div class="foot">
    <span class="problem" data-part="problem" role="alert" hidden></span>
    <span>${hint}</span>
    <button class="main" data-part="submit" data-verb="${verb}" data-doing="${doing}" disabled>${verb}</button>
  </div>
</fieldset></form></main>`;

/** Only people who have booked get the address of the video room. */
const publicLocation = (type: MeetingType) =>
  (type.location_type ?? "video") === "video" && type.location?.includes("://")
    ? MEETING_LOCATIONS.video.label
    : locationOf(type);

/** Inputs for the guest's details, and for the shop's own questions. */
export const guestFields = (questions: IntakeQuestion[]) => html`
<div class="fields">
  <label><span>Name ${STAR}</span><input name="name" autocomplete="name" maxlength="200" required></label>
  <label><span>Email ${STAR}</span><input name="email" type="email" autocomplete="email" maxlength="200" required></label>
  <label><span>Phone ${STAR}</span><input name="phone" type="tel" autocomplete="tel" maxlength="50" required></label>
  ${questions.map(({ label, type, required }) => {
    // Named by its text, because the shop may reorder the questions while somebody fills in the form.
    const name = `? ${label}`;
    return type === "longtext"
      ? html`<label class="wide"><span>${label} ${required && STAR}</span><textarea name="${name}" maxlength="${MAX_ANSWER_LENGTH}" ${required ? "required" : ""}></textarea></label>`
      : html`<label><span>${label} ${required && STAR}</span><input name="${name}" type="${INPUTS[type]}" maxlength="${MAX_ANSWER_LENGTH}" ${required ? "required" : ""}></label>`;
  })}
</div>`;

const INPUTS = { text: "text", email: "email", phone: "tel" };
const STAR = html`<i aria-hidden="true">*</i>`;

/** The time zone of the place that guests come to. For other meetings they see their own. */
export const zoneOfPlace = ({ location_type, availability }: MeetingType): string | undefined =>
  location_type === "in-person" ? availability.timezone : undefined;

/** Without a zone, the page's script fills in the visitor's. */
export const facts = (what: string, place: string | null, zone = "") => html`
<ul class="facts">
  <li>${icon(CLOCK)}${what}</li>
  ${place && html`<li>${icon(PIN)}${/^https?:\/\/\S+$/i.test(place) ? html`<a href="${place}" target="_blank" rel="noopener">${place}</a>` : place}</li>`}
  <li>${icon(GLOBE)}<span data-part="zone" data-zone="${zone}"></span></li>
</ul>`;

const icon = (shape: unknown) =>
  html`<svg viewBox="0 0 24 24" width="14" height="14" fill="none" stroke="currentColor" stroke-width="2.5" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${shape}</svg>`;
const CLOCK = html`<circle cx="12" cy="12" r="10"/><path d="M12 6v6l4 2"/>`;
const PIN = html`<path d="M20 10c0 6-8 12-8 12s-8-6-8-12a8 8 0 0 1 16 0Z"/><circle cx="12" cy="10" r="3"/>`;
const GLOBE = html`<circle cx="12" cy="12" r="10"/><path d="M2 12h20M12 2a15 15 0 0 1 0 20 15 15 0 0 1 0-20"/>`;
