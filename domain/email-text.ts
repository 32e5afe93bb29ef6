const HTML_ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
};

/** Returns HTML that looks like the plain text, and in which web addresses are links. */
export function plainTextToHtml(text: string): string {
  const content = text
    .replace(/[&<>]/g, (sign) => HTML_ENTITIES[sign] as string)
    .replace(/\r?\n/g, "<br>");
  return `<div style="white-space:pre-wrap;font-family:inherit">${linkAddresses(content)}</div>`;
}

/** Escapes text for HTML, also within attributes. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => HTML_ENTITIES[sign] as string);
}

/** Reverses `escapeHtml`. */
export const unescapeHtml = (html: string): string =>
  html
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">")
    .replaceAll("&quot;", '"')
    .replaceAll("&amp;", "&");

/**
 * Checks only the form: a name, an at sign, and parts with dots between them. Spaces and separators aren't allowed,
 * because the text could then hold several addresses.
 */
export const isEmailAddress = (text: string): boolean =>
  /^[^\s@<>()[\],;:"]+@[^\s@.<>()[\],;:"]+(\.[^\s@.<>()[\],;:"]+)+$/.test(text);

const OUTSIDE = String.raw`\s<>"“”„‘’«»()\u200b`;
/** A placeholder may contain blanks, as in "{{ first_name | there }}". */
const PLACEHOLDER = String.raw`\{\{[^{}<>"]*\}\}`;
/** Matches one character of an address, or a whole placeholder or bracket in it. */
const partOfAddress = (excluded = "") =>
  String.raw`(?:${PLACEHOLDER}|\([^${OUTSIDE}]*\)|(?!${PLACEHOLDER})[^${OUTSIDE}${excluded}])`;

/** Matches how an address begins. After "www.", there has to be a second dot. */
const START = String.raw`(?:https?:\/\/|(?<![\w@.\/-])www\.(?=[^${OUTSIDE}.]+\.[^${OUTSIDE}.]))`;

/**
 * Finds web addresses in a text, for `split`. Leaves out the punctuation at the end of a sentence, and brackets or
 * quotes around the address, but keeps brackets within it. Use `addScheme` for links, because people also type "www.…".
 */
export const WEB_ADDRESS = new RegExp(
  `(${START}${partOfAddress()}*${partOfAddress(String.raw`'.,;:!?…\]`)})`,
  "i",
);

/** Turns "www.shop.example" into an address for links. It begins with "http:", which almost all websites redirect. */
export const addScheme = (address: string): string =>
  /^www\./i.test(address) ? `http://${address}` : address;

const UNLINKED_ELEMENTS = ["a", "style", "script", "title", "textarea"].map(
  (tag) => String.raw`<${tag}\b[^]*?(?:<\/${tag}\s*>|$)`,
);
/**
 * Finds links, tags and whatever else isn't text. Signs such as "&quot;" are found, too, because they end an address.
 */
const NOT_TEXT = new RegExp(
  String.raw`(<!--[^]*?(?:-->|$)|${UNLINKED_ELEMENTS.join("|")}|<[^<>]*>|&(?!amp;)#?\w+;)`,
  "i",
);

/** Makes links of the web addresses in HTML, because some email programs don't do it themselves. */
export const linkAddresses = (html: string): string =>
  html
    .split(NOT_TEXT)
    .map((part, at) => (at % 2 === 0 ? linksIn(part) : part))
    .join("");

/** Stands for "&amp;", whose semicolon could end an address. This character has no meaning in any language. */
const AMPERSAND = "\uE002";

const linksIn = (text: string): string =>
  text
    .replaceAll("&amp;", AMPERSAND)
    .split(WEB_ADDRESS)
    .map((words, at) => (at % 2 === 0 ? words : `<a href="${addScheme(words)}">${words}</a>`))
    .join("")
    .replaceAll(AMPERSAND, "&amp;");

/** Returns the first address of a typed list, without the name before it. Null if it isn't valid. */
export function firstRecipientAddress(list: string): string | null {
  const first = (list.split(/[,;]/)[0] ?? "").trim();
  const address = (/<([^<>]*)>/.exec(first)?.[1] ?? first).trim();
  return /^[^\s@]+@[^\s@]+$/.test(address) ? address : null;
}

/** Returns all addresses of a typed list in lower case. */
export const addressesIn = (list: string): string[] =>
  (list.match(/[^\s,;<>"()]+@[^\s,;<>"()]+/g) ?? []).map((address) => address.toLowerCase());

/** Removes characters that change the reading direction, because "fdp.exe" could look like "exe.pdf". */
export const withoutDirectionMarks = (text: string): string =>
  text.replace(/[\u202a-\u202e\u2066-\u2069]/g, "");

/** Puts a stranger's text on one line. Long runs of spaces could push the rest out of sight. */
export const toOneLine = (text: string): string =>
  withoutDirectionMarks(text)
    .replace(/[\s\u115f\u1160\u180e\u2800\u3164\uffa0]+/g, " ")
    .trim();

/**
 * The picture types that emails may show. SVG isn't among them, because even a small SVG can keep a window busy for
 * ever.
 */
export function isPicture(type: string): boolean {
  return /^image\/(png|x-png|jpe?g|pjpeg|gif|webp|avif|bmp|x-ms-bmp|x-icon|vnd\.microsoft\.icon)$/i.test(
    type,
  );
}
