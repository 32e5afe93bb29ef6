/** People type HTML and ordinary text into the same fields, and expect to get the lines that they see. */
import { escapeHtml, linkAddresses } from "../../email-text.ts";

/** In “a cut < 45 min” and “Maya <maya@shop.example>” there are none, so these are ordinary text. */
const TAG = /<!--|<\/?[a-z][a-z0-9:-]*(?:[\s/][^<>]*)?>/i;
const LINE_TAG = /<(?:address|blockquote|br|center|div|dl|h[1-6]|hr|li|ol|p|pre|style|table|ul)\b/i;

/** Whether the text is HTML with tags for its lines. Its typed line breaks then mean nothing. */
export const hasLineTags = (typed: string): boolean => TAG.test(typed) && LINE_TAG.test(typed);

/** Turns a typed text into HTML with the same lines, and with links for web addresses. */
export const typedToHtml = (typed: string): string =>
  linkAddresses(hasLineTags(typed) ? typed : withLineTags(typed));

/** Also keeps the lines between tags such as `<b>`. Word processors have line breaks of their own (\v and \u2028). */
function withLineTags(typed: string): string {
  return (TAG.test(typed) ? typed : escapeHtml(typed)).replace(
    /(<[/a-z][^<>]*>)|\r?\n|[\v\u2028\u2029]/gi,
    (_, tag?: string) => tag ?? "<br>",
  );
}
