/** Longer links are usually tracking addresses, which nobody reads. */
const EMAIL_URL_MAX = 80;

const LINK = "(?:https?:\\/\\/|mailto:)";
const MARKDOWN_LINK = /\[([^[\]]*)\]\(([^\s)]+)\)/g;
const BRACKETED_LINK = new RegExp(`\\[(${LINK}[^\\s\\]]*)\\]`, "g");
const BARE_LINK = new RegExp(`(?<=^|\\s)${LINK}\\S*`, "g");

/** Removes very long links, and unneeded blank lines. */
export function cleanEmailBodyUrls(text: string): string {
  return text
    .replace(MARKDOWN_LINK, (whole, label, target) =>
      target.length > EMAIL_URL_MAX ? label : whole,
    )
    .replace(BRACKETED_LINK, (whole, link) => (link.length > EMAIL_URL_MAX ? "[link]" : whole))
    .replace(BARE_LINK, shortened)
    .replace(/(?:\r?\n){3,}/g, "\n\n")
    .trim();
}

/** Keeps the punctuation after a link, because it belongs to the sentence. */
function shortened(link: string): string {
  let end = link.length;
  while (".,;:)]\"'".includes(link.charAt(end - 1))) end--;
  return end > EMAIL_URL_MAX ? `[link]${link.slice(end)}` : link;
}
