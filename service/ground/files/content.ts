/** Contents that arrive in a request, and what kind of file they really are. */
import { z } from "zod";

const MEGABYTE = 1024 * 1024;

/** A field that holds a file as base64, with or without the head of a data URL. */
export const fileContent = (most: number) =>
  z
    .string()
    // Refused before it is decoded.
    .max((most / 3) * 4 + 200, `is over ${most / MEGABYTE} MB`)
    .transform((typed, context) => {
      const text = typed.replace(/^data:[^,]{0,190},/, "").replace(/={1,2}$/, "");
      const content = Buffer.from(text, "base64");
      // What is no base64 is skipped over.
      if (content.length !== Math.floor((text.length * 3) / 4)) {
        context.addIssue("is no file that can be read");
      } else if (content.length === 0) context.addIssue("is empty");
      else return content;
      return z.NEVER;
    });

/** How much of a body is needed for a file of this size. */
export function bodyLimit(most: number): { limit: number } {
  return { limit: Math.ceil(most / 3) * 4 + MEGABYTE };
}

/** Those that a page can show. */
export const PICTURES = ["image/jpeg", "image/png", "image/webp", "image/gif"];
const VIDEOS = ["video/mp4", "video/webm", "video/quicktime"];

export const isPicture = (type: string) => PICTURES.includes(type);
export const isVideo = (type: string) => VIDEOS.includes(type);

/** What the bytes say. What somebody claims counts only for kinds that the bytes can't tell. */
export function contentType(content: Uint8Array, claimed = ""): string {
  const real = typeByBytes(content);
  if (real) return real;
  const type = claimed.toLowerCase().split(";")[0]?.trim() ?? "";
  const isPlausible = /^[a-z]+\/[a-z0-9.+-]+$/.test(type) && !isPicture(type) && !isVideo(type);
  return isPlausible ? type : "application/octet-stream";
}

const BEGINNINGS: [string, string][] = [
  ["\xff\xd8\xff", "image/jpeg"],
  ["\x89PNG\r\n\x1a\n", "image/png"],
  ["GIF87a", "image/gif"],
  ["GIF89a", "image/gif"],
  ["%PDF-", "application/pdf"],
];

function typeByBytes(content: Uint8Array): string | undefined {
  const head = Buffer.from(content.subarray(0, 64)).toString("latin1");
  const known = BEGINNINGS.find(([beginning]) => head.startsWith(beginning));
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
