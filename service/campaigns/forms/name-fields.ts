/** Finds the questions of a form that ask for the visitor's name, in full or in parts. */
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { foldText } from "../../../domain/text.ts";

export type NamePart = "name" | "first" | "last";

// Shops ask in their customers' language. "Nombre" means name in Spanish, but "Nombre de…" means "number of…" in
// French.
const NAME = /\b(name|nom|nombres?(?! d)|nome|naam|navn|namn|imie i nazwisko|jmeno)\b/;
const FIRST =
  /\b((first|given) ?names?|forename|prenoms?|vornamen?|voornaam|fornavn|fornamn|imie)\b/;
const LAST =
  /\b((last|family) ?name|surname|nom de famille|(nach|familien)name|achternaam|etternavn|efternavn|efternamn|apellidos?|cognome|sobrenome|nazwisko)\b/;
/** Beside a question for one part of the name, these words ask for the other part. */
const OTHER_PART = /^((your|votre|ihr|uw|su) )?(name|nom|nombres?|nome|naam|navn|namn)\W*$/;
const NOT_THE_VISITOR =
  /\b(company|business|organi[sz]ation|shop|pet|dog|project|entreprise|societe|firma|firmen?name|empresa|azienda|bedrijf)\b/;

/**
 * Returns the parts of the name by field key. A second question for a full name is about somebody else, so it isn't
 * used.
 */
export function nameParts(fields: LeadFormField[]): Map<string, NamePart> {
  const texts = fields.filter(({ type }) => type === "text");
  const byLabel = texts.filter(({ label }) => asksForName(label));
  // The user may have translated the label of a template's field into a language that isn't known here. Its key still
  // tells.
  const byKey = texts.filter(({ key }) => asksForName(key.replaceAll("_", " ")));
  const nameFields = byLabel.length > 0 ? byLabel : byKey;
  const findByLabel = (words: RegExp) =>
    nameFields.find(({ label }) => words.test(foldText(label)));
  const [first, last] = [findByLabel(FIRST), findByLabel(LAST)];
  if (!last && !first) return partsOf([nameFields[0], "name"]);
  const other = findByLabel(OTHER_PART);
  return partsOf([first ?? other, "first"], [last ?? other, "last"]);
}

function asksForName(words: string): boolean {
  const plain = foldText(words);
  return [NAME, FIRST, LAST].some((name) => name.test(plain)) && !NOT_THE_VISITOR.test(plain);
}

const partsOf = (...parts: [LeadFormField | undefined, NamePart][]): Map<string, NamePart> =>
  new Map(parts.flatMap(([field, part]) => (field ? [[field.key, part]] : [])));
