/** Lists the fields to which a column of a contact file can belong, and guesses the field from the column's header. */

import { CONTACT_FIELDS } from "../fields/contacts.ts";
import { fileKeys } from "../fields/table.ts";
import { foldText } from "../text.ts";
import {
  FIRST_NUMBER,
  FURTHER_NUMBER,
  HOUSE_NUMBERS,
  markFurtherLines,
  STREET_LINES,
  WITH_HOUSE_NUMBER,
} from "./address-columns.ts";
import {
  CONTACT_PERSONS,
  CUSTOMER_COMPANY,
  CUSTOMER_NAME,
  foreignKeyOf,
  isContactPerson,
  isCustomer,
  isLastNameFirst,
  isLegalName,
  LAST_NAME_FIRST,
  withoutHomeOrWork,
} from "./foreign-headers.ts";
import { isFurtherEmail, MORE_EMAILS } from "./mailboxes.ts";
import { isAboutNewsletters, OPTED_OUT } from "./opted-out.ts";
import { isFurtherPhone, MORE_PHONES, phoneTarget } from "./phone-columns.ts";

export const SKIP_COLUMN = "Skip column";

interface Target {
  title: string;
  key: string;
  /** Headers that mean this target. */
  headers: string;
}

/**
 * What a file can say about a contact besides the fields of `CONTACT_FIELDS`. `after` gives the position in the menu.
 */
const OTHER_TARGETS: (Target & { after: string })[] = [
  {
    after: SKIP_COLUMN,
    title: "Name",
    key: "name",
    headers: `name, full name, fullname, customer, customer name, client, client name, ${CONTACT_PERSONS}`,
  },
  {
    after: "Phone 2",
    title: "Company",
    key: "company",
    headers:
      "company, company name, business, business name, firm, organization, organization name, organization 1 name, org, employer, associated company",
  },
  {
    after: "Position",
    title: "Address",
    key: "addr_street",
    headers: `address, street, street address, street address 1, street address line 1, address 1, address1, address line 1, address 1 street, street 1, street name, streetname, addr, addr 1, ${STREET_LINES}, ${HOUSE_NUMBERS}`,
  },
  {
    after: "City",
    title: "Province",
    key: "addr_province",
    headers:
      "province, state, county, state/province, province/state, state/region, province code, region, address 1 region",
  },
  {
    after: "Province",
    title: "Postal code",
    key: "addr_postal",
    headers:
      "postal code, postal, zip, zip code, zipcode, zip/postal code, postal/zip code, p/code, postcode, post code, eircode, address 1 postal code",
  },
  {
    after: "Postal code",
    title: "Country",
    key: "addr_country",
    headers: "country, country/region, address 1 country, default address country code",
  },
  {
    after: "Source",
    title: "Tag",
    key: "tag",
    headers: "tag, tags, label, labels, category, categories, group, groups, group membership",
  },
  {
    after: "Notes",
    title: "Opted out",
    key: OPTED_OUT,
    headers:
      "opted out, opt out, unsubscribed, email opt out, email opted out, opted out of email, has opted out of email, unsubscribed from all email, do not email, do not contact, do not call, do not text, sms opt out, text opt out, email blacklisted, email blocklisted",
  },
  {
    after: "Opted out",
    title: "Status",
    key: "status",
    headers: "status, lead status, lifecycle stage",
  },
];

const CONTACT_TARGETS = fileKeys(CONTACT_FIELDS).map(
  (key): Target => ({ key, ...CONTACT_FIELDS[key] }),
);

const TARGETS = OTHER_TARGETS.reduce((targets, other) => {
  const position = targets.findIndex(({ title }) => title === other.after) + 1;
  return targets.toSpliced(position, 0, other);
}, CONTACT_TARGETS);

/** The choices for a column, in the order of the menu. Custom fields follow as `cf:` and their key. */
export const IMPORT_TARGETS = [SKIP_COLUMN, ...TARGETS.map(({ title }) => title)];

/** Maps the position or header of a column to its target. */
export type ImportMapping = Record<string, string>;

// Uses a map because headers come from files, and an object would find "constructor".
const IMPORT_FIELD_KEYS = new Map([
  ...TARGETS.map(({ title, key }) => [title, key] as const),
  ["Street", "addr_street"],
  ["State", "addr_province"],
  ["ZIP", "addr_postal"],
  [SKIP_COLUMN, "skip"],
]);

const IMPORT_HEADER_SYNONYMS = new Map(
  TARGETS.flatMap(({ title, headers }) =>
    headers.split(", ").map((header) => [header, title] as const),
  ),
);

export interface CustomImportTarget {
  /** `cf:` and the field's key. */
  value: string;
  name: string;
}

export function guessImportTarget(header: string, custom: CustomImportTarget[] = []): string {
  const clear = guessClearTarget(header, custom);
  if (clear !== SKIP_COLUMN) return clear;
  const plain = plainHeader(header);
  return custom.find(({ name }) => plainHeader(name) === plain)?.value ?? SKIP_COLUMN;
}

/**
 * Leaves out custom fields whose name has a hyphen or ends with a point, such as "USt-IdNr.". They get a column only if
 * nothing else does, because a field "E-Mail" would take everybody's address.
 */
