/**
 * Makes the HTML of an email safe to show. Removes everything that could act, and forbids the frame to load anything but
 * pictures, which the user has to allow.
 */
import createDOMPurify, { type DOMPurify } from "dompurify";
import { insertPictures } from "./embedded-pictures.ts";
import { removeSlowRules } from "./slow-rules.ts";

const SANITIZER_OPTIONS = {
  WHOLE_DOCUMENT: true,
  // No SVG drawings, because even a small one can keep the window busy for ever.
  USE_PROFILES: { html: true },
  FORBID_TAGS: ["form", "input", "button", "select", "option", "textarea"],
  FORBID_ATTR: ["action", "formaction"],
};

let sanitizer: DOMPurify | undefined;

/** Creates a separate sanitizer, so that its hooks only apply to emails. */
function emailSanitizer(): DOMPurify {
  if (sanitizer) return sanitizer;
  sanitizer = createDOMPurify(window);
  sanitizer.addHook("beforeSanitizeElements", (node) => {
    // The rules may be inside a comment, as old browsers needed it. Without removing it, they would be lost.
    if (node instanceof HTMLStyleElement && node.textContent) {
      node.textContent = removeSlowRules(node.textContent.replace(/<!--|-->/g, ""));
    }
  });
  sanitizer.addHook("afterSanitizeAttributes", (node) => {
    // No element may cover the text.
    if (node instanceof HTMLElement) node.style.removeProperty("position");
    if (!node.hasAttribute("href")) return;
    node.setAttribute("target", "_blank");
    node.setAttribute("rel", "noopener noreferrer");
  });
  return sanitizer;
}

/** More tags or attributes would block the window for seconds. */
const MAX_TAGS = 40_000;
const MAX_ATTRIBUTES = 1_000;
/** In characters, without the tags. Drawing more takes very long if the computer has no font for the language. */
const MAX_TEXT_LENGTH = 100_000;

/** Returns an empty text if the email is too large or has no content. Then its plain text is shown. */
export const sanitizeEmailHtml = (html: string): string =>
  isTooLarge(html) ? "" : emailSanitizer().sanitize(html, SANITIZER_OPTIONS);

function isTooLarge(html: string): boolean {
  if (html.split("<", MAX_TAGS).length === MAX_TAGS) return true;
  const email = new DOMParser().parseFromString(html, "text/html");
  const elements = [...email.querySelectorAll("*")];
  // The elements inside a template aren't counted here, but the sanitizer would have to clean them.
  const hasTooMuch = elements.some(
    (element) => element.attributes.length > MAX_ATTRIBUTES || element.localName === "template",
  );
  for (const hidden of email.querySelectorAll("style, script")) hidden.remove();
  return hasTooMuch || (email.body.textContent ?? "").length > MAX_TEXT_LENGTH;
}

const REMOTE_CONTENT_PATTERN =
  /(?:(?:src|background)\s*=|url\()(?:["'\s]|&quot;)*(?:https?:)?\/\//i;

/** Returns whether the email loads anything from the internet, which would tell the sender that it was opened. */
export const hasRemoteContent = (html: string): boolean => REMOTE_CONTENT_PATTERN.test(html);

/**
 * Embedded pictures are only allowed as `blob:` addresses from `extractPictures`, because `data:` could be an SVG
 * drawing.
 */
const policyFor = (imagesAllowed: boolean): string =>
  imagesAllowed
    ? "default-src 'none'; img-src blob: https:; media-src data: https:; style-src 'unsafe-inline'; font-src data:; upgrade-insecure-requests"
    : "default-src 'none'; img-src blob:; media-src data:; style-src 'unsafe-inline'; font-src data:";

const PICTURE_ICON = `<svg x="50%" y="50%" overflow="visible"><g transform="translate(-8 -8) scale(.667)" fill="none" stroke="#544c45" stroke-width="2.25" stroke-linecap="round" stroke-linejoin="round"><rect width="18" height="18" x="3" y="3" rx="2"/><circle cx="9" cy="9" r="2"/><path d="m21 15-3.1-3.1a2 2 0 0 0-2.8 0L6 21"/></g></svg>`;
const HIDDEN_PICTURE = `<svg xmlns="http://www.w3.org/2000/svg">${PICTURE_ICON}</svg>`;
let hiddenPicture: string | undefined;

const hiddenPictureAddress = () => {
  hiddenPicture ??= URL.createObjectURL(new Blob([HIDDEN_PICTURE], { type: "image/svg+xml" }));
  return hiddenPicture;
};

/** `!important` inside a layer wins over every `!important` of the email's own rules. */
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

/** Returns the document for the frame. `addresses` are those of the pictures embedded in the email. */
export function frameDocument(
  sanitized: string,
  addresses: readonly string[],
  imagesAllowed: boolean,
): string {
  const email = insertPictures(sanitized, addresses);
  return `<!doctype html><html><head>
<meta http-equiv="Content-Security-Policy" content="${policyFor(imagesAllowed)}">
<base target="_blank"><style>${STYLE}</style>
</head><body>${withoutBrokenImages(email, imagesAllowed)}</body></html>`;
}

/** Shows a grey box in place of each picture that may not load. */
function withoutBrokenImages(sanitized: string, imagesAllowed: boolean): string {
  const email = new DOMParser().parseFromString(sanitized, "text/html");
  const loads = imagesAllowed ? /^\s*(blob:|(https?:)?\/\/)/i : /^\s*blob:/i;
  for (const image of email.images) {
    if (loads.test(image.getAttribute("src") ?? "")) continue;
    image.removeAttribute("srcset");
    image.src = hiddenPictureAddress();
    image.dataset.heldBack = "";
  }
  return email.documentElement.outerHTML;
}
