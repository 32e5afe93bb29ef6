/** Helpers for the HTML of blocks: tables with inline styles, which every email program supports. */
import { escapeHtml } from "../../email-text.ts";
import type { Look } from "../look.ts";
import { hexColor, safeLink, safePictureUrl } from "../look.ts";

export interface RenderOptions {
  look: Look;
  /** The width of the block's column in pixels. */
  width: number;
  /** In the editor, also shows placeholders for missing content, such as a picture that isn't chosen yet. */
  isDraft?: boolean;
  /** Used if the footer has no address. */
  address?: string | null;
  /** Returns whether a text will be empty after its placeholders are filled in. */
  staysBlank?: (text: string) => boolean;
}

/** Accepts any value, because blocks may come from templates and other programs. */
export const escaped = (value: unknown, fallback = ""): string =>
  escapeHtml(toText(value) || fallback);

export const toText = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? String(value).trim() : "";

export const validEntries = <Entry extends object>(
  entries: Entry[] | undefined,
): Partial<Entry>[] =>
  (Array.isArray(entries) ? entries : []).filter((entry) => entry && typeof entry === "object");

/** Returns an empty text if nothing will be left of the value, so that no link or dot is shown for it. */
export function visibleText(value: unknown, { staysBlank }: RenderOptions): string {
  const text = toText(value);
  return staysBlank?.(text) ? "" : text;
}

export function pixels(value: unknown, fallback: number, max = 2_000): number {
  const given = Number(value);
  return value == null || value === "" || !Number.isFinite(given)
    ? fallback
    : Math.min(Math.max(Math.round(given), 0), max);
}

export const colorOr = (value: unknown, fallback: string): string => hexColor(value) ?? fallback;

export const alignOf = (value: unknown, fallback = "left"): string =>
  ["left", "center", "right"].includes(value as string) ? (value as string) : fallback;

export const spacing = (value: unknown, fallback: string): string =>
  /^(\d{1,3}(px)?(\s+|$)){1,4}$/.test(toText(value)) ? inPixels(toText(value)) : fallback;

const inPixels = (value: string) =>
  value
    .split(/\s+/)
    .map((size) => `${Number.parseInt(size, 10)}px`)
    .join(" ");

/** The left and right padding of a block together. */
export const SIDE_PADDING_PX = 48;

export const TABLE = `<table role="presentation" width="100%" cellspacing="0" cellpadding="0" border="0"`;

interface Box {
  padding: string;
  align?: string;
  style?: string;
  /** Whether it contains other blocks. Each of them has a text direction of its own. */
  holdsBlocks?: boolean;
}

/** Every block is wrapped in a box. Repeats the font and colour, because old programs forget them in each table. */
export function box(
  { look }: RenderOptions,
  { padding, align: given = "left", style = "", holdsBlocks = false }: Box,
  html: string,
): string {
  const isRtl = !holdsBlocks && isRightToLeft(html);
  const align = isRtl && given === "left" ? "right" : given;
  return `${TABLE}><tr><td align="${align}"${isRtl ? ' dir="rtl"' : ""} style="padding:${padding};font-family:${look.font};font-size:15px;line-height:1.55;color:${look.text};text-align:${align};${style}">${html}</td></tr></table>`;
}

/** Checks the first letter, as browsers do for Arabic and Hebrew. */
function isRightToLeft(html: string): boolean {
  const text = html.replace(/<[^<>]*>|\{\{[^{}]*\}\}|&#?\w+;/g, "");
  return /^[^\p{L}]*[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}]/u.test(
    text,
  );
}

/** Returns the HTML without a link if the address isn't allowed. */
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

/** Returns an empty text without an address. Email programs show `alt` until the picture is loaded. */
export function picture({ src, alt, width, style = "" }: Picture): string {
  const address = safePictureUrl(src);
  if (!address) return "";
  return `<img src="${escapeHtml(address)}" alt="${escaped(alt)}" width="${width}" style="width:100%;max-width:${width}px;height:auto;border:0;${style}">`;
}

/** A grey area for a picture that isn't chosen yet. */
export const picturePlaceholder = (label: string, height: number) =>
  `<div style="padding:${height}px 0;background-color:#E7E5E4;color:#57534E;text-align:center;border-radius:6px;font-size:14px">${label}</div>`;
