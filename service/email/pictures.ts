/** Shows attached pictures within the text if the email places them there, and otherwise among the attachments. */
import { isPicture } from "../../domain/email-text.ts";
import type { ReceivedAttachment, ReceivedMail } from "./read-mail.ts";

/** The limit for all pictures of a text together. */
export const MAX_PICTURE_BYTES = 10 * 1024 * 1024;

const CID_REFERENCE = /\bcid:([^"'\s)>]+)/gi;

/** Limits the size, because the HTML may contain the same picture thousands of times. */
export function insertPictures(
  html: string,
  addressOf: (cid: string) => string | undefined,
): string {
  let remaining = 2 * MAX_PICTURE_BYTES;
  return html.replace(CID_REFERENCE, (whole, name: string) => {
    const address = addressOf(name) ?? addressOf(decoded(name));
    if (!address || address.length > remaining) return whole;
    remaining -= address.length;
    return address;
  });
}

export function pictureIdsIn(html: string): Set<string> {
  const names = new Set(html.matchAll(CID_REFERENCE).map(([, name = ""]) => name));
  return names.union(new Set(names.values().map(decoded)));
}

/** Files that aren't within the text are shown as attachments, so that nothing is hidden. */
export function sortAttachments({ html, attachments }: ReceivedMail): ReceivedAttachment[] {
  const usedIds = pictureIdsIn(html ?? "");
  let remaining = MAX_PICTURE_BYTES;
  return attachments.map((attachment) => {
    const isUsed =
      attachment.cid !== null && usedIds.has(attachment.cid) && isPicture(attachment.contentType);
    if (isUsed) remaining -= attachment.size;
    return { ...attachment, disposition: isUsed && remaining >= 0 ? "inline" : "attachment" };
  });
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text.replaceAll("&amp;", "&"));
  } catch {
    return text;
  }
}
