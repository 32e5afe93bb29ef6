/**
 * Reads contact cards (vCard 2.1, 3.0 and 4.0) as rows with a header, so that they can be imported like a spreadsheet.
 */
import { isUtf8 } from "node:buffer";
import type { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import type { ForEachField } from "../../domain/fields/table.ts";
import { phoneKey } from "../../domain/phone.ts";

const COLUMNS: ForEachField<
  typeof CONTACT_FIELDS,
  [header: string, getValue: (card: Card) => string]
> = {
  first_name: ["First name", ({ names }) => names[0]],
  last_name: ["Last name", ({ names }) => names[1]],
  email: ["Email", ({ email }) => email],
  phone: ["Phone", ({ phone }) => phone],
  phone_secondary: ["Phone 2", ({ phone2 }) => phone2],
  company: ["Company", ({ company }) => company],
  position: ["Title", ({ text }) => text("TITLE")],
  source: null,
  street: ["Street", ({ address }) => address.street],
  city: ["City", ({ address }) => address.city],
  province: ["Province", ({ address }) => address.region],
  postal_code: ["Postal code", ({ address }) => address.postalCode],
  country: ["Country", ({ address }) => address.country],
  notes: ["Notes", ({ text, others }) => [text("NOTE"), ...others].filter(Boolean).join("\n")],
};
const columns = Object.values(COLUMNS).filter((column) => column !== null);

export const VCARD_CSV_HEADER = columns.map(([header]) => header);

/**
 * Only this much of a property is searched for its encoding, because the value after the parameters may be very long.
 */
const MAX_PARAMETERS_LENGTH = 1000;

export function isVcardText(text: string): boolean {
  return /^\ufeff?\s*BEGIN:VCARD\b/i.test(text);
}

/** Skips empty cards, and lines that can't be read. */
export function readVcardRows(text: string): string[][] {
  const rows = [VCARD_CSV_HEADER];
  let card: VcardProperty[] | null = null;
  for (const line of unfoldVcardLines(text)) {
    const property = parseVcardLine(line);
    if (!property) continue;
    const isCard = property.value.trim().toUpperCase() === "VCARD";
    if (property.name === "BEGIN" && isCard) {
      card = [];
    } else if (property.name === "END" && isCard) {
      const row = card && vcardToRow(card);
      if (row) rows.push(row);
      card = null;
    } else {
      card?.push(property);
    }
  }
  return rows;
}

interface VcardProperty {
  name: string;
  /** In upper case. A value without a name is a "TYPE". */
  params: Map<string, string[]>;
  value: string;
}

/** Joins the lines of each property. A photo may have many thousand. */
function unfoldVcardLines(text: string): string[] {
  const lines: string[] = [];
  let pieces: string[] = [];
  let start = "";
  const add = (piece: string) => {
    pieces.push(piece);
    if (start.length < MAX_PARAMETERS_LENGTH) start += piece;
  };
  const close = () => {
    const line = pieces.join("");
    if (line.trim()) lines.push(line);
    pieces = [];
    start = "";
  };
  for (const physical of text.replace(/^\ufeff/, "").split(/\r\n|\r|\n/)) {
    const last = pieces.at(-1);
    // In quoted-printable text, "=" continues the line. Check this before indented lines, because the next one may be
    // both.
    if (last?.endsWith("=") && /^[^:]*QUOTED-PRINTABLE/i.test(start)) {
      pieces[pieces.length - 1] = last.slice(0, -1);
      add(physical);
    } else if (last !== undefined && /^[ \t]/.test(physical)) {
      add(physical.slice(1));
    } else {
      close();
      add(physical);
    }
  }
  close();
  return lines;
}

function parseVcardLine(line: string): VcardProperty | null {
  const colon = firstPlainColon(line);
  if (colon < 0) return null;
  const [name = "", ...pieces] = line.slice(0, colon).split(";");
  const params = new Map<string, string[]>();
  for (const piece of pieces) {
    const equals = piece.indexOf("=");
    const key = equals < 0 ? "TYPE" : toUpper(piece.slice(0, equals));
    const values = piece
      .slice(equals + 1)
      .replaceAll('"', "")
      .split(",")
      .map(toUpper)
      .filter(Boolean);
    params.set(key, [...(params.get(key) ?? []), ...values]);
  }
  const value = line.slice(colon + 1);
  return {
    name: toUpper(name.slice(name.lastIndexOf(".") + 1)),
    params,
    // Older phones write only the value, without "ENCODING=".
    value: [...params.values()].flat().includes("QUOTED-PRINTABLE")
      ? decodeQuotedPrintable(value, params.get("CHARSET")?.[0])
      : value,
  };
}

/** Finds the colon before the value. Colons in double quotes belong to a parameter. */
function firstPlainColon(line: string): number {
  let quoted = false;
  for (let i = 0; i < line.length; i++) {
    if (line[i] === '"') quoted = !quoted;
    else if (line[i] === ":" && !quoted) return i;
  }
  return -1;
}

function toUpper(text: string): string {
  return text.trim().toUpperCase();
}

/** Tries UTF-8, then the character set that the card names, then Latin-1. */
function decodeQuotedPrintable(text: string, charset = ""): string {
  const bytes = Buffer.from(
    Buffer.from(text)
      .toString("latin1")
      .replace(/=([0-9a-f]{2})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16))),
    "latin1",
  );
  if (isUtf8(bytes)) return bytes.toString();
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return bytes.toString("latin1");
  }
}

