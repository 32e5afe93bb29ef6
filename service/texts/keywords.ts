/** Finds out whether somebody asks by text for no more texts, or for texts again. */
import { randomUUID } from "node:crypto";
import { foldWords } from "../../domain/text.ts";
import type { Connection } from "../core/store/sqlite.ts";

/**
 * Carriers accept these words too. With other words, as in "Quit now", they may be about an appointment or answer a
 * question.
 */
const ALONE = ["cancel", "end", "quit", "revoke"];
const STARTS = ["start", "unstop"];
const STOPS = /^((stop|stopall|unsubscribe|opt ?out|arret)( |$))+$/;
const FRENCH_TEXTS = "((de|des|vos|ces) )?(textos?|messages?|sms|pubs?|publicites?)";
const FRENCH_WRITE = "(me?|nous) ?(envoye[rz]|ecri(re|vez)|texte[rz]|contacte[rz])";
/**
 * In Canada, carriers also accept "ARRET", and French speakers write whole sentences. "Ne m'envoyez plus de SMS" is as clear
 * as "Plus de SMS", but "pas" may only mean this moment.
 */
const FRENCH_STOP = new RegExp(
  `\\b(${[
    `(arrete[rz]?|desabonne[rz]( moi)?|desinscri(re|vez)( moi)?)( de ${FRENCH_WRITE}( ${FRENCH_TEXTS})?)?`,
    `(merci de |veuillez )?ne (plus ${FRENCH_WRITE}|${FRENCH_WRITE} plus)( ${FRENCH_TEXTS})?`,
    `(je )?(ne )?(veux|souhaite|desire) plus (recevoir )?${FRENCH_TEXTS}`,
    "(nenvoyez )?plus de (textos?|messages?|sms|pubs?|publicites?)",
    "desabonnement|desinscription",
    "(retire[rz]|enleve[rz]|supprime[rz]) (moi|mon numero)( de (la|vos|votre) listes?)?",
  ].join("|")})\\b`,
  "g",
);
/** Other ways to say STOP. "Remove it" isn't one, because it may answer a question. */
const OFF_THE_LIST =
  /\b((remove|delete|lose) (me|my number|this number)|take (me|my number|this number)(?= off (the|this|your) list)|quit(?= (texting|messaging|sending|contacting))|leave me alone)\b/g;

const TEXTS = "((text|sms|marketing|promotional) )?(texts?|txts?|messages?|sms)";
const WRITE_ME = "(text|txt|message|contact|sms) (me|us|this number|my (number|phone))";
const GET = "(send (me |us )?|want (to (get|receive) )?)(any )?(more )?(of )?(the |these |your )?";
const NOT = "(do not|don t|dont|never)( ever)?";
const ANYMORE = "(anymore|any more|any longer|no more|again|ever)";
/**
 * "Don't text me anymore" and the like, if nothing follows but such a sentence or thanks. "Don't text me now", "Don't text
 * me, call me" and "No more texts today" only mean this moment or this way, and these people still want their reminders.
 */
const NO_MORE = new RegExp(
  `\\b((i )?${NOT} (${WRITE_ME}|${GET}${TEXTS})|${NOT} text(?= ${ANYMORE})|no more ${TEXTS})( (from you|to (me|this number)|${ANYMORE}))*` +
    `(?=( (please|pls|plz|thanks|thank you|cheers|ta|x+|ok))*($| (stop|unsubscribe|im?|${NOT}|no more|remove|take|wrong|not)\\b))`,
  "g",
);
/** Words that don't change the meaning of a STOP. "Can you stop?" alone may be about a visit. */
const POLITE =
  /\b(hi|hello|hey|bonjour|svp|s ?il vous plait|merci|bonsoir|de votre part|par (sms|texto)|please|pls|plz|thanks|thank you|cheers|ta|x+|now|ok|all|it|me|us|(my|this) number|this|quit|((from|off) )?(the|this|your) list|(texting|txting|messaging|sending|contacting)|(the |your |these |any )?(more )?(texts?|textos?|messages?|sms)|pubs?|wrong number|(i ?m )?not interested|i said|(can|could|would|will) you( please)?(?= (stop|quit) (texting|messaging|sending|contacting))|i ?(want|d like|would like) to(?= (unsubscribe|opt ?out)))\b/g;

const MAX_STOP_LENGTH = 100;

/** Returns what a text asks for if it says nothing else. */
export function keywordIn(body: string): "stop" | "start" | undefined {
  const said = foldWords(body);
  if (STARTS.includes(said)) return "start";
  if (said.length >= MAX_STOP_LENGTH) return undefined;
  const wish = [NO_MORE, OFF_THE_LIST, FRENCH_STOP].reduce(
    (text, refusal) => text.replace(refusal, "unsubscribe"),
    said,
  );
  const isStop = ALONE.includes(said) || STOPS.test(foldWords(wish.replace(POLITE, "")));
  return isStop ? "stop" : undefined;
}

/**
 * Such a text needs nobody's attention, except for "Cancel", which may be about an appointment, and "Wrong number", because the
 * customer can't be reached there.
 */
export const isKeyword = (body: string): boolean =>
  keywordIn(body) !== undefined && !/cancel|wrong/i.test(body);

/**
 * Earlier versions didn't recognise "No more texts", "Plus de SMS" and the like. Lists these numbers if it was the last that
 * they wrote.
 */
export function listPastRefusals(db: Connection): void {
  const last = db.all<{ user_id: string; phone: string; body: string; at: string }>(
    `SELECT user_id, from_number AS phone, body, max(sent_at) AS at FROM sms_messages
     WHERE direction = 'inbound' AND from_number > '' GROUP BY from_number
     HAVING length(body) < ${MAX_STOP_LENGTH}`,
  );
  const isNew =
    /no more|don.?t|do not|never|this number|you stop|wrong|^h|plus|arr[eê]t|abonn|inscri|retire|enl[eè]ve|supprime|sms|pub/i;
  for (const { user_id, phone, body, at } of last) {
    if (!isNew.test(body) || keywordIn(body) !== "stop") continue;
    db.run(
      `INSERT INTO comm_optout_contacts (id, user_id, phone_number, source, created_at, updated_at)
       SELECT ?1, ?2, ?3, 'stop_keyword', ?4, ?4
       WHERE NOT EXISTS (SELECT 1 FROM comm_optout_contacts WHERE phone_number = ?3 AND deleted_at IS NULL)`,
      randomUUID(),
      user_id,
      phone,
      at,
    );
  }
}
