/** Bookings that the owner makes for a guest, at any coming time. */
import { z } from "zod";
import type { BookingReply } from "../../domain/api/calendar.ts";
import { isEmailAddress } from "../../domain/email-text.ts";
import { MEETING_LOCATIONS } from "../../domain/meetings.ts";
import { formatPhone } from "../../domain/phone.ts";
import { line, text } from "../core/http/read.ts";
import { time } from "../core/records/request-schemas.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { isNumberOptedOut } from "../sending/do-not-contact.ts";
import { countForHour } from "../sending/gate.ts";
import { book, conflictsAt } from "./bookings.ts";
import { type Guest, guestFromContact } from "./guests.ts";
import { meetingTypeById } from "./meeting-types.ts";
import { planMessages } from "./message-jobs.ts";
import { findOpenTimesInChunks } from "./offered-times.ts";
import type { Days } from "./open-times.ts";
import { canSendEmail, canSendTexts } from "./sender.ts";

export const bookingBody = z.object({
  start_at: time,
  contact_id: text(100).optional(),
  name: line(200),
  email: line(200).refine(
    (address) => !address || isEmailAddress(address),
    "is not an email address",
  ),
  phone: line(50),
  allow_overlap: z.boolean().default(false),
  location_type: z.enum(Object.keys(MEETING_LOCATIONS) as never[]).optional(),
  location: line(),
});

type OwnBooking = z.output<typeof bookingBody>;

const day = z.iso.date("is not a date such as 2027-03-08");
export const daysQuery = z.object({ from: day, to: day });

export async function openSlots(account: Account, typeId: string, days: Days): Promise<string[]> {
  const starts = await findOpenTimesInChunks(account, meetingTypeById(account, typeId), days);
  return starts.map((start) => new Date(start).toISOString());
}

export function bookForGuest(
  service: Service,
  account: Account,
  typeId: string,
  booking: OwnBooking,
): BookingReply {
  const start = Date.parse(booking.start_at);
  const { id, guest } = account.write((tx) => {
    countForHour(tx, "message");
    const type = meetingTypeById(tx, typeId);
    const guest = readGuest(tx, booking);
    if (booking.start_at < tx.now) throw refuse("INVALID_BODY", "That time has already passed.");
    const conflicts = booking.allow_overlap ? [] : conflictsAt(tx, start, type.duration_min);
    if (conflicts.length > 0) {
      throw refuse("CONFLICT", "That overlaps something already on your calendar.", { conflicts });
    }
    const { location_type = type.location_type, location = type.location } = booking;
    const { id } = book(tx, {
      type: { ...type, location_type, location },
      start,
      guest,
      // The guest's own time zone isn't known yet.
      timezone: type.availability.timezone,
      contact_id: booking.contact_id,
    });
    planMessages(tx, id);
    return { id, guest };
  });
  return { booking_id: id, confirmation_message: confirmationText(service, account, guest) };
}

function readGuest(db: Db, { contact_id, name, email, phone }: OwnBooking): Guest {
  if (contact_id) return guestFromContact(db, contact_id);
  if (!name) throw refuse("INVALID_BODY", "Choose a contact, or enter a name.");
  if (!email && !phone) throw refuse("INVALID_BODY", "Enter an email address or a mobile number.");
  return { name, email: email ?? null, phone: phone ?? null };
}

/** No server has accepted the message yet, so this doesn't say that it was sent. */
function confirmationText(service: Service, db: Db, { name, email, phone }: Guest): string {
  const wantsTexts = phone && !isNumberOptedOut(db, phone);
  const reached = [
    email && canSendEmail(service, db) && email,
    wantsTexts && canSendTexts(db) && formatPhone(phone),
  ];
  const addresses = reached.filter(Boolean).join(" and ");
  if (addresses) return `Booked. The confirmation goes to ${addresses}.`;
  if (email) {
    return `Booked. Nothing was sent to ${email}: no mailbox is connected, and Halvery has no mail server yet.`;
  }
  const why = wantsTexts
    ? ", and you have no number to text from"
    : phone
      ? " and wants no texts"
      : " or phone number";
  return `Booked. Nothing was sent: ${name} has no email address${why}.`;
}
