/** Finds columns with phone numbers by the words of their headers. */
import { wordSet } from "../text.ts";

/**
 * The key for further phone numbers, one in each line. They fill an empty phone field, otherwise they go to the notes.
 */
export const MORE_PHONES = "more_phones";

/** True for "Phone 3" and "Other Phone", so that they don't replace "Phone 2" or "Business Phone". */
export const isFurtherPhone = (header: string): boolean => /\b([3-9]|other)\b/i.test(header);

const PHONE = wordSet(
  `phone telephone tel mobile cell cellphone mob whatsapp telefon telefonnummer mobilfunk mobil mobilnummer mobiltelefon handy handynummer rufnummer
  telefono movil celular cellulare telefone telemovel telefoon telefoonnummer portable komorkowy landline`,
);
/** Words beside a person's first number. */
const FIRST = wordSet(
  "client contact customer guest day daytime direct main facturation haupttelefon no nr number numbers nummer numero personal primary the de del 1",
);
/** Words that mean another number. */
const SECOND = wordSet(
  `alt alternate alternative business evening home office other private secondary work arbeit dienstlich firma geschaftlich privat festnetz fixe
  weiteres trabajo casa otro altro bureau domicile professionnel autre andere comercial residencial landline 2 3 4 5`,
);
const KNOWN = PHONE.union(FIRST).union(SECOND);

/** Expects a header as `foldText` returns it. */
export const isMobile = (header: string): boolean =>
  /mob|cel|handy|movil|movel|portable|gsm|komork|κινητ|携帯|手机|手機/.test(header);

/** All words have to be known, so "Mobile Phone Number" counts, but neither "Phone type" nor "Mobile app" does. */
export function phoneTarget(header: string): "Phone" | "Phone 2" | undefined {
  const words = wordSet(header.replace(/[()/:,.]/g, " "));
  if (!words.isSubsetOf(KNOWN) || words.isDisjointFrom(PHONE)) return undefined;
  return isMobile(header) || words.isDisjointFrom(SECOND) ? "Phone" : "Phone 2";
}
