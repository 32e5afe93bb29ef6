/** Who books, as a contact of the account. */

import type { ContactRecord } from "../../domain/api/contacts.ts";
import { personOf } from "../../domain/import/people.ts";
import { smsPhoneOf } from "../../domain/phone.ts";
import { foldText, plainName } from "../../domain/text.ts";
import { contactById, createContact, findContact, fullName } from "../contacts/contacts.ts";
import { contactWith } from "../email/partner.ts";
import { accountCountry, typedPhone } from "../ground/settings/country.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { insert, Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { findByEmail, findPerson } from "../import/person.ts";
import type { Booking } from "./rows.ts";

export interface Guest {
  name: string;
  email: string | null;
  phone: string | null;
}

export interface NewGuest extends Guest {
  /** Where each was asked for by itself. */
  parts?: { first_name: string; last_name: string | null };
}

/** A contact that is there already stays as it is: whoever knows an address can give it as theirs. */
export function contactOfGuest(
  tx: Tx,
  guest: NewGuest,
  status: string | null,
): { id: string; isNew: boolean } {
  const { email, phone } = guest;
  const [first = "", ...rest] = plainName(guest.name).split(" ");
  const { parts = { first_name: first, last_name: rest.join(" ") } } = guest;
  const first_name = plainName(parts.first_name);
  const last_name = plainName(parts.last_name ?? "") || null;
  const person = personOf(
    { first_name, last_name, email, phone, phone_secondary: null },
    accountCountry(tx),
  );
  // Who has married since is still known by the first name.
  if (person) person.called.last = "";
  const isWhole = person?.name && person.phones.length > 0;
  // Of a family with one address the one of that name, else whoever has it, else who has both name and number.
  const known =
    (person && findPerson(tx, [person])) ??
    (email ? findByEmail(tx, email) : undefined) ??
    (isWhole ? findPerson(tx, [{ ...person, email: null }]) : undefined);
  if (known) return { id: known, isNew: false };
  const status_id = presentStatus(tx, status);
  const fields = { first_name, last_name, email, phone, ...(status_id && { status_id }) };
  return { id: createContact(tx, fields).id, isNew: true };
}

/** What was chosen for those who come in, unless it is gone since. */
export const presentStatus = (db: Db, id: string | null): string | undefined =>
  db.get<{ id: string }>("SELECT id FROM contact_statuses WHERE id = ? AND deleted_at IS NULL", id)
    ?.id;

export const guestFrom = (db: Db, contactId: string): Guest => asGuest(contactById(db, contactId));

/** Texted at the number that is chosen for texts. */
function asGuest(contact: ContactRecord): Guest {
  const { email } = contact;
  const phone = smsPhoneOf(contact);
  return { name: fullName(contact) || email || phone || "Unnamed", email, phone };
}

/** The guest as the contact can be reached now, where the owner has chosen the contact. */
export function presentGuest<B extends Booking>(db: Db, booking: B): B {
  const contact = booking.follows_contact ? findContact(db, booking.contact_id) : undefined;
  return contact ? { ...booking, ...asGuest(contact) } : booking;
}

/**
 * The contact of a meeting that its owner made, or has given to another one, as a guest who is told of it; nothing for
 * one who isn't to be.
 */
export function invited(db: Db, taskId: string, former?: Booking): Fields | undefined {
  const meeting = db.get<{ contact_id: string; reminder_hours: string | null }>(
    "SELECT contact_id, reminder_sms_hours AS reminder_hours FROM tasks WHERE id = ? AND deleted_at IS NULL",
    taskId,
  );
  if (!meeting || former?.is_imported) return undefined;
  const { contact_id } = meeting;
  const reminder_hours = former?.reminder_hours ?? meeting.reminder_hours ?? "[]";
  if (!former && reminder_hours === "[]") return undefined;
  const guest = guestFrom(db, contact_id);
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

/** By which clock a contact reads when they are expected: the same as in the mails about it. */
export function clockOfGuest(db: Db, taskId: string, contactId: string): string {
  const booking = db.get<{ timezone: string }>(
    `SELECT b.timezone FROM tasks t JOIN bookings b ON b.task_id IN (t.id, t.recurrence_root)
     WHERE t.id = ? AND b.contact_id = ? AND b.deleted_at IS NULL ORDER BY b.created_at DESC`,
    taskId,
    contactId,
  );
  return booking?.timezone ?? accountZone(db);
}

/** Whose history a message to the guest belongs to. Others of the family may have the same address and number. */
export function reachedContact(
  db: Db,
  { contact_id, email, phone }: Booking,
  by: "email" | "phone",
): string | null {
  const contact = findContact(db, contact_id);
  if (!contact) return null;
  const isTheirs =
    by === "email"
      ? foldText(contact.email ?? "") === foldText(email ?? "") ||
        // Of two contacts that were merged, one's address is nobody's any more.
        !contactWith(db, email ?? undefined)
      : [contact.phone, contact.phone_secondary].some(
          (own) => own && keyOf(db, own) === keyOf(db, phone ?? ""),
        );
  return isTheirs ? contact_id : null;
}

/** "Check-up for Lily Long" where others of the family have the same address or number, or booked it. */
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
  return isShared ? `${subject} for ${plainName(name)}` : subject;
}

/** Two records may be of one person. */
export const isSamePerson = (db: Db, one: Guest, other: Guest): boolean =>
  (one.email !== null && foldText(one.email) === foldText(other.email ?? "")) ||
  (one.phone !== null && keyOf(db, one.phone) === keyOf(db, other.phone ?? ""));

const keyOf = (db: Db, phone: string) => typedPhone(db, phone) || phone;
type Fields = Parameters<typeof insert>[2] & Guest;
