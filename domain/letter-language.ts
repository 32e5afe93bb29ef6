/**
 * Words that are frequent in letters of other languages, and rare in English ones. "die" and "est" are missing, because
 * they are English, too, and "der", because of names such as "van der Merwe".
 */
const OTHER_LANGUAGES = [
  "bonjour|vous|votre|vos|nous|merci|cordialement",
  "ihre?[mnrs]?|sie|wir|und|dem|vom|guten|liebe[rs]?|grüße",
  "usted|nuestr[oa]|hola|gracias|saludos",
  "buongiorno|vostr[oa]|nostr[oa]|grazie",
  "wij|onze|het|een|beste|groeten",
  "olá|bom dia|nossa|obrigad[oa]",
];
const OTHER_LANGUAGE = new RegExp(`(?<!\\p{L})(?:${OTHER_LANGUAGES.join("|")})(?!\\p{L})`, "iu");

/**
 * Returns whether dates may be written in English words. "Votre police expire le Friday, January 8, 2027" looks careless,
 * so dates in other languages stay as they are stored.
 */
export const isEnglish = (text: string): boolean => !OTHER_LANGUAGE.test(text);
