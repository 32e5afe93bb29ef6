/** Which questions of a form ask for the visitor's name: one for all of it, or one for each part. */
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { foldText } from "../../../domain/text.ts";

export type NamePart = "name" | "first" | "last";

// Shops ask in their customers' language. In French, "Nombre de…" counts something.
const NAME = /\b(name|nom|nombres?(?! d)|nome|naam|navn|namn|imie i nazwisko|jmeno)\b/;
const FIRST =
  /\b((first|given) ?names?|forename|prenoms?|vornamen?|voornaam|fornavn|fornamn|imie)\b/;
const LAST =
  /\b((last|family) ?name|surname|nom de famille|(nach|familien)name|achternaam|etternavn|efternavn|efternamn|apellidos?|cognome|sobrenome|nazwisko)\b/;
/** Beside one part of the name, it asks for the other. */
const OTHER_PART = /^((your|votre|ihr|uw|su) )?(name|nom|nombres?|nome|naam|navn|namn)\W*$/;
const ANOTHERS =
  /\b(company|business|organi[sz]ation|shop|pet|dog|project|entreprise|societe|firma|firmen?name|empresa|azienda|bedrijf)\b/;

/** By the keys of the fields. A second whole name is somebody else's. */
export function nameParts(fields: LeadFormField[]): Map<string, NamePart> {
  const texts = fields.filter(({ type }) => type === "text");
  const byLabel = texts.filter(({ label }) => asksForName(label));
  // One of ours whose label was put into yet another language.
  const byKey = texts.filter(({ key }) => asksForName(key.replaceAll("_", " ")));
  const asked = byLabel.length > 0 ? byLabel : byKey;
  const called = (words: RegExp) => asked.find(({ label }) => words.test(foldText(label)));
  const [first, last] = [called(FIRST), called(LAST)];
  if (!last && !first) return partsOf([asked[0], "name"]);
  const other = called(OTHER_PART);
  return partsOf([first ?? other, "first"], [last ?? other, "last"]);
}

function asksForName(words: string): boolean {
  const plain = foldText(words);
  return [NAME, FIRST, LAST].some((name) => name.test(plain)) && !ANOTHERS.test(plain);
}

const partsOf = (...parts: [LeadFormField | undefined, NamePart][]): Map<string, NamePart> =>
  new Map(parts.flatMap(([field, part]) => (field ? [[field.key, part]] : [])));
