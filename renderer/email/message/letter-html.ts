/**
 * The HTML of a letter, made harmless: what could act is taken out of it, and the frame that shows it may load nothing
 * but pictures, once the user wants them.
 */
import createDOMPurify, { type DOMPurify } from "dompurify";
import { placePictures } from "./letter-pictures.ts";
import { quickRules } from "./letter-rules.ts";

const ALWAYS_OUT = {
  WHOLE_DOCUMENT: true,
  // Drawings are programs of their own: a small one can keep the window busy for ever.
  USE_PROFILES: { html: true },
  FORBID_TAGS: ["form", "input", "button", "select", "option", "textarea"],
  FORBID_ATTR: ["action", "formaction"],
};

let sanitizer: DOMPurify | undefined;

/** An instance of its own, so that its rules hold for letters alone. */
function emailSanitizer(): DOMPurify {
  if (sanitizer) return sanitizer;
  sanitizer = createDOMPurify(window);
  sanitizer.addHook("beforeSanitizeElements", (node) => {
    // Wrapped into a comment, as for the browsers of old, the rules would be lost.
    if (node instanceof HTMLStyleElement && node.textContent) {
      node.textContent = quickRules(node.textContent.replace(/<!--|-->/g, ""));
    }
  });
  sanitizer.addHook("afterSanitizeAttributes", (node) => {
    // Nothing may lie over the words.
    if (node instanceof HTMLElement) node.style.removeProperty("position");
    if (!node.hasAttribute("href")) return;
    node.setAttribute("target", "_blank");
    node.setAttribute("rel", "noopener noreferrer");
  });
  return sanitizer;
}

/** With more of them the window would stand still for seconds. */
const MOST_TAGS = 40_000;
const MOST_ATTRIBUTES = 1_000;
/** Of what there is to read: scripts that a computer has no letters for take it very long. */
const LONGEST_TEXT = 100_000;

/** Empty when there is nothing to show; then the plain text has to do. */
export const sanitizeEmailHtml = (html: string): string =>
  isEndless(html) ? "" : emailSanitizer().sanitize(html, ALWAYS_OUT);

function isEndless(html: string): boolean {
  if (html.split("<", MOST_TAGS).length === MOST_TAGS) return true;
  const letter = new DOMParser().parseFromString(html, "text/html");
  const all = [...letter.querySelectorAll("*")];
  // What lies in a template is seen by nobody, but by who cleans it.
  const isFlooded = all.some(
    (one) => one.attributes.length > MOST_ATTRIBUTES || one.localName === "template",
  );
  for (const unread of letter.querySelectorAll("style, script")) unread.remove();
  return isFlooded || (letter.body.textContent ?? "").length > LONGEST_TEXT;
}

const REMOTE_CONTENT_PATTERN =
  /(?:(?:src|background)\s*=|url\()(?:["'\s]|&quot;)*(?:https?:)?\/\//i;

/** Whether it wants something from the internet, by which the sender would learn that it was opened. */
export const hasRemoteContent = (html: string): boolean => REMOTE_CONTENT_PATTERN.test(html);

/** What a letter embeds itself may be a drawing: only pictures that `takePictures` has found are shown. */
const policyFor = (imagesAllowed: boolean): string =>
  imagesAllowed
    ? "default-src 'none'; img-src blob: https:; media-src data: https:; style-src 'unsafe-inline'; font-src data:; upgrade-insecure-requests"
    : "default-src 'none'; img-src blob:; media-src data:; style-src 'unsafe-inline'; font-src data:";

const PICTURE_ICON = `<svg x="50%" y="50%" overflow="visible"><g transform="translate(-8 -8) scale(.667)" fill="none" stroke="#544c45" stroke-width="2.25" stroke-linecap="round" stroke-linejoin="round"><rect width="18" height="18" x="3" y="3" rx="2"/><circle cx="9" cy="9" r="2"/><path d="m21 15-3.1-3.1a2 2 0 0 0-2.8 0L6 21"/></g></svg>`;
const HELD_BACK = `<svg xmlns="http://www.w3.org/2000/svg">${PICTURE_ICON}</svg>`;
let heldBack: string | undefined;

const heldBackAddress = () => {
  heldBack ??= URL.createObjectURL(new Blob([HELD_BACK], { type: "image/svg+xml" }));
  return heldBack;
};

/** In a layer, what is important outdoes all that the letter's own rules call so. */
const STYLE = `
@layer frame { * { position: static !important; } }
html, body { height: auto !important; min-height: 0 !important; }
body { margin: 0; padding: 0; font: 14px/1.6 system-ui, sans-serif; color: #0f172a; overflow-wrap: break-word; }
body > :first-child { margin-top: 0; }
body > :last-child { margin-bottom: 0; }
img { max-width: 100%; height: auto; }
img[data-held-back] { background: #f2eee9; border-radius: 4px; }
img[data-held-back]:not([width][height]) { aspect-ratio: 4; }
img[data-held-back]:not([width], [style*="width" i]) { width: 176px; }`;

/** The document of the frame; the letter has to be sanitized, and its pictures lie at the addresses. */
export function letterDocument(
  sanitized: string,
  addresses: readonly string[],
  imagesAllowed: boolean,
): string {
  const letter = placePictures(sanitized, addresses);
  return `<!doctype html><html><head>
<meta http-equiv="Content-Security-Policy" content="${policyFor(imagesAllowed)}">
<base target="_blank"><style>${STYLE}</style>
</head><body>${withoutBrokenImages(letter, imagesAllowed)}</body></html>`;
}

/** Pictures that may not load keep their place as a quiet box. */
function withoutBrokenImages(sanitized: string, imagesAllowed: boolean): string {
  const letter = new DOMParser().parseFromString(sanitized, "text/html");
  const loads = imagesAllowed ? /^\s*(blob:|(https?:)?\/\/)/i : /^\s*blob:/i;
  for (const image of letter.images) {
    if (loads.test(image.getAttribute("src") ?? "")) continue;
    image.removeAttribute("srcset");
    image.src = heldBackAddress();
    image.dataset.heldBack = "";
  }
  return letter.documentElement.outerHTML;
}
