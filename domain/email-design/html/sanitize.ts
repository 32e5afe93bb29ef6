/**
 * Cleans HTML that a user has typed. Unclosed tags are closed and surplus closing tags removed, so that the rest of the
 * email looks as before. Scripts, hidden content and password fields are removed. Email programs do that too, so the
 * preview shows what recipients will see.
 */
import { safeLink, safePictureUrl } from "../look.ts";

const VOID_TAGS = ["br", "hr", "img", "wbr", "col"];
/** Removed with their content. */
const REMOVED_ELEMENTS =
  /<(script|style|title|noscript|template|svg|math|textarea|select)\b[\s\S]*?(<\/\1\s*>|$)/gi;
const ALLOWED_TAGS = new Set(
  (
    "a abbr address b big blockquote br caption center cite code col colgroup dd del div dl dt em font h1 h2 h3 h4 h5 " +
    "h6 hr i img ins li ol p pre q s small span strike strong sub sup table tbody td tfoot th thead tr tt u ul wbr"
  ).split(" "),
);
const TAG = /<!--[\s\S]*?(?:-->|$)|<(\/?)([a-z][a-z0-9]*)\b([^<>]*)>|<(?=[!?/a-z])[^<>]*>?/gi;
const ATTRIBUTE = /([a-z][a-z0-9-]*)\s*(?:=\s*("[^"]*"|'[^']*'|[^\s"'>]+))?/gi;
const ALLOWED_ATTRIBUTES =
  /^(align|alt|bgcolor|border|cellpadding|cellspacing|color|colspan|dir|face|height|href|lang|role|rowspan|size|src|start|style|title|type|valign|width)$/;

export function sanitizeHtml(html: string): string {
  const open: string[] = [];
  /**
   * The number of open tags by name. Searching the list for each closing tag could take minutes if thousands are open.
   */
  const counts = new Map<string, number>();
  const count = (name: string, change: 1 | -1) =>
    counts.set(name, (counts.get(name) ?? 0) + change);
  const tidy = html
    .replace(REMOVED_ELEMENTS, "")
    .replace(TAG, (_, slash = "", given = "", rest = "") => {
      const name = given.toLowerCase();
      if (!ALLOWED_TAGS.has(name)) return "";
      if (!slash) {
        if (!VOID_TAGS.includes(name)) {
          open.push(name);
          count(name, 1);
        }
        return `<${name}${sanitizeAttributes(rest)}>`;
      }
      if (!counts.get(name)) return "";
      const closed = open.splice(open.lastIndexOf(name));
      for (const tag of closed) count(tag, -1);
      return closingTags(closed);
    });
  return tidy + closingTags(open);
}

const closingTags = (names: string[]) =>
  names
    .toReversed()
    .map((name) => `</${name}>`)
    .join("");

function sanitizeAttributes(typed: string): string {
  const kept = [...typed.matchAll(ATTRIBUTE)].flatMap(([, given = "", quoted = ""]) => {
    const name = given.toLowerCase();
    const value = quoted.replace(/^(["'])(.*)\1$/s, "$2").replaceAll('"', "&quot;");
    if (!ALLOWED_ATTRIBUTES.test(name)) return [];
    if (name === "href" && !safeLink(value)) return [];
    if (name === "src" && !safePictureUrl(value)) return [];
    if (name === "style" && /position|url\s*\(|expression|@import|\\|&(?!quot;|amp;)/i.test(value))
      return [];
    return ` ${name}="${value}"`;
  });
  return kept.join("");
}
