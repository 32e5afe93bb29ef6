/** Mends the sentences around missing values: nobody should read “Hi ,” or “, your table is ready”. */

/** Marks a missing value until `closeGaps` removes it. This character has no meaning in any language. */
export const GAP = "\uE001";

const SEVERAL_GAPS = new RegExp(`${GAP}(?: *${GAP})+`, "g");
/** Only the tags that begin a line. Other tags, such as `<b>`, may also stand within a sentence. */
const START = String.raw`(?:^|\n|[.!?…](?=\s)|<(?:br|div|h[1-6]|li|p|td|title)\b[^<>]*>)[^\S\n]*`;
/** A greeting such as “{{first_name}},” may have a line of its own. */
const REST = String.raw`(?:，|[,!:،](?:\s+|(?=$|<)))((?:</?(?:br|div|p)\b[^<>]*>|&nbsp;)*)(\p{L}?)`;
const AT_START = new RegExp(`(${START})${GAP}${REST}`, "gu");
/** French has a blank before some of these. */
const BEFORE_PUNCTUATION = "(?=[ \u00A0\u202F]?[,.;:!?…)،؛؟，。！？])";
const AFTER_COMMA = new RegExp(`, +${GAP}(?:${BEFORE_PUNCTUATION}|(?= *(?:$|[\\r\\n<])))`, "g");
const AFTER_BLANKS = new RegExp(`(?<![ \u00A0])[ \u00A0]+${GAP}${BEFORE_PUNCTUATION}`, "g");

/**
 * “Hi {{first_name}},” becomes “Hi,”, “Thanks, {{first_name}}!” becomes “Thanks!”, and “{{first_name}}, your table is
 * ready” becomes “Your table is ready”.
 */
export const closeGaps = (text: string): string =>
  text
    .replace(SEVERAL_GAPS, GAP)
    .replace(AT_START, (_, start, tags, letter) => start + tags + letter.toUpperCase())
    .replace(AFTER_COMMA, "")
    .replace(AFTER_BLANKS, "")
    .replaceAll(GAP, "");
