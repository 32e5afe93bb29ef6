/**
 * HTML that somebody typed, made fit to stand in a letter: whatever it leaves open is closed, and what it closes too much
 * stays, so that the rest of the letter looks as it did. What runs, hides or asks for passwords is left out. Mail programs
 * do that too; those who see the letter before it is sent are to see the same.
 */
import { safeLink, safePicture } from "../look.ts";

const EMPTY = ["br", "hr", "img", "wbr", "col"];
/** With all that stands in them. */
const GONE =
  /<(script|style|title|noscript|template|svg|math|textarea|select)\b[\s\S]*?(<\/\1\s*>|$)/gi;
const KEPT = new Set(
  (
    "a abbr address b big blockquote br caption center cite code col colgroup dd del div dl dt em font h1 h2 h3 h4 h5 " +
    "h6 hr i img ins li ol p pre q s small span strike strong sub sup table tbody td tfoot th thead tr tt u ul wbr"
  ).split(" "),
);
const TAG = /<!--[\s\S]*?(?:-->|$)|<(\/?)([a-z][a-z0-9]*)\b([^<>]*)>|<(?=[!?/a-z])[^<>]*>?/gi;
const ATTRIBUTE = /([a-z][a-z0-9-]*)\s*(?:=\s*("[^"]*"|'[^']*'|[^\s"'>]+))?/gi;
const ATTRIBUTES =
  /^(align|alt|bgcolor|border|cellpadding|cellspacing|color|colspan|dir|face|height|href|lang|role|rowspan|size|src|start|style|title|type|valign|width)$/;

export function tidyHtml(html: string): string {
  const open: string[] = [];
  /** How many of each. Looking for every end among thousands that are open would take minutes. */
  const counts = new Map<string, number>();
  const count = (name: string, more: 1 | -1) => counts.set(name, (counts.get(name) ?? 0) + more);
  const tidy = html.replace(GONE, "").replace(TAG, (_, slash = "", given = "", rest = "") => {
    const name = given.toLowerCase();
    if (!KEPT.has(name)) return "";
    if (!slash) {
      if (!EMPTY.includes(name)) {
        open.push(name);
        count(name, 1);
      }
      return `<${name}${attributesOf(rest)}>`;
    }
    if (!counts.get(name)) return "";
    const closed = open.splice(open.lastIndexOf(name));
    for (const one of closed) count(one, -1);
    return closing(closed);
  });
  return tidy + closing(open);
}

const closing = (names: string[]) =>
  names
    .toReversed()
    .map((name) => `</${name}>`)
    .join("");

function attributesOf(typed: string): string {
  const kept = [...typed.matchAll(ATTRIBUTE)].flatMap(([, given = "", quoted = ""]) => {
    const name = given.toLowerCase();
    const value = quoted.replace(/^(["'])(.*)\1$/s, "$2").replaceAll('"', "&quot;");
    if (!ATTRIBUTES.test(name)) return [];
    if (name === "href" && !safeLink(value)) return [];
    if (name === "src" && !safePicture(value)) return [];
    if (name === "style" && /position|url\s*\(|expression|@import|\\|&(?!quot;|amp;)/i.test(value))
      return [];
    return ` ${name}="${value}"`;
  });
  return kept.join("");
}