function splitVcardComponents(value: string): string[] {
  const parts = [""];
  for (const [token] of value.matchAll(/;|\\.?|[^;\\]+/gs)) {
    if (token === ";") parts.push("");
    else parts[parts.length - 1] += token;
  }
  return parts.map(unescapeVcardText);
}

function unescapeVcardText(text: string): string {
  return text
    .replace(/\\([nN,;:\\])/g, (_, escaped: string) => (/n/i.test(escaped) ? "\n" : escaped))
    .trim();
}

function vcardToRow(properties: VcardProperty[]): string[] | null {
  const card = readCard(properties);
  const row = columns.map(([, getValue]) => getValue(card));
  return row.some(Boolean) ? row : null;
}

type Card = ReturnType<typeof readCard>;

function readCard(card: VcardProperty[]) {
  const all = (name: string) => card.filter((property) => property.name === name);
  const text = (name: string) => unescapeVcardText(all(name)[0]?.value ?? "");
  const parts = (property?: VcardProperty) => splitVcardComponents(property?.value ?? "");

  const [company = ""] = parts(all("ORG")[0]);
  const [address = addressIn([]), ...addresses] = all("ADR")
    .sort(byPreference)
    .map((property) => addressIn(parts(property)))
    .filter(inOneLine);
  const [email = "", ...emails] = all("EMAIL")
    .sort(byPreference)
    .map(withoutScheme("mailto:"))
    .filter(Boolean);
  const [phone = "", phone2 = "", ...phones] = numbersIn(all("TEL"));
  return {
    text,
    names: personName(parts(all("N")[0]), text("FN"), company),
    email,
    phone,
    phone2,
    /** These go into the notes, because they have no column. */
    others: [
      ...phones,
      ...new Set(emails).difference(new Set([email])),
      ...new Set(addresses.map(inOneLine)).difference(new Set([inOneLine(address)])),
    ],
    company,
    address,
  };
}

function addressIn([, extended = "", street = "", city = "", region = "", ...rest]: string[]) {
  const [postalCode = "", country = ""] = rest;
  const lines = [street, extended].filter(Boolean).join(", ");
  return { street: lines.replace(/[\r\n]+/g, ", "), city, region, postalCode, country };
}

const inOneLine = (address: ReturnType<typeof addressIn>): string =>
  Object.values(address).filter(Boolean).join(", ");

/** Returns empty names for a company's card. */
function personName(components: string[], fullName: string, company: string): [string, string] {
  const [family = "", given = "", additional = ""] = components;
  const first = [given, additional].filter(Boolean).join(" ");
  if (first || family || fullName === company) return [first, family];
  const blank = fullName.indexOf(" ");
  return blank < 0 ? [fullName, ""] : [fullName.slice(0, blank), fullName.slice(blank + 1)];
}

/** Mobile numbers first, no fax numbers, each number once. */
function numbersIn(properties: VcardProperty[]): string[] {
  const rank = (phone: VcardProperty) =>
    (phone.params.get("TYPE")?.includes("CELL") ? 2 : 0) + (isPreferred(phone) ? 1 : 0);
  const numbers = properties
    .filter((phone) => !phone.params.get("TYPE")?.includes("FAX"))
    .sort((a, b) => rank(b) - rank(a))
    .map(withoutScheme("tel:"));
  const byKey = Map.groupBy(numbers.filter(Boolean), (number) => phoneKey(number) || number);
  return [...byKey.values()].flatMap(([number = ""]) => number);
}

function byPreference(a: VcardProperty, b: VcardProperty): number {
  return Number(isPreferred(b)) - Number(isPreferred(a));
}

function isPreferred({ params }: VcardProperty): boolean {
  return (params.get("TYPE")?.includes("PREF") ?? false) || (params.get("PREF")?.length ?? 0) > 0;
}

function withoutScheme(scheme: string): (property: VcardProperty) => string {
  return ({ value }) => {
    const text = unescapeVcardText(value);
    return text.toLowerCase().startsWith(scheme) ? text.slice(scheme.length) : text;
  };
}
