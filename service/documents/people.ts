/** Finds the people who sign a new document, and keeps their email addresses up to date. */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { SignerRole, SigningField } from "../../domain/api/documents.ts";
import { shopOf } from "../billing/shop.ts";
import { contactById, findContact, fullName } from "../contacts/contacts.ts";
import { newKey } from "../core/guests/private-links.ts";
import { emailAddress, line, text } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { isSignature } from "./fields.ts";
import { addEvent, type SignerRow } from "./rows.ts";

export const signerEmail = emailAddress.optional();

/** A contact, or somebody typed in by hand. */
export const person = z.object({
  role: text(60),
  contact_id: text(100).optional(),
  name: line(200),
  email: signerEmail,
});
type Person = z.output<typeof person>;

interface Source {
  roles: SignerRole[];
  fields: SigningField[];
}

export type Signer = Pick<
  SignerRow,
  | "id"
  | "contact_id"
  | "position"
  | "role"
  | "role_label"
  | "is_sender"
  | "name"
  | "email"
  | "link_key"
>;

/** Returns the signers in their order, with the sender last. */
export function signersFor(
  service: Service,
  account: Account,
  source: Source,
  people: Person[],
): Signer[] {
  const fail = (why: string) => refuse("INVALID_BODY", why);
  const { roles, fields } = source;
  if (roles.every(({ is_sender }) => is_sender)) {
    throw fail("Add somebody other than yourself who signs.");
  }
  const order = roles.toSorted(
    (a, b) => Number(a.is_sender ?? false) - Number(b.is_sender ?? false) || a.order - b.order,
  );
  return order.map(({ key, label, is_sender = false }, at) => {
    if (!fields.some((field) => field.role === key && isSignature(field))) {
      throw fail(`Add a signature field for ${is_sender ? "yourself" : label}.`);
    }
    const person = people.find(({ role }) => role === key);
    if (!person && !is_sender) throw fail(`Choose who signs as ${label}.`);
    const who = is_sender || !person ? sender(service, account) : personOf(account, person, label);
    return {
      id: randomUUID(),
      position: at + 1,
      role: key,
      role_label: label,
      is_sender: is_sender ? 1 : 0,
      link_key: newKey(),
      ...who,
    };
  });
}

function sender(service: Service, account: Account) {
  const { name, replyTo } = shopOf(service, account);
  return { name: userName(account) || name, email: replyTo, contact_id: null };
}

/**
 * Takes over a new address from the contact. The link changes with it, so that whoever got the email at the former
 * address can't sign.
 */
export const withPresentEmail = (account: Account, signer: SignerRow): SignerRow =>
  changeEmail(account, signer, presentEmail(account, signer));

/** Empty if the signer has no address. */
export function presentEmail(db: Db, { contact_id, email }: SignerRow): string {
  const contact = findContact(db, contact_id);
  return contact ? (contact.email ?? "") : email;
}

function changeEmail(account: Account, signer: SignerRow, email: string): SignerRow {
  if (email === signer.email) return signer;
  // The former address may belong to somebody else, so its link stops working.
  const hadAddress = signer.email !== "";
  const changed = { email, ...(hadAddress && { link_key: newKey(), viewed_at: null }) };
  account.write((tx) => {
    update(tx, "signing_signers", signer.id, changed);
    const about = { signer_id: signer.id, who: `${signer.name}, ${email || "no address"}` };
    addEvent(tx, signer.request_id, "readdressed", about);
  });
  return { ...signer, ...changed };
}

/** Changes the address of a signer who was typed in by hand. */
export function correctEmail(account: Account, signer: SignerRow, email: string): SignerRow {
  const { name, contact_id, is_sender } = signer;
  if (!contact_id && !is_sender) return changeEmail(account, signer, email);
  const where = contact_id ? "on the contact's page" : "in your settings";
  throw refuse("CONFLICT", `Change the address of ${name} ${where}.`);
}

export const userName = (db: Db) =>
  db.get<{ display_name: string | null }>("SELECT display_name FROM users")?.display_name;

function personOf(db: Db, { contact_id, name, email }: Person, label: string) {
  const fail = (why: string) => refuse("INVALID_BODY", why);
  if (!contact_id) {
    if (!email) throw fail(`Enter an email address for ${label}.`);
    return { name: name ?? email, email, contact_id: null };
  }
  const contact = contactById(db, contact_id);
  const displayName = fullName(contact) || contact.email;
  if (!displayName) throw fail(`The contact who signs as ${label} has no name.`);
  // Without an email address, the signer gets the link by text, or signs on this computer.
  return { name: displayName, email: contact.email ?? "", contact_id };
}
