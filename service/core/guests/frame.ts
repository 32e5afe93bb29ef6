/**
 * Draws what all pages for guests share: the shop's name, a card, and "by Halvery" at the foot. An area draws the
 * content and brings its own styles and script:
 *
 *   const STYLES = pageFile(new URL("booking.css", import.meta.url));
 *   showGuestPage({ title, shop, body: html`<main class="card small told">…</main>`, files: [STYLES] });
 *
 * Guests use phones that are some years old: `renderer/testing/guests.ts` says in which browsers these pages must
 * run.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { basename, extname } from "node:path";
import { fileURLToPath } from "node:url";
import type { Hono } from "hono";
import { html, raw } from "hono/html";
import { brandMark } from "../../../domain/brand-mark.ts";
import type { Page } from "../http/page.ts";
import type { Shop } from "./shop.ts";

interface GuestPage extends Page {
  shop?: Pick<Shop, "name" | "logo">;
  /** Address, phone and email, shown beside the shop's name. */
  contact?: string[];
  files?: PageFile[];
  /**
   * Lets other sites show the page in a frame. Don't set it where a click is binding, because such a site could trick
   * people into the click.
   */
  mayBeFramed?: boolean;
  /** The browser says that the page is in a frame. Older browsers don't say it, so scripts check it, too. */
  isFramed?: boolean;
  /** The word before "by Halvery" at the foot. */
  made?: string;
}

export async function showGuestPage({
  title,
  body,
  shop,
  contact = [],
  status = 200,
  files = [],
  mayBeFramed = false,
  isFramed = false,
  made = "Sent",
}: GuestPage): Promise<Response> {
  const page = await html`<!doctype html>
<html lang="en" ${isFramed ? "data-framed" : ""}>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}${shop && ` – ${shop.name}`}</title>
${[COMMON, ...files].map(linkTo)}
<div class="page">
  ${
    shop &&
    html`<header class="shop">${logoOrInitials(shop)}${shop.name}${
      contact.length > 0 &&
      html`<address>${contact.map((line) => html`<div>${line}</div>`)}</address>`
    }</header>`
  }
  ${body}
  <p class="halvery">${MARK} ${made} by Halvery</p>
</div>`;
  const policy = `${POLICY}; frame-ancestors ${mayBeFramed ? "*" : "'none'"}`;
  return new Response(page.toString(), {
    status,
    headers: { ...HEADERS, "content-security-policy": policy },
  });
}

const POLICY =
  "default-src 'none'; style-src 'self'; script-src 'self'; font-src 'self'; img-src 'self'; connect-src 'self'; form-action 'self'; base-uri 'none'";
const HEADERS = {
  "content-type": "text/html; charset=utf-8",
  "referrer-policy": "no-referrer",
  "cache-control": "no-store",
  "x-robots-tag": "noindex",
};

/** A card with only a title and a text. */
export const messageCard = (title: string, text: unknown, more?: unknown) =>
  html`<main class="card small told"><h1>${title}</h1><p>${text}</p>${more}</main>`;

/**
 * Leads to another site after a form was sent. A redirect doesn't work, because browsers refuse it by the page's
 * `form-action` rule.
 */
export async function redirectByPage(
  url: string,
  { title, link, ...page }: Omit<GuestPage, "body"> & { link: string },
): Promise<Response> {
  const body = html`<main class="card small told"><h1>${title}</h1><p><a href="${url}">${link}</a></p></main>`;
  const reply = await showGuestPage({ ...page, title, body });
  reply.headers.set("refresh", `0;url=${url}`);
  return reply;
}

/** One page for everything that doesn't exist, so that nobody learns what existed once. */
export const notFoundPage = () =>
  showGuestPage({
    title: "Nothing to see here",
    status: 404,
    mayBeFramed: true,
    body: messageCard(
      "Nothing to see here",
      "This link was taken back, or it isn't complete. Ask whoever gave it to you for a new one.",
    ),
  });

export interface PageFile {
  /** Changes with the content, so that browsers can cache the file for ever. */
  address: string;
  content: string;
  type: string;
}

const TYPES: Record<string, string> = { ".css": "text/css", ".js": "text/javascript" };
const pageFiles = new Map<string, PageFile>();

/**
 * Loads a style sheet or script of guest pages. Its file name must be unique among all areas. A script may import
 * other scripts that were loaded here before.
 */
export function pageFile(file: URL): PageFile {
  const path = fileURLToPath(file);
  const name = basename(path);
  const content = readFileSync(path, "utf8").replace(
    /(?<=\bfrom ")\.\/([\w-]+\.js)/g,
    (_, imported: string) => pageFiles.get(imported)?.address ?? "",
  );
  const version = createHash("sha256").update(content).digest("hex").slice(0, 12);
  const type = TYPES[extname(name)] as string;
  const served = { address: `/assets/${name}?${version}`, content, type };
  pageFiles.set(name, served);
  return served;
}

export function servePageFiles(app: Hono): void {
  // Browsers request this icon by themselves.
  app.get("/favicon.ico", (c) =>
    c.body(ICON, 200, {
      "content-type": "image/svg+xml",
      "cache-control": "public, max-age=86400",
    }),
  );
  app.get("/assets/:name", (c, next) => {
    const file = pageFiles.get(c.req.param("name"));
    if (!file) return next();
    return c.body(file.content, 200, {
      "content-type": `${file.type}; charset=utf-8`,
      "cache-control": "public, max-age=31536000, immutable",
    });
  });
}

/** Puts the styles into the page and removes its scripts, for a frame that can't load files. */
export const inlineStyles = (page: string): string =>
  page
    .replace(
      /<link rel="stylesheet" href="\/assets\/([^"?]+)[^"]*">/g,
      (_, name: string) => `<style>${pageFiles.get(name)?.content}</style>`,
    )
    .replace(/<link\b[^>]*>|<script\b[^>]*><\/script>/g, "");

const COMMON = pageFile(new URL("guests.css", import.meta.url));

const linkTo = ({ address, type }: PageFile) =>
  type === "text/css"
    ? html`<link rel="stylesheet" href="${address}">`
    : html`<script type="module" src="${address}"></script>`;

const logoOrInitials = ({ name, logo }: Pick<Shop, "name" | "logo">) =>
  logo ? html`<img src="${logo}" alt="">` : html`<span aria-hidden="true">${initials(name)}</span>`;

function initials(name: string): string {
  const words = name.match(/[\p{L}\p{N}][\p{L}\p{N}'’]*/gu) ?? ["?"];
  return words
    .slice(0, 2)
    .map((word) => [...word][0]?.toUpperCase())
    .join("");
}

const MARK = html`<svg viewBox="0 0 100 100" width="14" height="14" aria-hidden="true">${raw(brandMark("currentColor"))}</svg>`;
const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">${brandMark("#b91c1c")}</svg>`;
