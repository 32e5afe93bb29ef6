/** Reads columns that say who wants no messages, or who has agreed to get newsletters. */
import { foldText, wordSet } from "../text.ts";

export const OPTED_OUT = "opted_out";

type Channel = "sms" | "email";

/**
 * Returns the channels on which a person wants no messages. If the cell doesn't name a channel but says yes in some
 * way, the column's header decides, or it is both. If the header means consent, the cell has to say no.
 *
 * Whoever only refuses newsletters can still get texts, because the do-not-text list also stops reminders and answers.
 */
export function optedOutChannels(cell: string, header = ""): Channel[] {
  const word = plainCell(cell);
  const inHeader = channelsIn(header);
  // Whoever has never subscribed to texts can still get reminders.
  if (/^(never|not|non) ?subscribed$/.test(word) && inHeader.join() === "sms") return [];
  // Under "SMS" alone, "Yes" means that the person wants texts.
  const isWish = IS_CHANNEL.test(header) && saysYesOrNo(cell);
  if (isConsent(header) || IS_STATUS.test(header) || isWish) {
    if (!NO.has(word) && !REFUSED.test(word) && !saysUnsubscribed(cell)) return [];
    return inHeader.includes("email") || inHeader.length === 0 ? ["email"] : inHeader;
  }
  const isRefusing = UNSUBSCRIBED.test(header) || isRefusal(header);
  // "Global status", "Statut global" and "SMS status" can have any text.
  if (/ status$|^statut /.test(header) && !isRefusing && !saysYesOrNo(cell)) {
    if (!REFUSED.test(word) && !saysUnsubscribed(cell)) return [];
    return inHeader.length > 0 ? inHeader : ["email"];
  }
  const named = channelsIn(word);
  if (named.length > 0) return named;
  if (NO.has(word) || SAYS_NOTHING.test(word)) return [];
  if (inHeader.length > 0) return inHeader;
  return isRefusing ? ["email"] : ["sms", "email"];
}

/** True for "Accepts Email Marketing" and "UNSUB_TIME", but not for "Accepts SMS Marketing". */
export const isAboutNewsletters = (header: string): boolean =>
  isRefusal(header) || (isConsent(header) && channelsIn(header).join() !== "sms");

/** True for "Unsubscribed" and "Abgemeldet", whatever the column is called. */
export const saysUnsubscribed = (cell: string): boolean =>
  /\bopt(ed)? out\b/.test(plainCell(cell)) || UNSUBSCRIBED.test(plainCell(cell));

const plainCell = (cell: string) => foldText(cell).replace(/[_-]+/g, " ").trim();

const channelsIn = (text: string): Channel[] => [
  ...(/sms|text|call/.test(text) ? (["sms"] as const) : []),
  ...(/e[ -]?mail/.test(text) ? (["email"] as const) : []),
];

/** The second part is "false", as spreadsheets write it in each language. */
const NO = wordSet(
  `n no nope nein non nee nej nei ei não nie ne nem nu hayır όχι нет ні не tidak không いいえ 不要 否 아니오 아니요 لا לא
  0 false off falsch faux falso falsk falskt usann onwaar epätosi fałsz hamis nepravda yanlış fals ложь ψευδης
  none never kein keine`,
);

/** An empty date may be written as "0000-00-00". */
const SAYS_NOTHING = /^([0\s:./]*|n\/a|null|subscribed|(opted )?in)$/;

const REFUSED =
  /^(no|non|not|never|nicht|pas|niet)[ ,]+(?!set|specified|provided|available|applicable|asked|known|data|answer|info|status)|declined|denied|refus|reject|revoked|withdrawn|complain|blocked|blacklist|blocklist|abgelehnt|widerrufen/;

/** True for "Yes" and "nein". */
export const saysYesOrNo = (cell: string): boolean =>
  YES.has(plainCell(cell)) || NO.has(plainCell(cell));
const YES = wordSet(
  "1 y yes j ja o oui s si sim tak ano da igen evet x true wahr vrai vero verdadero waar",
);

