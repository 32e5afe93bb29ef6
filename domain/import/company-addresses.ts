/** Compares postal addresses, and finds out which companies in a file of contacts have a single one. */
import { foldText, foldWords } from "../text.ts";
import type { ImportContactRow } from "./contacts.ts";
import { foldStreet } from "./streets.ts";

const PARTS = ["street", "city", "province", "postal_code"] as const;

type Address = Partial<Record<(typeof PARTS)[number], string | null>>;

export const isEmptyAddress = (address: Address): boolean => PARTS.every((name) => !address[name]);

/** Whether the first address says all that the second one says. */
export const includesAddress = (whole: Address, part: Address): boolean =>
  PARTS.every((name) => {
    if (!part[name]) return true;
    if (name === "street") return includesStreet(whole.street ?? "", part.street ?? "");
    return compact(whole[name]) === compact(part[name]);
  });

/**
 * True for "12 Main St, Suite 4" and "12 Main Street", "Main St" or "Suite 4". "Neue Hauptstr. 1" is another street than
 * "Hauptstr. 1".
 */
function includesStreet(whole: string, part: string): boolean {
  const [all, some] = [foldStreet(whole), foldStreet(part)];
  if (!some || `${all} `.startsWith(`${some} `)) return true;
  if (!` ${all} `.includes(` ${some} `)) return false;
  const lines = whole.split(",");
  return (
    `${all.replace(/^\d+ /, "")} `.startsWith(`${some} `) ||
    lines.some((_, at) => foldStreet(lines.slice(at).join(" ")) === some)
  );
}

/** Some people write a postal code with a space, and others without. */
const compact = (text: string | null | undefined) => foldWords(text).replaceAll(" ", "");

/**
 * Returns the folded names of the companies whose rows all have the same street. People in several towns don't show where
 * the office is.
 */
export function companiesWithOneAddress(rows: readonly ImportContactRow[]): Set<string> {
  const addresses = new Map<string, Address[]>();
  for (const { company, address } of rows) {
    if (!company || !address) continue;
    const name = foldText(company);
    const others = addresses.get(name);
    if (others) others.push(address);
    else addresses.set(name, [address]);
  }
  const found = [...addresses].filter(([, all]) => {
    const whole = all.reduce((longest, other) =>
      lengthOf(other) > lengthOf(longest) ? other : longest,
    );
    return whole.street && all.every((address) => includesAddress(whole, address));
  });
  return new Set(found.map(([name]) => name));
}

const lengthOf = (address: Address): number => PARTS.map((name) => address[name]).join("").length;
