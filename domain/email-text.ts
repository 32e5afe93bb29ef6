/** E-mail texts and addresses, for whoever sends or stores them. */

const HTML_SIGNS: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
};

/** A plain text as HTML that looks the same. */
export function plainTextToHtml(text: string): string {
  const content = text
    .replace(/[&<>]/g, (sign) => HTML_SIGNS[sign] as string)
    .replace(/\r?\n/g, "<br>");
  return `<div style="white-space:pre-wrap;font-family:inherit">${content}</div>`;
}

/** For values within HTML, also in an attribute. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => HTML_SIGNS[sign] as string);
}

/**
 * Whether it has the form of one: something, an at sign, and parts with dots between them. Blanks and the signs that stand
 * around and between addresses would make it several, or none.
 */
export const isEmailAddress = (text: string): boolean =>
  /^[^\s@<>()[\],;:"]+@[^\s@.<>()[\],;:"]+(\.[^\s@.<>()[\],;:"]+)+$/.test(text);

/**
 * An address on the web, for splitting a text: without the sign that ends its sentence, and without the bracket or quote
 * around it, but with the brackets of its own.
 */
export const WEB_ADDRESS =
  /(https?:\/\/(?:[^\s<>"“”„‘’«»()\u200b]|\([^\s<>"“”„‘’«»()\u200b]*\))*(?:[^\s<>"“”„‘’«»()\u200b'.,;:!?…\]]|\([^\s<>"“”„‘’«»()\u200b]*\)))/;

/** The first address of a typed list, without the name before it; null when it isn't one. */
export function firstRecipientAddress(list: string): string | null {
  const first = (list.split(/[,;]/)[0] ?? "").trim();
  const address = (/<([^<>]*)>/.exec(first)?.[1] ?? first).trim();
  return /^[^\s@]+@[^\s@]+$/.test(address) ? address : null;
}

/** All addresses of a typed list, in lower case, whatever stands between and around them. */
export const addressesIn = (list: string): string[] =>
  (list.match(/[^\s,;<>"()]+@[^\s,;<>"()]+/g) ?? []).map((address) => address.toLowerCase());

/** Without the signs that turn what follows, so that "fdp.exe" reads "exe.pdf". */
export const unturned = (text: string): string => text.replace(/[\u202a-\u202e\u2066-\u2069]/g, "");

/** What a stranger wrote as one line. Ninety blanks, of whatever kind, would push out of sight what follows. */
export const lineOf = (text: string): string =>
  unturned(text)
    .replace(/[\s\u115f\u1160\u180e\u2800\u3164\uffa0]+/g, " ")
    .trim();

/** Types of pictures that letters may show. Drawings are programs of their own: a small one can keep a window busy for ever. */
export function isPicture(type: string): boolean {
  return /^image\/(png|x-png|jpe?g|pjpeg|gif|webp|avif|bmp|x-ms-bmp|x-icon|vnd\.microsoft\.icon)$/i.test(
    type,
  );
}
