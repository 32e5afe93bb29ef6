export const OPTED_OUT = "opted_out";

type Channel = "sms" | "email";

/**
 * Returns the channels on which a person wants no messages. If the cell doesn't name a channel but says yes in some
 * way, the column's header decides, or it is both.
 */
export function optedOutChannels(cell: string, header = ""): Channel[] {
  const word = cell.trim().toLowerCase();
  const named = channelsIn(word);
  if (named.length > 0) return named;
  if (MEANS_NO.test(word)) return [];
  const meant = channelsIn(header.toLowerCase());
  return meant.length > 0 ? meant : ["sms", "email"];
}

const channelsIn = (text: string): Channel[] => [
  ...(/sms|text|call/.test(text) ? (["sms"] as const) : []),
  ...(/e-?mail/.test(text) ? (["email"] as const) : []),
];

const MEANS_NO =
  /^(|0|-|no?|n\/?a|false|off|none|never|subscribed|(opted[ -])?in|nein|non|nee|nej|n[aã]o|nie|ne|нет|falsch|faux|falso)$/;
