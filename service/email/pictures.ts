/** The pictures that come along with a letter. Where it places them they stand in its text, else among its attachments. */
import { isPicture } from "../../domain/email-text.ts";
import type { ReceivedAttachment, ReceivedMail } from "./read-mail.ts";

/** Of all pictures within a text. */
export const MOST_PICTURES = 10 * 1024 * 1024;

const PLACE = /\bcid:([^"'\s)>]+)/gi;

/** The letter with its pictures. One that it places thousands of times isn't copied that often. */
export function fillPlaces(html: string, addressOf: (cid: string) => string | undefined): string {
  let room = 2 * MOST_PICTURES;
  return html.replace(PLACE, (whole, name: string) => {
    const address = addressOf(name) ?? addressOf(decoded(name));
    if (!address || address.length > room) return whole;
    room -= address.length;
    return address;
  });
}

/** The names of the pictures that a letter places. */
export function placedPictures(html: string): Set<string> {
  const names = new Set(html.matchAll(PLACE).map(([, name = ""]) => name));
  return names.union(new Set(names.values().map(decoded)));
}

/** Nothing that came along is hidden: what can't be shown in the text can be opened. */
export function sortAttachments({ html, attachments }: ReceivedMail): ReceivedAttachment[] {
  const placed = placedPictures(html ?? "");
  let room = MOST_PICTURES;
  return attachments.map((one) => {
    const isPlaced = one.cid !== null && placed.has(one.cid) && isPicture(one.contentType);
    if (isPlaced) room -= one.size;
    return { ...one, disposition: isPlaced && room >= 0 ? "inline" : "attachment" };
  });
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text.replaceAll("&amp;", "&"));
  } catch {
    return text;
  }
}