const IS_CHANNEL = /^(sms|textos?|texts?|text messages|e ?mails?)$/;
const IS_STATUS = /^(status|statut|stato|estado)$/;
const UNSUBSCRIBED =
  /unsub|desabonn|desinscri|disiscri|descadastr|abgemeldet|abmelde|uitgeschreven|afgemeld|avregistrerad|avmeldt|afmeldt|wypisan|odhlasen|leiratkoz|dezabonat|отписа|^(dado de )?baja$/;

/** Matches "Refus newsletter", "Désinscrit emailing" and "Date désabonnement", but not "Lien de désabonnement". */
const FRENCH_REFUSAL =
  /^((refuse?|pas de|stop)( la| les)? (newsletters?|e?mailings?|marketing|lettre dinformations?)|(date )?(de )?(desabonne|desinscrit|desabonnement|desinscription)( (a|de|la|newsletters?|e?mailings?))*)$/;

/** Columns that say that somebody has refused newsletters, or when. "Opted out" alone may mean texts, too. */
const isRefusal = (header: string): boolean =>
  FRENCH_REFUSAL.test(header) ||
  (/\b(unsub(scribed?)?|opt(ed)? out|deactivated|is ?excluded ?from ?campaigns|(do not|dont|no) (market|send|e ?mails?|newsletters?|marketing|mailings?))\b/.test(
    header,
  ) &&
    !/^opt(ed)? out$|\b(sms|texts?|calls?|phone|fax|post|reason|source|method|campaign|title|link|url|ids?|ip|by|count|rate|other)\b/.test(
      header,
    ));

const NEWSLETTER = wordSet(
  `newsletter newsletters news marketing mailmarketing emailmarketing mailings subscribed werbung werbeeinwilligung infolettre infolettres
  boletin publicidad marketingowa marketingowe nieuwsbrief nyhetsbrev nyhedsbrev uutiskirje hírlevél bülten ebülten рассылка рассылки メルマガ suscrito
  emailing newsletterabonnent newsletterem novinek noviniek`,
);
/** Count only beside a word for agreement. */
const MAIL_OR_PRIVACY = wordSet(
  "email emails mail mails courriel courriels correo gdpr dsgvo rgpd rodo offres angebote ofertas offerte",
);
const AGREEMENT = wordSet(
  `accept accepts accepted can may ok agree agrees agreed allow allowed consent permission status subscribe subscriber
  subscription einwilligung erlaubnis erlaubt zustimmung akzeptiert abonniert accepte consentement accord autorise autorisation abonne abonnee
  inscrit inscrite inscription acepta suscrito consentimiento accetta iscritto consenso aceita inscrito consentimento
  accepteert toestemming samtycke samtykke zgoda souhlas offers promo promotional promotions receive receives`,
);
const OTHER = wordSet(
  `a al alla au aux by contact customer de del des e el electronico en for from get gets has i in is la le les list noticias
  of our par per por send signed signup up sms text texts the to via want wants yes no y n o ja nein nee nei nej oui non si preference preferences
  abo abonnement abonnent aktiv angemeldet anmeldung bestellt empfanger erhalt erhalten erwunscht feliratkozas fur gewunscht ingeschreven iscrizione na odber onsker ontvangen ontvangt recebe receber recevoir recibe
  recibir recoit ricevere s suscripcion tilmeldt venue voor wil`,
);
const KNOWN = NEWSLETTER.union(MAIL_OR_PRIVACY).union(AGREEMENT).union(OTHER);

/**
 * All words of the header have to be known, so "Newsletter opens" and "Mailing address" don't count. "No marketing" is the
 * opposite.
 */
function isConsent(header: string): boolean {
  const words = new Set(
    header
      .replace(
        /\bopt(ed)? ?in\b|\bsubscri(ption|ber) status\b|\bis subscriber\b|\bmailing list\b|\blettre dinformations?\b/,
        "subscribed",
      )
      .match(/[\p{L}\p{M}\d]+/gu),
  );
  const has = (some: Set<string>) => !words.isDisjointFrom(some);
  const isKnown = words.isSubsetOf(KNOWN) && !header.startsWith("no ");
  return isKnown && (has(NEWSLETTER) || (has(MAIL_OR_PRIVACY) && has(AGREEMENT)));
}
