/** What the form for a contact holds, and what it sends. */
import type { Contact, ContactFields } from "../../../domain/api/contacts.ts";
import type { AddressFields } from "../../../domain/api/records.ts";
import type { RecordTag } from "../../../domain/api/tags.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { avatarColorFor } from "../../ui/names.ts";
import { formatPhone, hasExtension, homeOfNumbers, readPhone } from "../../ui/phone.ts";

/** What is typed as it is stored. Another such field takes its name here and its place in `fields.tsx`. */
const TEXTS = ["first_name", "last_name", "email", "position", "city", "source", "notes"] as const;
type Texts = Record<(typeof TEXTS)[number], string>;

export interface ContactValues extends Texts {
  phone: string;
  phone_secondary: string;
  /** The number that texts go to. */
  primary_phone: "phone" | "phone_secondary";
  preferred_twilio_number_id: string | null;
  company: { id: string; name: string } | null;
  tags: RecordTag[];
  /** A tag that was typed and not yet added. */
  typedTag: string;
  /** Of a new contact: a status id, or "" for the account's default, or none at all. */
  status: string;
  /** The rest of a new contact's first address; its city stands above. */
  street: string;
  province: string;
  postal_code: string;
  country: string;
}

export const WITHOUT_STATUS = "__none";

const textsOf = (contact: Partial<Contact>) =>
  Object.fromEntries(TEXTS.map((name) => [name, contact[name] ?? ""])) as Texts;

export const NO_CONTACT: ContactValues = {
  ...textsOf({}),
  phone: "",
  phone_secondary: "",
  primary_phone: "phone",
  preferred_twilio_number_id: null,
  company: null,
  tags: [],
  typedTag: "",
  status: "",
  street: "",
  province: "",
  postal_code: "",
  country: "",
};

/** Either name is enough: imported lists often have the last one alone. */
export const isNamed = ({ first_name, last_name }: ContactValues): boolean =>
  Boolean(first_name.trim() || last_name.trim());

export function contactValues(contact: Contact): ContactValues {
  const { company_id, company_name } = contact;
  return {
    ...NO_CONTACT,
    ...textsOf(contact),
    phone: formatPhone(contact.phone),
    phone_secondary: formatPhone(contact.phone_secondary),
    primary_phone: contact.primary_phone ?? "phone",
    preferred_twilio_number_id: contact.preferred_twilio_number_id,
    company: company_id && company_name !== null ? { id: company_id, name: company_name } : null,
    tags: contact.tags,
  };
}

const PHONES = ["phone", "phone_secondary"] as const;

/** Only what was changed. A number that was not touched stays as it is stored, however it was written. */
export function contactFields(
  values: ContactValues,
  changed: Partial<ContactValues> = values,
): ContactFields {
  const fields: ContactFields = {};
  for (const name of TEXTS) {
    if (name in changed) fields[name] = values[name].trim() || null;
  }
  for (const name of PHONES) {
    if (name in changed) fields[name] = readPhone(values[name]) || null;
  }
  if ("company" in changed) fields.company_id = values.company?.id ?? null;
  if ("preferred_twilio_number_id" in changed) {
    fields.preferred_twilio_number_id = values.preferred_twilio_number_id;
  }
  if ([...PHONES, "primary_phone"].some((name) => name in changed)) {
    fields.primary_phone = primaryPhone(values);
  }
  return fields;
}

export function newContactFields(values: ContactValues): ContactFields {
  const { first_name, last_name, status } = values;
  return {
    ...contactFields(values),
    avatar_color: avatarColorFor(`${first_name.trim()} ${last_name.trim()}`),
    ...(status && { status_id: status === WITHOUT_STATUS ? null : status }),
  };
}

/** Null when no more than a country was typed. */
export function firstAddress(values: ContactValues): AddressFields | null {
  const { street, city, province, postal_code, country } = values;
  if (![street, province, postal_code].some((text) => text.trim())) return null;
  const lines = Object.entries({ street, city, province, postal_code, country });
  const trimmed = Object.fromEntries(lines.map(([name, text]) => [name, text.trim() || null]));
  return { label: "Primary", is_primary: true, ...trimmed };
}

/** The starred number, or the other one when it is empty. */
function primaryPhone(values: ContactValues): "phone" | "phone_secondary" | null {
  const starred = values.primary_phone;
  const other = starred === "phone" ? "phone_secondary" : "phone";
  const order = [starred, other] as const;
  return order.find((name) => values[name].trim() !== "") ?? null;
}

const badPhone = () =>
  `This can't be read as a phone number. Outside ${homeOfNumbers()}, begin with + and the country's code.`;
const WITH_EXTENSION =
  "Extensions can't be dialled or texted. Leave it out here, and keep it in a note.";

/** What was typed and can't be a number or an address, by field. What is stored already may stay as it is. */
export function unreadable(changed: Partial<ContactValues>): Partial<Record<string, string>> {
  const phones = PHONES.filter((name) => changed[name]?.trim() && !readPhone(changed[name]));
  const email = changed.email?.trim();
  return {
    ...Object.fromEntries(
      phones.map((name) => [name, hasExtension(changed[name] ?? "") ? WITH_EXTENSION : badPhone()]),
    ),
    ...(email && !isEmailAddress(email) && { email: "This can't be read as an email address." }),
  };
}
