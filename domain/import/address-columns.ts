/** Finds out which columns of a contact file belong together as one address. */
import { foldText } from "../text.ts";
import { isForInvoices, withoutHomeOrWork } from "./foreign-headers.ts";

/** A column that continues the street with "Suite 4". These headers are as `foldText` returns them. */
export const STREET_LINES =
  "apt, apt #, apartment, apt/suite, apt./suite, apt/unit, apartment suite, suite, suite #, suite/apt, suite/unit, unit, unit #, unit number, extended address, address 1 extended address, adresszusatz, complement dadresse, complement adresse, appartement, interno, suburb, complemento, bairro, colonia, numero interior, no. interior, num. int";
/** A column with the house number alone. */
export const HOUSE_NUMBERS =
  "house number, house no, house name/number, house name or number, house number/name, street number, hausnummer, hausnr, haus nr, huisnummer, huisnr, toevoeging, numero civico, numero exterior, no. exterior, num. ext, nr domu, numer domu, hazszam, cislo popisne, kucni broj, hisna stevilka";

const SHORT_HOUSE_NUMBER = "numero|num|number|nummer|nr|no|n°|civico";

/** Also true for "No.", "Número", "Extension" and the Belgian "Bus", which mean a house only beside a street. */
export const isHouseNumber = (header = ""): boolean =>
  BESIDE_STREET.test(foldText(header.trim())) || HOUSE_NUMBERS.split(", ").includes(header);
const BESIDE_STREET = new RegExp(`^(${SHORT_HOUSE_NUMBER}|extension|bus)\\.?$`);

/** The end of headers such as "Straße/Nr." and "Straat + huisnummer". */
export const WITH_HOUSE_NUMBER = new RegExp(
  `( ?[,/&+] ?| (und|en|et|y|e|i) |(?<=^strasse) )(${SHORT_HOUSE_NUMBER}|${HOUSE_NUMBERS.replaceAll(", ", "|")})$`,
);

const ADDRESS_KEYS = new Set([
  "addr_street",
  "city",
  "addr_province",
  "addr_postal",
  "addr_country",
]);

const STREET_LINE = "street_line";
const HOUSE_NUMBER = "house_number";
/** The keys of a second address, such as "Address 2" and "City 2", begin with this. */
const SECOND = "second:";

const endWithNumber = (digit: string) =>
  new RegExp(`[ (:,]*(line|ligne|zeile|linea|regel)? ?${digit}\\)?$`);
/** The end of headers such as "Adresse 1" and "Adresregel 1". */
export const FIRST_NUMBER = endWithNumber("1");
/** The end of headers such as "Address2", "Business Street 2", "Address (Line 2)" and "City 2". */
export const FURTHER_NUMBER = endWithNumber("[2-9]");

type Columns = (string | null)[];

/**
 * Changes the keys of columns that don't begin an address. "Address 2" continues the street, unless there is a "City 2",
 * too. "Adresse de facturation" beside "Adresse" is a second address.
 */
export function markFurtherLines(columns: Columns, headers: string[]): Columns {
  const plain = headers.map(withoutHomeOrWork);
  const isFurther = (position: number) => FURTHER_NUMBER.test(plain[position] ?? "");
  const hasSecondAddress = columns.some((key, position) => key === "city" && isFurther(position));
  const hasOtherForInvoices = ["addr_street", "city"].some((part) => {
    const ofPart = headers.filter((_, position) => columns[position] === part);
    return ofPart.some(isForInvoices) && !ofPart.every(isForInvoices);
  });
  return columns.map((key, position) => {
    if (!key || !ADDRESS_KEYS.has(key)) return key;
    if (hasSecondAddress && isFurther(position)) return SECOND + key;
    if (hasOtherForInvoices && isForInvoices(headers[position] ?? "")) return SECOND + key;
    if (key !== "addr_street") return key;
    const header = plain[position] ?? "";
    if (isHouseNumber(header)) return HOUSE_NUMBER;
    const isLine = isFurther(position) || STREET_LINES.split(", ").includes(header);
    return isLine ? STREET_LINE : key;
  });
}

