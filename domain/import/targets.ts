/** What a column of a contact file can go into, and the first guess by its header. */

export const SKIP_COLUMN = "Skip column";

/** The choices for a column, in menu order. Custom fields follow as `cf:` and their key. */
export const IMPORT_TARGETS = [
  SKIP_COLUMN,
  "Name",
  "First name",
  "Last name",
  "Email",
  "Phone",
  "Phone 2",
  "Company",
  "Position",
  "Address",
  "City",
  "Province",
  "Postal code",
  "Country",
  "Source",
  "Tag",
  "Notes",
  "Opted out",
  "Status",
] as const;

type BuiltInTarget = (typeof IMPORT_TARGETS)[number];

/** Column position or header text, and what the column goes into. */
export type ImportMapping = Record<string, string>;

// Headers come from files, and one may read "constructor": look-ups by such texts go through maps.
const IMPORT_FIELD_KEYS = new Map([
  ["Name", "name"],
  ["First name", "first_name"],
  ["Last name", "last_name"],
  ["Email", "email"],
  ["Phone", "phone"],
  ["Phone 2", "phone_secondary"],
  ["Company", "company"],
  ["Position", "position"],
  ["City", "city"],
  ["Address", "addr_street"],
  ["Status", "status"],
  ["Street", "addr_street"],
  ["Province", "addr_province"],
  ["State", "addr_province"],
  ["Postal code", "addr_postal"],
  ["ZIP", "addr_postal"],
  ["Country", "addr_country"],
  ["Tag", "tag"],
  ["Notes", "notes"],
  ["Source", "source"],
  ["Opted out", "opted_out"],
  [SKIP_COLUMN, "skip"],
]);

const HEADER_WORDS: Partial<Record<BuiltInTarget, string>> = {
  Name: "name, full name, fullname",
  "First name": "first name, firstname, first",
  "Last name": "last name, lastname, last, surname",
  Email: "email, email address, e mail",
  Phone: "phone, phone number, mobile, cell",
  "Phone 2": "phone 2, phone2, phone secondary, secondary phone, work phone, office phone, office",
  Company: "company, organization, org, employer",
  Position: "position, title, job title, role",
  Address: "address, street, street address, address 1, address line 1",
  City: "city, location, town",
  Province: "province, state, state/province, region",
  "Postal code": "postal code, postal, zip, zip code, postcode",
  Country: "country",
  Tag: "tag, tags, category",
  Status: "status, lead status, lifecycle stage",
  Notes: "notes, note, comment, comments, description",
  Source: "source, lead source",
  "Opted out": "opted out, opt out, unsubscribed",
};

const IMPORT_HEADER_SYNONYMS = new Map(
  Object.entries(HEADER_WORDS).flatMap(([target, words]) =>
    words.split(", ").map((word): [string, string] => [word, target]),
  ),
);

/** A custom field of contacts as a choice for a column. */
export interface CustomImportTarget {
  /** `cf:` and the field's key. */
  value: string;
  name: string;
}

export function guessImportTarget(header: string, custom: CustomImportTarget[] = []): string {
  const word = header.toLowerCase().trim().replace(/[_-]+/g, " ").replace(/\s+/g, " ");
  const own = custom.find(
    ({ value, name }) => value.toLowerCase() === word || name.toLowerCase() === word,
  );
  return own?.value ?? IMPORT_HEADER_SYNONYMS.get(word) ?? SKIP_COLUMN;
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
