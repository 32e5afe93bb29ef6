/**
 * Replaces the pictures embedded in the HTML of an email by short placeholders. A repeated picture is returned once.
 */
import { isPicture } from "../../../domain/email-text.ts";

/** Long data may contain line breaks. */
const EMBEDDED = /data:([\w/.+-]+)(?:;[\w=-]+)?;base64,([\w+/=\r\n]+)/gi;
const PLACEHOLDER = /cid:embedded-(\d+)/g;

export interface ExtractedPictures {
  html: string;
  pictures: Blob[];
}

export function extractPictures(email: string): ExtractedPictures {
  const pictures: Blob[] = [];
  const placeholders = new Map<string, string>();
  const html = email.replace(EMBEDDED, (whole, type: string, data: string) => {
    if (!isPicture(type)) return whole;
    const existing = placeholders.get(data);
    if (existing) return existing;
    const placeholder = `cid:embedded-${pictures.length}`;
    pictures.push(new Blob([bytesOf(data)], { type }));
    placeholders.set(data, placeholder);
    return placeholder;
  });
  return { html, pictures };
}

export const insertPictures = (html: string, addresses: readonly string[]): string =>
  html.replace(PLACEHOLDER, (whole, index: string) => addresses[Number(index)] ?? whole);

function bytesOf(base64: string): Uint8Array<ArrayBuffer> {
  try {
    return Uint8Array.fromBase64(base64);
  } catch {
    return new Uint8Array();
  }
}
