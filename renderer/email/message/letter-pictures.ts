/** The pictures that a letter holds in its own text, taken out of it: each once, however often it is shown. */
import { isPicture } from "../../../domain/email-text.ts";

/** Long ones may be folded. */
const EMBEDDED = /data:([\w/.+-]+)(?:;[\w=-]+)?;base64,([\w+/=\r\n]+)/gi;
const PLACE = /cid:embedded-(\d+)/g;

export interface LetterParts {
  html: string;
  pictures: Blob[];
}

export function takePictures(letter: string): LetterParts {
  const pictures: Blob[] = [];
  const places = new Map<string, string>();
  const html = letter.replace(EMBEDDED, (whole, type: string, data: string) => {
    if (!isPicture(type)) return whole;
    const known = places.get(data);
    if (known) return known;
    const place = `cid:embedded-${pictures.length}`;
    pictures.push(new Blob([bytesOf(data)], { type }));
    places.set(data, place);
    return place;
  });
  return { html, pictures };
}

export const placePictures = (html: string, addresses: readonly string[]): string =>
  html.replace(PLACE, (whole, place: string) => addresses[Number(place)] ?? whole);

function bytesOf(base64: string): Uint8Array<ArrayBuffer> {
  try {
    return Uint8Array.fromBase64(base64);
  } catch {
    return new Uint8Array();
  }
}
