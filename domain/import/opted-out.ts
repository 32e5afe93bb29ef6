/** Who wants no messages, as a file says it. */

export const OPTED_OUT = "opted_out";

type Way = "sms" | "email";

/**
 * By which ways they want none: "sms", "email" or both as exports write them. Any other sign of agreement means what the
 * column's header names, or both where it names none.
 */
export function optedOutOf(cell: string, header = ""): Way[] {
  const word = cell.trim().toLowerCase();
  const named = waysIn(word);
  if (named.length > 0) return named;
  if (NO.test(word)) return [];
  const meant = waysIn(header.toLowerCase());
  return meant.length > 0 ? meant : ["sms", "email"];
}

const waysIn = (text: string): Way[] => [
  ...(/sms|text|call/.test(text) ? (["sms"] as const) : []),
  ...(/e-?mail/.test(text) ? (["email"] as const) : []),
];

const NO =
  /^(|0|-|no?|n\/?a|false|off|none|never|subscribed|(opted[ -])?in|nein|non|nee|nej|n[aã]o|nie|ne|нет|falsch|faux|falso)$/;
