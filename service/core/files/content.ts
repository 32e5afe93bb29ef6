/** Reads files from requests, and detects their real type. */
import { z } from "zod";

const MEGABYTE = 1024 * 1024;

/** Checks a field that contains a file as base64. A data URL is accepted too. */
export const fileContent = (most: number) =>
  z
    .string()
    // Refuses a file that is too large before decoding it.
    .max((most / 3) * 4 + 200, `is over ${most / MEGABYTE} MB`)
    .transform((typed, context) => {
      const text = typed.replace(/^data:[^,]{0,190},/, "").replace(/={1,2}$/, "");
      const content = Buffer.from(text, "base64");
      // `Buffer.from` skips invalid characters, so compare the lengths.
      if (content.length !== Math.floor((text.length * 3) / 4)) {
        context.addIssue("is no file that can be read");
      } else if (content.length === 0) context.addIssue("is empty");
      else return content;
      return z.NEVER;
    });

/** Returns the limit for a request body that contains a file of this size. */
export function bodyLimit(most: number): { limit: number } {
  return { limit: Math.ceil(most / 3) * 4 + MEGABYTE };
}

/** The types of pictures that the window can show. */
export const PICTURES = ["image/jpeg", "image/png", "image/webp", "image/gif"];
const VIDEOS = ["video/mp4", "video/webm", "video/quicktime"];

export const isPicture = (type: string) => PICTURES.includes(type);
export const isVideo = (type: string) => VIDEOS.includes(type);

/** Detects the type from the content. The claimed type counts only for types that can't be detected. */
export function contentType(content: Uint8Array, claimed = ""): string {
  const real = typeByBytes(content);
  if (real) return real;
  const type = claimed.toLowerCase().split(";")[0]?.trim() ?? "";
  const isPlausible = /^[a-z]+\/[a-z0-9.+-]+$/.test(type) && !isPicture(type) && !isVideo(type);
  return isPlausible ? type : "application/octet-stream";
}

const SIGNATURES: [string, string][] = [
  ["\xff\xd8\xff", "image/jpeg"],
  ["\x89PNG\r\n\x1a\n", "image/png"],
  ["GIF87a", "image/gif"],
  ["GIF89a", "image/gif"],
  ["%PDF-", "application/pdf"],
];

function typeByBytes(content: Uint8Array): string | undefined {
  const head = Buffer.from(content.subarray(0, 64)).toString("latin1");
  const known = SIGNATURES.find(([beginning]) => head.startsWith(beginning));
  if (known) return known[1];
  if (head.startsWith("RIFF") && head.startsWith("WEBP", 8)) return "image/webp";
  if (head.startsWith("\x1aE\xdf\xa3") && head.includes("webm")) return "video/webm";
  if (!head.startsWith("ftyp", 4)) return undefined;
  const brand = head.slice(8, 12);
  if (brand === "qt  ") return "video/quicktime";
  if (/^avi[fs]/.test(brand)) return "image/avif";
  if (/^(he|mif|msf)/.test(brand)) return "image/heic";
  return brand.startsWith("M4A") ? "audio/mp4" : "video/mp4";
}
