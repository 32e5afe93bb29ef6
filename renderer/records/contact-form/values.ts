/** Converts between a contact and the values of its form. */
import type { Contact, ContactFields } from "../../../domain/api/contacts.ts";
import type { AddressFields } from "../../../domain/api/records.ts";
import type { RecordTag } from "../../../domain/api/tags.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { avatarColorFor } from "../../ui/names.ts";
import { formatPhone, hasExtension, homeOfNumbers, readPhone } from "../../ui/phone.ts";

/** Fields that are stored as typed. To add one, name it here and place it in `fields.tsx`. */
const TEXTS = ["first_name", "last_name", "email", "position", "city", "source", "notes"] as const;
type Texts = Record<(typeof TEXTS)[number], string>;

export interface ContactValues extends Texts {
  phone: string;
  phone_secondary: string;
  primary_phone: "phone" | "phone_secondary";
  preferred_twilio_number_id: string | null;
  company: { id: string; name: string } | null;
  tags: RecordTag[];
  /** Text in the tag field that isn't added yet. */
  typedTag: string;
  /** For new contacts: a status id, "" for the account's default, or `WITHOUT_STATUS`. */
  status: string;
  /** For new contacts: the first address, together with `city`. */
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

/** One name is enough, because imported lists often have only last names. */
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

/** Returns only changed fields, so that a stored number keeps its form until the user edits it. */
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

/** Null if nothing but a city or country was typed. */
export function firstAddress(values: ContactValues): AddressFields | null {
  const { street, city, province, postal_code, country } = values;
  if (![street, province, postal_code].some((text) => text.trim())) return null;
  const lines = Object.entries({ street, city, province, postal_code, country });
  const trimmed = Object.fromEntries(lines.map(([name, text]) => [name, text.trim() || null]));
  return { label: "Primary", is_primary: true, ...trimmed };
}

/** The starred number, or the other one if that is empty. */
function primaryPhone(values: ContactValues): "phone" | "phone_secondary" | null {
  const starred = values.primary_phone;
  const other = starred === "phone" ? "phone_secondary" : "phone";
  const order = [starred, other] as const;
  return order.find((name) => values[name].trim() !== "") ?? null;
}

const badPhone = () =>
  `This can't be read as a phone number. Outside ${homeOfNumbers()}, begin with + and the country's code.`;
const WITH_EXTENSION =
  "Words and extensions can't be dialled or texted. Leave them out here, and keep them in a note.";

/** Errors of changed phone numbers and email addresses, by field. */
export function inputErrors(changed: Partial<ContactValues>): Partial<Record<string, string>> {
  const phones = PHONES.filter((name) => changed[name]?.trim() && !readPhone(changed[name]));
  const email = changed.email?.trim();
  return {
    ...Object.fromEntries(
      phones.map((name) => [name, hasExtension(changed[name] ?? "") ? WITH_EXTENSION : badPhone()]),
    ),
    ...(email && !isEmailAddress(email) && { email: "This can't be read as an email address." }),
  };
}