export function guessClearTarget(header: string, custom: CustomImportTarget[]): string {
  const plain = foldText(plainHeader(header));
  const own =
    // Files that this program has exported use the key as the header.
    custom.find(({ value }) => value === header.trim()) ??
    custom.find(({ value, name }) => [value, name].some((known) => foldText(known) === plain));
  return (
    own?.value ??
    guessPlain(plain) ??
    guessPlain(foldText(plainHeader(separateWords(header)))) ??
    SKIP_COLUMN
  );
}

/** Turns "*MobileNumber" into "Mobile Number", "address1" into "address 1" and "City (address_city)" into "City". */
const separateWords = (header: string): string =>
  header
    .replace(/ \((address|[a-z]+(_[a-z]+)+)\)$/, "")
    .replaceAll("*", "")
    .replace(/(?<=\p{Ll})(?=[\p{Lu}\d])|(?<=\p{Lu})(?=\p{Lu}\p{Ll})/gu, " ");

const guessPlain = (plain: string): string | undefined =>
  knownTarget(plain) ??
  homeOrWorkTarget(plain) ??
  numberedTarget(plain) ??
  numberedTarget(withoutHomeOrWork(plain)) ??
  repeatedTarget(plain) ??
  (isAboutNewsletters(plain) ? "Opted out" : undefined) ??
  phoneTarget(plain);

function knownTarget(plain: string): string | undefined {
  if (isLastNameFirst(plain)) return "Name";
  const key = foreignKeyOf(plain);
  return IMPORT_HEADER_SYNONYMS.get(plain) ?? TARGETS.find((target) => target.key === key)?.title;
}

/** Guesses headers such as "Ort privat" or "Billing Company", which name home or work too. */
function homeOrWorkTarget(plain: string): string | undefined {
  const rest = withoutHomeOrWork(plain);
  const target = knownTarget(rest);
  return target && HOME_OR_WORK_TARGETS.has(target) ? target : addressTarget(rest);
}

/** Guesses "Adresse 1", "address_city" and "Straße/Nr.". */
function addressTarget(plain: string): string | undefined {
  const rest = plain
    .replace(/^address /, "")
    .replace(FIRST_NUMBER, "")
    .replace(WITH_HOUSE_NUMBER, "");
  const target = knownTarget(rest) ?? knownTarget(withoutHomeOrWork(rest));
  return target && ADDRESS_TARGETS.has(target) ? target : undefined;
}

const ADDRESS_TARGETS = new Set(["Address", "City", "Province", "Postal code", "Country"]);
const HOME_OR_WORK_TARGETS = ADDRESS_TARGETS.union(new Set(["Phone", "Phone 2", "Company"]));

/** Guesses "Address Line 2" and "City 2", as if they were "Address Line 1" and "City". */
function numberedTarget(plain: string): string | undefined {
  if (!FURTHER_NUMBER.test(plain)) return undefined;
  const known = [" 1", ""].flatMap((number) => {
    const first = plain.replace(FURTHER_NUMBER, number);
    return homeOrWorkTarget(first) ?? knownTarget(first) ?? [];
  });
  // A second email address has no field of its own.
  if (known.includes("Email")) return "Notes";
  return known.find((target) => ADDRESS_TARGETS.has(target));
}

/** Guesses "Town/City" and "Zip/Postal Code", whose parts all mean the same. */
function repeatedTarget(plain: string): string | undefined {
  const [first, ...others] = plain.split("/").map(knownTarget);
  return others.length > 0 && others.every((target) => target === first) ? first : undefined;
}

export function plainHeader(header: string): string {
  return header
    .toLowerCase()
    .trim()
    .replace(/[_-]+/g, " ")
    .replace(/\s+/g, " ")
    .replace(/ ?\/ ?/g, "/")
    .replace(/[.:]$/, "");
}

/** Separates the key of a column from its header. Headers contain no line break any more. */
export const BEFORE_HEADER = "\n";

/**
 * Returns the field key of each column, or null if the column isn't imported. Columns that say who refuses messages keep
 * their header, because that can name the channel. They count even if they go into a custom field.
 */
export function resolveColumnMap(headers: string[], mapping: ImportMapping): (string | null)[] {
  const own = (key: string) => (Object.hasOwn(mapping, key) ? mapping[key] : undefined);
  const plain = headers.map((header) => foldText(plainHeader(header)));
  const keys = headers.map((header, position) => {
    const target = own(String(position)) ?? own(header);
    return target ? (IMPORT_FIELD_KEYS.get(target) ?? target) : "skip";
  });
  const isPersonAtCompany = (header: string, position: number) =>
    keys[position] === "name" && isContactPerson(header);
  const hasPersonAtCompany = !keys.includes("company") && plain.some(isPersonAtCompany);
  return markFurtherLines(keys, plain).map((key, position) => {
    const header = plain[position] ?? "";
    const isCustom = key?.startsWith("cf:");
    if (key === OPTED_OUT || (isCustom && guessPlain(header) === "Opted out"))
      return key + BEFORE_HEADER + header;
    if (key === "email" && isFurtherEmail(header)) return MORE_EMAILS;
    if (key === "phone_secondary" && isFurtherPhone(header)) return MORE_PHONES;
    if (key === "name" && isLastNameFirst(header)) return LAST_NAME_FIRST;
    if (key === "name" && (isCustomer(header) || (hasPersonAtCompany && !isContactPerson(header))))
      return CUSTOMER_NAME;
    if (key === "company" && (knownTarget(header) === "Name" || isLegalName(header)))
      return CUSTOMER_COMPANY;
    return key === "skip" ? null : key;
  });
}
