/** Splits people's names, and corrects names in capitals. */

const NAME_PARTICLES = new Set("de la van von der den du le el da di del al".split(" "));

const LEGAL_FORMS =
  "inc|llc|llp|l\\.?p|ltd|limited|corp|co|plc|pllc|p\\.?c|gmbh|ag|kg|ohg|s\\.?a|s\\.?l|srl|sarl|s\\.?p\\.?a|snc|bv|vof|nv|ab|oy";
/** Additions after a name, also of companies. */
const SUFFIX = new RegExp(
  `^(?:[js]r|ii|iii|iv|esq|ph\\.?d|m\\.?d|mba|cpa|dds|dvm|rn|${LEGAL_FORMS})\\b`,
  "i",
);

/** True for "Acme Ltd.", but not for "Acme Roofing", which could also be a person. */
export const hasLegalForm = (name: string): boolean => WITH_LEGAL_FORM.test(name.trim());
/** After a comma, these may also be initials or last names. */
const FURTHER_LEGAL_FORMS =
  "s\\.?r\\.?l\\.?s?|s\\.?n\\.?c|s\\.?a\\.?s|sasu|eurl|sci|b\\.?v|n\\.?v|gbr|ug|e\\. ?k|s\\. ?r\\. ?o|sp\\. ?z ?o\\. ?o|kft|lda|ltda|a/?s|aps|oyj";
const WITH_LEGAL_FORM = new RegExp(`[ ,](?:${LEGAL_FORMS}|${FURTHER_LEGAL_FORMS})\\.?$`, "i");

interface SplitName {
  first_name: string | null;
  last_name: string | null;
}

/** A couple, as in "Amy & Kevin Burke". Without a further name, "Burke & Sons" is more likely. */
const TWO_FIRST_NAMES = /^[^ ]+ (?:&|and|et|und) [^ ]+(?= )/i;

/**
 * "Lovelace, Ada" and "Ada Lovelace" are the same name. "Ada Lovelace, MD" and "Acme, Inc." keep their order. "Amy & Kevin"
 * is the first name of "Amy & Kevin Burke".
 */
export function splitFullName(name: string): SplitName {
  const text = name.trim().replace(/\s+/g, " ");
  const [, last, first = ""] = /^([^,]+), ?([^ ].*)$/.exec(text) ?? [];
  if (last && !SUFFIX.test(first)) return { first_name: first.trim(), last_name: last.trim() };
  const couple = TWO_FIRST_NAMES.exec(text)?.[0];
  const blank = couple?.length ?? text.indexOf(" ");
  return blank < 0
    ? { first_name: text || null, last_name: null }
    : { first_name: text.slice(0, blank), last_name: text.slice(blank + 1) };
}

/** The first words of French company names. */
const COMPANY_PREFIX = /^(?:sarl|sasu?|eurl|sci|scp|sa|snc|ets|ste)\b/i;

/** Reads "Lovelace Ada", "DE LA TOUR Anne" or "de la Tour Anne". Some lists write all names like this. */
export function splitLastNameFirst(name: string): SplitName {
  const words = name.trim().split(/\s+/);
  const inCapitals = words.findIndex((word) => !isAllCaps(word));
  const first = words.findIndex((word) => !NAME_PARTICLES.has(word.toLowerCase())) + 1;
  const end = inCapitals > 0 ? inCapitals : first;
  const isOther = name.includes(",") || COMPANY_PREFIX.test(name.trim());
  if (isOther || end === 0 || end >= words.length) return splitFullName(name);
  return { first_name: words.slice(end).join(" "), last_name: words.slice(0, end).join(" ") };
}

/** Changes a name in capitals to normal writing. Other names stay unchanged. */
export function normalizeNameCase(text: string): string {
  return isAllCaps(text) ? titleCaseName(text) : text;
}

export function isAllCaps(text: string): boolean {
  return /[A-Za-z]/.test(text) && text === text.toUpperCase();
}

/** Turns "O'BRIEN VAN DER MEER" into "O'Brien van der Meer". */
function titleCaseName(text: string): string {
  const words = text.match(/\S+/g) ?? [];
  let at = 0;
  return text.replace(/\S+/g, (word) => {
    const inside = at > 0 && at < words.length - 1;
    at++;
    const small = word.toLowerCase();
    return inside && NAME_PARTICLES.has(small) ? small : capitalizeNamePart(word);
  });
}

function capitalizeNamePart(word: string): string {
  if (/[-'’]/.test(word)) return word.replace(/[^-'’]+/g, capitalizeNamePart);
  const small = word.toLowerCase();
  if (small.startsWith("mc") && small.length > 2) return `Mc${capitalizeFirst(small.slice(2))}`;
  if (small.startsWith("mac") && small.length > 4) return `Mac${capitalizeFirst(small.slice(3))}`;
  return capitalizeFirst(small);
}

function capitalizeFirst(word: string): string {
  return word.slice(0, 1).toUpperCase() + word.slice(1).toLowerCase();
}

interface NamedPerson {
  first_name?: string | null;
  last_name?: string | null;
  email?: string | null;
}

/** True for "Mrs" and "M.", which lists write in front of a name. */
export const isSalutation = (text: string): boolean => SALUTATION.test(text.trim());
const SALUTATION =
  /^(mr|mrs|ms|miss|mx|herr|frau|m|mme|mlle|sr|sra|srta|sig|sig\.ra|dhr|mevr)\.?$/i;

/**
 * Returns false for contacts without a name, who are called by their number or by the first part of their address. Such
 * a part may also be a name, as in anne-marie@…, but not with dots, underscores or digits. So "grace.cote" is no name,
 * even if the address has changed since. The "Mme" of "Mme Gaëlle Perrin" is no first name either.
 */
export function hasOwnFirstName({ first_name, last_name, email }: NamedPerson): boolean {
  const name = first_name ?? "";
  if (isSalutation(name)) return false;
  if (last_name || !/[._\d]/.test(name)) return true;
  const isFromAddress =
    email?.toLowerCase().startsWith(`${name.toLowerCase()}@`) ||
    /^[\p{Ll}\d]+([._][\p{Ll}\d]+)+$/u.test(name);
  return /\p{L}/u.test(name) && !isFromAddress;
}