/** Joins "12 Main St" and "Suite 4" in the cell of the street before them, so that the other columns can be left out. */
export function joinStreetLines(
  cells: string[],
  columns: Columns,
): { cells: string[]; columns: Columns } {
  // The number belongs to the street, also if "Suite" stands between them.
  const lines = [HOUSE_NUMBER, STREET_LINE].flatMap((kind) =>
    columns.flatMap((key, position) => (key === kind ? [position] : [])),
  );
  if (lines.length === 0) return { cells, columns };
  const joined = { cells: [...cells], columns: [...columns] };
  for (const position of lines) {
    const before = joined.columns.lastIndexOf("addr_street", position);
    const street = before < 0 ? joined.columns.indexOf("addr_street") : before;
    joined.columns[position] = street < 0 ? "addr_street" : null;
    if (street < 0) continue;
    const parts = [joined.cells[street]?.trim(), cells[position]?.trim()];
    const isNumber = columns[position] === HOUSE_NUMBER;
    // Some files have the number before the street.
    if (isNumber && street > position) parts.reverse();
    joined.cells[street] = [...new Set(parts)].filter(Boolean).join(isNumber ? " " : ", ");
  }
  return joined;
}

/** Makes the second address the main one in rows that have no other. */
export function withMainAddress(cells: string[], columns: Columns): Columns {
  const hasMain = columns.some(
    (key, at) => key && ADDRESS_KEYS.has(key) && key !== "addr_country" && cells[at]?.trim(),
  );
  if (hasMain || !columns.some((key) => key?.startsWith(SECOND))) return columns;
  return columns.map((key) => {
    if (key?.startsWith(SECOND)) return key.slice(SECOND.length);
    return columns.includes(SECOND + key) ? null : key;
  });
}

/**
 * Chooses one address if the file has several, such as home and work. Returns the columns of the others, and one line
 * of text for each of them.
 */
export function otherAddresses(
  cells: string[],
  columns: Columns,
): { columns: Set<number>; lines: Set<string> } {
  const isStreet = (position: number) => columns[position] === "addr_street";
  const isFilled = (position: number) => Boolean(cells[position]?.trim());
  const has = (address: number[], ...keys: string[]) =>
    address.some((at) => keys.includes(columns[at] ?? "") && isFilled(at));
  const addresses: number[][] = [];
  let usedKeys = new Set<string>();
  columns.forEach((key, position) => {
    if (!key || !ADDRESS_KEYS.has(key)) return;
    if (addresses.length === 0 || usedKeys.has(key)) {
      addresses.push([]);
      usedKeys = new Set();
    }
    usedKeys.add(key);
    addresses.at(-1)?.push(position);
  });
  const second = columns.flatMap((key, position) => (key?.startsWith(SECOND) ? [position] : []));
  const isSeveral = addresses.flat().filter(isStreet).length > 1;
  const withStreet = addresses.filter((address) => has(address, "addr_street"));
  // A second street may stand alone, beside a whole address.
  const found =
    withStreet.findLast((address) => has(address, "city", "addr_postal")) ?? withStreet.at(-1);
  const chosen = isSeveral ? found : undefined;
  const others = [...(chosen ? addresses.filter((address) => address !== chosen) : []), second];
  const lineOf = (address: number[]) =>
    address
      .filter(isFilled)
      .map((at) => cells[at]?.trim())
      .join(", ");
  // Many files have the same country in each row, so a country alone is no address.
  const withText = others.filter((address) =>
    address.some((at) => isFilled(at) && !columns[at]?.endsWith("addr_country")),
  );
  // Web shops repeat the street in a column of its own.
  const chosenLine = lineOf(chosen ?? addresses.flat());
  const isRepeated = (line: string) => `, ${chosenLine}, `.includes(`, ${line}, `);
  return {
    columns: new Set(others.flat()),
    lines: new Set(withText.map(lineOf).filter((line) => !isRepeated(line))),
  };
}
