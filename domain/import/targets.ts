/**
 * What a column of a contact file can go into, and the first guess by its header. Those of the address books that most
 * people export from are among them.
 */

import { CONTACT_FIELDS } from "../fields/contacts.ts";
import { fileKeys } from "../fields/table.ts";
import { foldText } from "../text.ts";
import { foreignKeyOf } from "./foreign-headers.ts";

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
      "address, street, street address, address 1, address line 1, address 1 street, home street, business street",
  },
  {
    after: "City",
    title: "Province",
    key: "addr_province",
    headers:
      "province, state, state/province, region, address 1 region, home state, business state",
  },
  {
    after: "Province",
    title: "Postal code",
    key: "addr_postal",
    headers:
      "postal code, postal, zip, zip code, postcode, address 1 postal code, home postal code, business postal code",
  },
  {
    after: "Postal code",
    title: "Country",
    key: "addr_country",
    headers: "country, address 1 country, home country/region, business country/region",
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
    key: "opted_out",
    headers: "opted out, opt out, unsubscribed",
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
  const word = plainHeader(header);
  const own = custom.find(
    ({ value, name }) => value.toLowerCase() === word || name.toLowerCase() === word,
  );
  const plain = foldText(word);
  const key = foreignKeyOf(plain);
  const foreign = TARGETS.find((target) => target.key === key)?.title;
  return own?.value ?? IMPORT_HEADER_SYNONYMS.get(plain) ?? foreign ?? SKIP_COLUMN;
}

export function plainHeader(header: string): string {
  return header
    .toLowerCase()
    .trim()
    .replace(/[_-]+/g, " ")
    .replace(/\s+/g, " ")
    .replace(/[.:]$/, "");
}

/** The field key of each column, or null where the column isn't imported. */
export function resolveColumnMap(headers: string[], mapping: ImportMapping): (string | null)[] {
  const own = (key: string) => (Object.hasOwn(mapping, key) ? mapping[key] : undefined);
  return headers.map((header, position) => {
    const target = own(String(position)) ?? own(header);
    if (!target) return null;
    const key = IMPORT_FIELD_KEYS.get(target) ?? target;
    return key === "skip" ? null : key;
  });
}
