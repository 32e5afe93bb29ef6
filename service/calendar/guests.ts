/** Guests of meetings, and their contacts. */

import type { ContactRecord } from "../../domain/api/contacts.ts";
import { personOf } from "../../domain/import/people.ts";
import { splitFullName } from "../../domain/names.ts";
import { smsPhoneOf } from "../../domain/phone.ts";
import { cleanName, foldText } from "../../domain/text.ts";
import { contactById, createContact, findContact, fullName } from "../contacts/contacts.ts";
import { accountCountry, typedPhone } from "../core/settings/country.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { insert, Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { contactWith } from "../email/partner.ts";
import { findByEmail, findPerson } from "../import/person.ts";
import type { Booking } from "./rows.ts";

export interface Guest {
  name: string;
  email: string | null;
  phone: string | null;
}

export interface NewGuest extends Guest {
  /** First and last name, if the form has asked for each. */
  parts?: { first_name: string; last_name: string | null };
}

/** Finds or creates the contact of a guest. An existing one isn't changed, because anybody can enter somebody else's address. */
export function contactOfGuest(
  tx: Tx,
  guest: NewGuest,
  status: string | null,
): { id: string; isNew: boolean } {
  const { email, phone } = guest;
  const { parts = splitFullName(cleanName(guest.name)) } = guest;
  const first_name = cleanName(parts.first_name ?? "");
  const last_name = cleanName(parts.last_name ?? "") || null;
  const person = personOf(
    { first_name, last_name, email, phone, phone_secondary: null },
    accountCountry(tx),
  );
  // Last names change with marriages, so only first names are compared.
  if (person) person.nameParts.last = "";
  const isWhole = person?.name && person.phones.length > 0;
  // Looks first for the guest's name at this address, which a family may share. Then for anybody with the address, unless
  // both first name and number differ, and last for the same name and number.
  const contactId =
    (person && (findPerson(tx, [person]) ?? findByEmail(tx, person))) ??
    (isWhole ? findPerson(tx, [{ ...person, email: null }]) : undefined);
  if (contactId) return { id: contactId, isNew: false };
  const status_id = existingStatus(tx, status);
  const fields = { first_name, last_name, email, phone, ...(status_id && { status_id }) };
  return { id: createContact(tx, fields).id, isNew: true };
}

/** Returns the status that was chosen for new contacts, unless it was deleted. */
export const existingStatus = (db: Db, id: string | null): string | undefined =>
  db.get<{ id: string }>("SELECT id FROM contact_statuses WHERE id = ? AND deleted_at IS NULL", id)
    ?.id;

export const guestFromContact = (db: Db, contactId: string): Guest =>
  toGuest(contactById(db, contactId));

/** The phone is the number that was chosen for texts. */
function toGuest(contact: ContactRecord): Guest {
  const { email } = contact;
  const phone = smsPhoneOf(contact);
  return { name: fullName(contact) || email || phone || "Unnamed", email, phone };
}

/** If the owner has chosen the contact, the guest gets the contact's present details. */
export function withPresentContact<B extends Booking>(db: Db, booking: B): B {
  const contact = booking.follows_contact ? findContact(db, booking.contact_id) : undefined;
  return contact ? { ...booking, ...toGuest(contact) } : booking;
}

/**
 * Returns the contact of a meeting as a new guest, if that contact gets messages. `former` is the booking of the
 * contact who had the meeting before.
 */
export function invitationFor(db: Db, taskId: string, former?: Booking): Fields | undefined {
  const meeting = db.get<{ contact_id: string; reminder_hours: string | null }>(
    "SELECT contact_id, reminder_sms_hours AS reminder_hours FROM tasks WHERE id = ? AND deleted_at IS NULL",
    taskId,
  );
  if (!meeting || former?.is_imported) return undefined;
  const { contact_id } = meeting;
  const reminder_hours = former?.reminder_hours ?? meeting.reminder_hours ?? "[]";
  if (!former && reminder_hours === "[]") return undefined;
  const guest = guestFromContact(db, contact_id);
  if (!guest.email && !guest.phone) return undefined;
  return {
    ...guest,
    task_id: taskId,
    meeting_type_id: former?.meeting_type_id,
    booked_as: former?.booked_as,
    contact_id,
    follows_contact: 1,
    timezone: accountZone(db),
    reminder_hours,
  };
}

/** Returns the time zone in which messages give the time of a meeting, also of a cancelled one. */
export function zoneOfGuest(db: Db, taskId: string, contactId: string): string {
  const booking = db.get<{ timezone: string }>(
    `SELECT b.timezone FROM tasks t JOIN bookings b ON b.task_id IN (t.id, t.recurrence_root)
     WHERE t.id = ? AND b.contact_id = ? ORDER BY b.deleted_at, b.created_at DESC`,
    taskId,
    contactId,
  );
  return booking?.timezone ?? accountZone(db);
}

/** Returns the contact only if the address or number is theirs, and not that of somebody else in the family. */
export function contactReachedBy(
  db: Db,
  { contact_id, email, phone }: Booking,
  by: "email" | "phone",
): string | null {
  const contact = findContact(db, contact_id);
  if (!contact) return null;
  const isTheirs =
    by === "email"
      ? foldText(contact.email ?? "") === foldText(email ?? "") ||
        // After a merge, nobody has the address of the merged contact any more.
        !contactWith(db, email ?? undefined)
      : [contact.phone, contact.phone_secondary].some(
          (own) => own && normalizedPhone(db, own) === normalizedPhone(db, phone ?? ""),
        );
  return isTheirs ? contact_id : null;
}

/** "Check-up for Lily Long", if others have the same address or number, or have booked it. */
export function subjectFor(db: Db, booking: Booking): string {
  const { is_booked, subject, name, email, phone, contact_id } = booking;
  const others = `
    SELECT name FROM bookings WHERE (lower(email) = lower(?2) OR phone = ?3) AND deleted_at IS NULL
    UNION ALL SELECT concat_ws(' ', first_name, last_name) FROM contacts WHERE id = ?4`;
  const isShared =
    is_booked &&
    db.get(
      `SELECT 1 FROM (${others}) WHERE folded(name) <> folded(?1) LIMIT 1`,
      name,
      email,
      phone,
      contact_id,
    );
  return isShared ? `${subject} for ${cleanName(name)}` : subject;
}

/** Compares addresses and numbers, because two contacts may be the same person. */
export const isSamePerson = (db: Db, first: Guest, second: Guest): boolean =>
  (first.email !== null && foldText(first.email) === foldText(second.email ?? "")) ||
  (first.phone !== null &&
    normalizedPhone(db, first.phone) === normalizedPhone(db, second.phone ?? ""));

const normalizedPhone = (db: Db, phone: string) => typedPhone(db, phone) || phone;
type Fields = Parameters<typeof insert>[2] & Guest;
