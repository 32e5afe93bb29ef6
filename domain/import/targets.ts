/**
 * What a column of a contact file can go into, and the first guess by its header. Those of the address books that most
 * people export from are among them.
 */

import { CONTACT_FIELDS } from "../fields/contacts.ts";
import { fileKeys } from "../fields/table.ts";
import { foldText } from "../text.ts";
import { foreignKeyOf, isLastNameFirst, LAST_NAME_FIRST, withoutPlace } from "./foreign-headers.ts";
import { OPTED_OUT } from "./opted-out.ts";

export const SKIP_COLUMN = "Skip column";

interface Target {
  title: string;
  key: string;
  /** The headers that mean it. */
  headers: string;
}

/** What a file says of a contact besides its own fields. In the menu, each stands behind the one named. */
const OTHERS: (Target & { after: string })[] = [
  {
    after: SKIP_COLUMN,
    title: "Name",
    key: "name",
    headers:
      "name, full name, fullname, customer, customer name, client, client name, contact, contact name",
  },
  {
    after: "Phone 2",
    title: "Company",
    key: "company",
    headers:
      "company, company name, business, business name, firm, organization, organization name, organization 1 name, org, employer",
  },
  {
    after: "Position",
    title: "Address",
    key: "addr_street",
    headers:
      "address, street, street address, street address 1, address 1, address1, address line 1, address 1 street",
  },
  {
    after: "City",
    title: "Province",
    key: "addr_province",
    headers:
      "province, state, state/province, state/region, province code, region, address 1 region",
  },
  {
    after: "Province",
    title: "Postal code",
    key: "addr_postal",
    headers:
      "postal code, postal, zip, zip code, zipcode, zip/postal code, postcode, address 1 postal code",
  },
  {
    after: "Postal code",
    title: "Country",
    key: "addr_country",
    headers: "country, country/region, address 1 country",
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
      "opted out, opt out, unsubscribed, email opt out, email opted out, opted out of email, has opted out of email, unsubscribed from all email, do not email, do not contact, do not call, do not text, sms opt out, text opt out",
  },
  {
    after: "Opted out",
    title: "Status",
    key: "status",
    headers: "status, lead status, lifecycle stage",
  },
];

const OWN = fileKeys(CONTACT_FIELDS).map((key): Target => ({ key, ...CONTACT_FIELDS[key] }));

const TARGETS = OTHERS.reduce((targets, other) => {
  const place = targets.findIndex(({ title }) => title === other.after) + 1;
  return targets.toSpliced(place, 0, other);
}, OWN);

/** The choices for a column, in menu order. Custom fields follow as `cf:` and their key. */
export const IMPORT_TARGETS = [SKIP_COLUMN, ...TARGETS.map(({ title }) => title)];

/** Column position or header text, and what the column goes into. */
export type ImportMapping = Record<string, string>;

// Headers come from files, and one may read "constructor": look-ups by such texts go through maps.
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

/** A custom field of contacts as a choice for a column. */
export interface CustomImportTarget {
  /** `cf:` and the field's key. */
  value: string;
  name: string;
}

export function guessImportTarget(header: string, custom: CustomImportTarget[] = []): string {
  const plain = foldText(plainHeader(header));
  const own =
    // As an export of this program heads it.
    custom.find(({ value }) => value === header.trim()) ??
    custom.find(({ value, name }) => [value, name].some((known) => foldText(known) === plain));
  return own?.value ?? knownTarget(plain) ?? placedTarget(plain) ?? SKIP_COLUMN;
}

function knownTarget(plain: string): string | undefined {
  if (isLastNameFirst(plain)) return "Name";
  const key = foreignKeyOf(plain);
  return IMPORT_HEADER_SYNONYMS.get(plain) ?? TARGETS.find((target) => target.key === key)?.title;
}

/** What address books keep once for home and once for work, as in "Ort privat" or "Mailing City". */
function placedTarget(plain: string): string | undefined {
  const target = knownTarget(withoutPlace(plain));
  return target && PLACED.has(target) ? target : undefined;
}

const PLACED = new Set([
  "Phone",
  "Phone 2",
  "Address",
  "City",
  "Province",
  "Postal code",
  "Country",
]);

export function plainHeader(header: string): string {
  return header
    .toLowerCase()
    .trim()
    .replace(/[_-]+/g, " ")
    .replace(/\s+/g, " ")
    .replace(/[.:]$/, "");
}

/** The key of numbers that take a free field, or else are noted. Each stands in a line of its own. */
export const MORE_PHONES = "more_phones";

/** "Phone 3" and "Other Phone" take nothing from "Phone 2" and "Business Phone". */
const isFurther = (header: string): boolean => /\b([3-9]|other)\b/i.test(header);

/** The field key of each column, or null where the column isn't imported. What "yes" stops depends on the header. */
export function resolveColumnMap(headers: string[], mapping: ImportMapping): (string | null)[] {
  const own = (key: string) => (Object.hasOwn(mapping, key) ? mapping[key] : undefined);
  return headers.map((header, position) => {
    const target = own(String(position)) ?? own(header);
    if (!target) return null;
    const key = IMPORT_FIELD_KEYS.get(target) ?? target;
    if (key === OPTED_OUT) return `${key}:${header}`;
    if (key === "phone_secondary" && isFurther(header)) return MORE_PHONES;
    if (key === "name" && isLastNameFirst(foldText(plainHeader(header)))) return LAST_NAME_FIRST;
    return key === "skip" ? null : key;
  });
}
