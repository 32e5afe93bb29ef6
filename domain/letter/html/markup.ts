/** What the drawings of all blocks are made of: tables with inline styles, as every mail program shows them. */
import { escapeHtml } from "../../email-text.ts";
import type { Look } from "../look.ts";
import { hexColor, safeLink, safePicture } from "../look.ts";

export interface Drawing {
  look: Look;
  /** Of the column that the block stands in, in pixels. */
  width: number;
  /** For who still designs it: also what would otherwise be left out, as a picture that is yet to be chosen. */
  isDraft?: boolean;
  /** Takes the place of an address that a footer lacks. */
  address?: string | null;
  /** Tells of a text whether nothing will be left of it once its placeholders are filled in. */
  staysBlank?: (text: string) => boolean;
}

/** Blocks come from templates and other programs too, so anything may stand anywhere. */
export const words = (value: unknown, otherwise = ""): string =>
  escapeHtml(plain(value) || otherwise);

export const plain = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? String(value).trim() : "";

/** Empty also where it stays blank, so that nothing is drawn around it. */
export function said(value: unknown, { staysBlank }: Drawing): string {
  const text = plain(value);
  return staysBlank?.(text) ? "" : text;
}

export function pixels(value: unknown, otherwise: number, most = 2_000): number {
  const given = Number(value);
  return value == null || value === "" || !Number.isFinite(given)
    ? otherwise
    : Math.min(Math.max(Math.round(given), 0), most);
}

export const colorOr = (value: unknown, otherwise: string): string => hexColor(value) ?? otherwise;

export const alignOf = (value: unknown, otherwise = "left"): string =>
  ["left", "center", "right"].includes(value as string) ? (value as string) : otherwise;

export const spacing = (value: unknown, otherwise: string): string =>
  /^(\d{1,3}(px)?(\s+|$)){1,4}$/.test(plain(value)) ? pixelsEach(plain(value)) : otherwise;

const pixelsEach = (value: string) =>
  value
    .split(/\s+/)
    .map((size) => `${Number.parseInt(size, 10)}px`)
    .join(" ");

export const TABLE = `<table role="presentation" width="100%" cellspacing="0" cellpadding="0" border="0"`;

interface Box {
  padding: string;
  align?: string;
  style?: string;
  /** Holds other blocks, each of which has a direction of its own. */
  isFrame?: boolean;
}

/** Each block stands in one. Font and colour are said again, since old programs forget them at every table. */
export function box(
  { look }: Drawing,
  { padding, align: given = "left", style = "", isFrame = false }: Box,
  html: string,
): string {
  const isFromRight = !isFrame && readsFromRight(html);
  const align = isFromRight && given === "left" ? "right" : given;
  return `${TABLE}><tr><td align="${align}"${isFromRight ? ' dir="rtl"' : ""} style="padding:${padding};font-family:${look.font};font-size:15px;line-height:1.55;color:${look.text};text-align:${align};${style}">${html}</td></tr></table>`;
}

/** By its first letter, as in Arabic or Hebrew. */
function readsFromRight(html: string): boolean {
  const said = html.replace(/<[^<>]*>|\{\{[^{}]*\}\}|&#?\w+;/g, "");
  return /^[^\p{L}]*[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}]/u.test(
    said,
  );
}

/** What it holds as a link, or bare where the address leads nowhere. */
export function linked(url: unknown, html: string, style = ""): string {
  const link = safeLink(url);
  return link
    ? `<a href="${escapeHtml(link)}" style="text-decoration:none;${style}">${html}</a>`
    : html;
}

export function buttonTo(url: unknown, label: string, style: string, isDraft = false): string {
  const link = safeLink(url);
  if (!link && !isDraft) return "";
  return `<a href="${escapeHtml(link ?? "#")}" style="display:inline-block;text-decoration:none;font-weight:600;border-radius:6px;${style}">${label}</a>`;
}

interface Picture {
  src: unknown;
  alt: unknown;
  width: number;
  style?: string;
}

/** Its words stand in its place while it isn't loaded. Nothing without an address. */
export function picture({ src, alt, width, style = "" }: Picture): string {
  const address = safePicture(src);
  if (!address) return "";
  return `<img src="${escapeHtml(address)}" alt="${words(alt)}" width="${width}" style="width:100%;max-width:${width}px;height:auto;border:0;${style}">`;
}

/** Grey, in the place of what is yet to be chosen. */
export const emptyPicture = (label: string, height: number) =>
  `<div style="padding:${height}px 0;background-color:#E7E5E4;color:#57534E;text-align:center;border-radius:6px;font-size:14px">${label}</div>`;
