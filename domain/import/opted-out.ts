/** Reads columns that say who wants no messages, or who has agreed to get newsletters. */
import { foldText } from "../text.ts";

export const OPTED_OUT = "opted_out";

type Channel = "sms" | "email";

/**
 * Returns the channels on which a person wants no messages. If the cell doesn't name a channel but says yes in some
 * way, the column's header decides, or it is both. If the header means consent, the cell has to say no.
 *
 * Whoever only refuses newsletters can still get texts, because the do-not-text list also stops reminders and answers.
 */
export function optedOutChannels(cell: string, header = ""): Channel[] {
  const word = foldText(cell).replace(/[_-]+/g, " ").trim();
  const inHeader = channelsIn(header);
  if (isConsent(header) || IS_STATUS.test(header)) {
    if (!REFUSED.test(word)) return [];
    return inHeader.includes("email") || inHeader.length === 0 ? ["email"] : inHeader;
  }
  const named = channelsIn(word);
  if (named.length > 0) return named;
  if (MEANS_NO.test(word)) return [];
  if (inHeader.length > 0) return inHeader;
  return UNSUBSCRIBED.test(header) ? ["email"] : ["sms", "email"];
}

/** True for "Accepts Email Marketing" and "UNSUB_TIME", but not for "Accepts SMS Marketing". */
export const isAboutNewsletters = (header: string): boolean =>
  UNSUBSCRIBED_AT.test(header) || (isConsent(header) && channelsIn(header).join() !== "sms");

const channelsIn = (text: string): Channel[] => [
  ...(/sms|text|call/.test(text) ? (["sms"] as const) : []),
  ...(/e[ -]?mail/.test(text) ? (["email"] as const) : []),
];

/** An empty date may be written as "0000-00-00". */
const MEANS_NO =
  /^([0\s:./]*|no?|n\/?a|false|off|none|never|subscribed|(opted )?in|nein|non|nee|nej|nao|nie|ne|нет|falsch|faux|falso)$/;

const REFUSED =
  /^(no?|0|false|off|none|never|nein|non|nee|nej|nao|nie|ne|нет|falsch|faux|falso|keine?)$|^(no|non|not|never|nicht|pas|niet)[ ,]+(?!set|specified|provided|available|applicable|asked|known|data|answer|info|status)|unsub|opt(ed)? ?out|declined|denied|refus|reject|revoked|withdrawn|complain|blocked|blacklist|blocklist|abgemeldet|abgelehnt|widerrufen|desabonn|desinscri|disiscri/;

const IS_STATUS = /^(status|statut|stato|estado)$/;
const UNSUBSCRIBED =
  /unsub|desabonn|desinscri|disiscri|descadastr|abgemeldet|abmelde|uitgeschreven|afgemeld/;
const UNSUBSCRIBED_AT =
  /^(date )?((e ?mail|newsletter) )?(unsub(scribed?)?|opt(ed)? out)( (time|date|at|on))?$/;

const wordSet = (text: string) => new Set(text.split(/\s+/));

const NEWSLETTER = wordSet(
  `newsletter newsletters marketing mailmarketing emailmarketing mailings subscribed werbung werbeeinwilligung infolettre infolettres
  boletin nieuwsbrief nyhetsbrev nyhedsbrev uutiskirje`,
);
const MAIL = wordSet("email emails mail mails courriel courriels correo");
const AGREEMENT = wordSet(
  `accept accepts accepted agree agrees agreed allow allowed consent permission status subscribe subscriber
  subscription einwilligung erlaubnis erlaubt zustimmung akzeptiert abonniert accepte consentement abonne abonnee
  inscrit inscrite inscription acepta suscrito consentimiento accetta iscritto consenso aceita inscrito consentimento
  accepteert toestemming samtycke samtykke zgoda offers promotional promotions`,
);
const OTHER = wordSet(
  `a al alla au aux by customer dsgvo gdpr rgpd de del e el electronico en for from get gets has in is la le les list of our par per por
  receive receives send signup sms text texts the to via want wants yes no y n ja nein oui non si
  abo anmeldung empfanger erhalt erhalten erwunscht fur gewunscht per ontvangen recevoir recoit recibir ricevere`,
);
const KNOWN = NEWSLETTER.union(MAIL).union(AGREEMENT).union(OTHER);

/** All words of the header have to be known, so "Newsletter opens" and "Mailing address" don't count. */
function isConsent(header: string): boolean {
  const words = new Set(
    header
      .replace(/\bopt(ed)? ?in\b|\bsubscri(ption|ber) status\b|\bmailing list\b/, "subscribed")
      .match(/[\p{L}\d]+/gu),
  );
  const has = (some: Set<string>) => !words.isDisjointFrom(some);
  return words.isSubsetOf(KNOWN) && (has(NEWSLETTER) || (has(MAIL) && has(AGREEMENT)));
}
