/**
 * What all pages for guests have around them: the shop's name, a card, and a line of ours at the foot. An area draws the
 * card and brings its own styles and script:
 *
 *   const STYLES = pageFile(new URL("booking.css", import.meta.url));
 *   showGuestPage({ title, shop, body: html`<main class="card small told">…</main>`, files: [STYLES] });
 *
 * Guests come with phones that are some years old: `renderer/testing/guests.ts` says which browsers these pages run in.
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
  /** Beside its name: where it is, and how it is reached. */
  contact?: string[];
  files?: PageFile[];
  /** Other sites may show it inside their own pages. Where a press binds somebody, they could trick them into it. */
  mayBeFramed?: boolean;
  /** One does, as its browser says. Older ones don't, so scripts look, too. */
  isFramed?: boolean;
  /** What the line at the foot says before "by Halvery". */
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

/** For pages that only say something. */
export const messageCard = (title: string, text: unknown, more?: unknown) =>
  html`<main class="card small told"><h1>${title}</h1><p>${text}</p>${more}</main>`;

/**
 * Leads to another site after a form of a page was sent. A redirect doesn't: browsers refuse it by the rules of the page that
 * the form is on (`form-action`).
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

/** The same for whatever isn't there, so that nobody learns what there was. */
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
  /** Changes with the content, so that browsers may keep it. */
  address: string;
  content: string;
  type: string;
}

const TYPES: Record<string, string> = { ".css": "text/css", ".js": "text/javascript" };
const pageFiles = new Map<string, PageFile>();

/**
 * A style sheet or a script of pages; its name stands for it among those of all areas. A script may import others that
 * were given here before it.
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
  // Browsers ask for it by themselves, to show it beside the page's title.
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

/** The same page for a frame that can load nothing: its styles lie within, its scripts are gone. */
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
