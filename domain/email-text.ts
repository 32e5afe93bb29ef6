const HTML_ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
};

/** Returns HTML that looks like the plain text. */
export function plainTextToHtml(text: string): string {
  const content = text
    .replace(/[&<>]/g, (sign) => HTML_ENTITIES[sign] as string)
    .replace(/\r?\n/g, "<br>");
  return `<div style="white-space:pre-wrap;font-family:inherit">${content}</div>`;
}

/** Escapes text for HTML, also within attributes. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => HTML_ENTITIES[sign] as string);
}

/**
 * Checks only the form: a name, an at sign, and parts with dots between them. Spaces and separators aren't allowed,
 * because the text could then hold several addresses.
 */
export const isEmailAddress = (text: string): boolean =>
  /^[^\s@<>()[\],;:"]+@[^\s@.<>()[\],;:"]+(\.[^\s@.<>()[\],;:"]+)+$/.test(text);

/**
 * Finds web addresses in a text, for `split`. Leaves out the punctuation at the end of a sentence, and brackets or
 * quotes around the address, but keeps brackets within it.
 */
export const WEB_ADDRESS =
  /(https?:\/\/(?:[^\s<>"“”„‘’«»()\u200b]|\([^\s<>"“”„‘’«»()\u200b]*\))*(?:[^\s<>"“”„‘’«»()\u200b'.,;:!?…\]]|\([^\s<>"“”„‘’«»()\u200b]*\)))/;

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
